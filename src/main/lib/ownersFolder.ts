/*
 * Finds the documents or downloads folder by platform, falling back to the usual English name in
 * the home folder.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const NAMES = {
  documents: { usual: 'Documents', linux: 'XDG_DOCUMENTS_DIR' },
  downloads: { usual: 'Downloads', linux: 'XDG_DOWNLOAD_DIR' },
} as const;

/** Where the owner's programs keep documents and downloads. Linux desktops name these folders in the owner's language. */
export function ownersFolder(kind: keyof typeof NAMES): string {
  const home = homedir();
  const { usual, linux } = NAMES[kind];
  const inHome = join(home, usual);
  if (process.platform === 'win32') {
    // The OneDrive folder is used only if it exists.
    const inCloud = process.env.OneDrive && join(process.env.OneDrive, usual);
    return inCloud && existsSync(inCloud) ? inCloud : inHome;
  }
  if (process.platform !== 'linux') return inHome;
  // `||` also replaces an empty variable.
  const configDir = process.env.XDG_CONFIG_HOME || join(home, '.config');
  try {
    const folders = readFileSync(join(configDir, 'user-dirs.dirs'), 'utf8');
    const named = new RegExp(`^${linux}="(.+)"`, 'm').exec(folders)?.[1];
    // With the home `/home/a`, `$HOME/Dokumente` becomes `/home/a/Dokumente`; a missing line gives
    // the usual folder.
    return named?.replace(/^\$HOME/, home) ?? inHome;
  } catch {
    return inHome;
  }
}
