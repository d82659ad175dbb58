import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { findOnPath, installSystemPackages, isProgram } from './programs.js';
import { withProgress } from './progress.js';
import { inProject, spawnNode } from './project.js';
import { SetupError } from './setupError.js';

const NAMES = [
  'google-chrome-stable',
  'google-chrome',
  'chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'msedge',
  'chromium',
  'chromium-browser',
];

/**
 * The browser that draws the window. The one chosen first is kept as long as it exists, because the
 * window's profile cannot go back to an older browser.
 */
export async function ensureBrowser(userDataDir) {
  const wanted = process.env.TAVRIN_BROWSER;
  if (wanted) {
    if (isProgram(wanted)) return wanted;
    throw new SetupError(
      `TAVRIN_BROWSER names ${wanted}, which is no program. Correct it or leave it unset.`,
    );
  }
  const folder = path.join(userDataDir, 'browser');
  const memory = path.join(folder, 'path');
  const remembered = existsSync(memory) ? readFileSync(memory, 'utf8') : '';
  if (remembered && isProgram(remembered)) return remembered;

  const browser = findBrowser() ?? (await installBrowser()) ?? (await fetchBrowser(folder));
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(memory, browser);
  return browser;
}

export function findBrowser(env = process.env, platform = process.platform, exists = isProgram) {
  return NAMES.map((name) => findOnPath(name, env)).find(Boolean) ?? usualPlaces(env, platform).find(exists);
}

function usualPlaces(env, platform) {
  if (platform === 'darwin') {
    const apps = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
    const folders = ['/Applications', path.join(homedir(), 'Applications')];
    return apps.flatMap((app) => folders.map((folder) => `${folder}/${app}.app/Contents/MacOS/${app}`));
  }
  if (platform === 'win32') {
    const programs = ['Google\\Chrome', 'Microsoft\\Edge', 'Chromium'];
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(Boolean);
    return programs.flatMap((program) => {
      const file = program.endsWith('Edge') ? 'msedge.exe' : 'chrome.exe';
      return folders.map((folder) => `${folder}\\${program}\\Application\\${file}`);
    });
  }
  return ['/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/snap/bin/chromium'];
}

async function installBrowser() {
  return (await installSystemPackages(['chromium'], 'a browser to draw the window'))
    ? findBrowser()
    : undefined;
}

/** Chrome for this user alone, in Tavrin's folder. */
async function fetchBrowser(folder) {
  const child = spawnNode([inProject('scripts/fetchChrome.js'), folder], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  let output = '';
  await withProgress('No Chrome, Edge or Chromium found. Fetching Chrome for Tavrin', async () => {
    for await (const chunk of child.stdout) output += chunk;
  });
  const file = output.trim();
  if (file && isProgram(file)) return file;
  throw new SetupError(
    'Tavrin draws its window with Chrome, Edge or Chromium. Install one of them, or set TAVRIN_BROWSER to its program.',
  );
}
