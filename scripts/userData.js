import { accessSync, constants, mkdirSync } from 'node:fs';
import { resolveUserDataDir } from '../src/main/config/userDataDir.js';
import { unwritable } from './diskTrouble.js';
import { SetupError } from './setupError.js';

/** The folder of this user's data, made when it is missing. */
export function openUserDataDir(folder = resolveUserDataDir()) {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
    return folder;
  } catch (error) {
    throw new SetupError(unwritable(folder, error.code));
  }
}
