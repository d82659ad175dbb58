import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** Where the owner's programs save what they download. Linux desktops name it in the owner's language. */
export function downloadsFolder(): string {
  const home = homedir();
  const usual = join(home, 'Downloads');
  if (process.platform !== 'linux') return usual;
  const configDir = process.env.XDG_CONFIG_HOME || join(home, '.config');
  try {
    const folders = readFileSync(join(configDir, 'user-dirs.dirs'), 'utf8');
    const named = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(folders)?.[1];
    return named?.replace(/^\$HOME/, home) ?? usual;
  } catch {
    return usual;
  }
}
