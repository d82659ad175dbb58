import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

// Plain JavaScript: the start script asks here on Node versions that cannot read types.

const fileIn = (/** @type {string} */ userDataDir) => path.join(userDataDir, 'browser', 'path');

/**
 * The browser that has shown the window before; empty when none has. It is kept, because the window's profile cannot go
 * back to an older browser.
 * @param {string} userDataDir
 */
export function rememberedBrowser(userDataDir) {
  try {
    return readFileSync(fileIn(userDataDir), 'utf8');
  } catch {
    return '';
  }
}

/**
 * @param {string} userDataDir
 * @param {string} browserPath
 */
export function rememberBrowser(userDataDir, browserPath) {
  if (rememberedBrowser(userDataDir) === browserPath) return;
  try {
    mkdirSync(path.dirname(fileIn(userDataDir)), { recursive: true, mode: 0o700 });
    writeFileSync(fileIn(userDataDir), browserPath);
  } catch {
    // On a full disk the window counts for more, and the next start looks for a browser again.
  }
}

/**
 * After it has failed, so that the next start tries all that are installed.
 * @param {string} userDataDir
 */
export const forgetBrowser = (userDataDir) => rmSync(fileIn(userDataDir), { force: true });
