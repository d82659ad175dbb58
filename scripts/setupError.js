import path from 'node:path';
import { root } from './project.js';

/** Something is missing that the person at the keyboard can bring; the message says what. */
export class SetupError extends Error {}

export const unwritable = (place, code) => {
  const sentence = `Tavrin cannot write to ${place} (${code}). Make room on the disk and check who may write there`;
  // What lies in the project is moved by no setting.
  const isOwn = !path.relative(root, place).startsWith('..') && !path.isAbsolute(path.relative(root, place));
  return isOwn ? `${sentence}.` : `${sentence}, or set TAVRIN_USER_DATA to another folder.`;
};

const DISK_TROUBLE = new Set(['EACCES', 'EDQUOT', 'EIO', 'ENOSPC', 'ENOTDIR', 'EPERM', 'EROFS']);

/** What the person can do about a disk that cannot be written; undefined for another failure. */
export const diskTroubleSentence = ({ code, path: place = 'its folder' }) =>
  DISK_TROUBLE.has(code) ? unwritable(place, code) : undefined;
