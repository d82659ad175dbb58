import path from 'node:path';
import { root } from './project.js';

export const unwritable = (place, code) => {
  const sentence = `Tavrin cannot write to ${place} (${code}). Make room on the disk and check who may write there`;
  // What lies in the project is moved by no setting.
  const isOwn = !path.relative(root, place).startsWith('..') && !path.isAbsolute(path.relative(root, place));
  return isOwn ? `${sentence}.` : `${sentence}, or set TAVRIN_USER_DATA to another folder.`;
};

const DISK_TROUBLE = new Set(['EACCES', 'EDQUOT', 'EIO', 'ENOSPC', 'ENOTDIR', 'EPERM', 'EROFS']);

/** What the person can do about a disk that cannot be written; undefined for another failure. */
export const diskTroubleSentence = ({ code, syscall, path: place = 'its folder' }) =>
  // Node calls it so where a whole path is to be made on a disk that cannot be written.
  DISK_TROUBLE.has(code) || (code === 'ENOENT' && syscall === 'mkdir') ? unwritable(place, code) : undefined;
