import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { rememberedBrowser } from '../src/main/platform/window/rememberedBrowser.js';
import { findOnPath, installCommand, installSystemPackages, isProgram } from './programs.js';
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

const TRIAL_MS = 60_000;

/** The browser that draws the window: the one that did so last, or else the first that works here. */
export async function ensureBrowser(userDataDir) {
  const wanted = process.env.TAVRIN_BROWSER;
  if (wanted) {
    if (isProgram(wanted)) return wanted;
    throw new SetupError(
      `TAVRIN_BROWSER names ${wanted}, which is no program. Correct it or leave it unset.`,
    );
  }
  const remembered = rememberedBrowser(userDataDir);
  if (remembered && isProgram(remembered)) return remembered;

  const folder = path.join(userDataDir, 'browser');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const installed = await firstWorking([...findBrowsers(), fetchedBefore(folder)], folder);
  if (installed) return installed;
  const added = (await installSystemPackages(['chromium'], 'a browser to draw the window')) && findBrowsers();
  const browser =
    (added && (await firstWorking(added, folder))) ||
    (await firstWorking([await fetchBrowser(folder)], folder));
  if (browser) return browser;
  // Where programs come as snaps, Chromium does too, which may not write to Tavrin's folder.
  const command = existsSync('/usr/bin/snap') ? '' : installCommand(['chromium']);
  const remedy = command ? `Install one: ${command}` : 'Install Google Chrome from google.com/chrome';
  throw new SetupError(
    `Tavrin draws its window with Chrome, Edge or Chromium, and found none that works here. ${remedy}, or set TAVRIN_BROWSER to its program.`,
  );
}

/** All that are installed, the first to be preferred. */
export function findBrowsers(env = process.env, platform = process.platform, exists = isProgram) {
  const onPath = NAMES.map((name) => findOnPath(name, env)).filter(Boolean);
  return [...onPath, ...usualPlaces(env, platform).filter(exists)];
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

/**
 * On Linux a browser that is there may still not work: as a snap it may not write to Tavrin's folder, on a server it
 * lacks libraries, and some may not use their sandbox, which is why those come last.
 */
async function firstWorking(browsers, folder) {
  const programs = [...new Set(browsers.filter(Boolean))];
  if (process.platform !== 'linux') return programs[0];
  const isRoot = process.getuid() === 0;
  for (const args of isRoot ? [['--no-sandbox']] : [[], ['--no-sandbox']]) {
    for (const program of programs) {
      if (!(await worksIn(folder, program, args))) continue;
      if (args.length > 0 && !isRoot)
        console.log(
          `${path.basename(program)} cannot shield this computer from harmful pages here. Google Chrome, installed from google.com/chrome, can.`,
        );
      return program;
    }
  }
}

/** Lets a browser load a page with a profile where Tavrin's will be. */
async function worksIn(folder, program, args) {
  const profile = mkdtempSync(path.join(folder, 'trial-'));
  // It would otherwise call its maker, as the window's browser never does.
  const quiet = ['--host-resolver-rules=MAP * ~NOTFOUND', '--no-proxy-server'];
  const switches = [
    '--headless=new',
    '--no-first-run',
    '--disable-gpu',
    `--user-data-dir=${profile}`,
    ...quiet,
  ];
  const child = spawn(program, [...switches, ...args, '--dump-dom', 'data:text/html,works'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: TRIAL_MS,
    killSignal: 'SIGKILL',
  });
  try {
    let page = '';
    child.once('error', () => child.stdout.destroy());
    for await (const chunk of child.stdout) page += chunk;
    return page.includes('works');
  } catch {
    return false;
  } finally {
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

const fetchedFile = (folder) => path.join(folder, 'fetched');

function fetchedBefore(folder) {
  const program = existsSync(fetchedFile(folder)) && readFileSync(fetchedFile(folder), 'utf8');
  return program && isProgram(program) ? program : undefined;
}

/** Chrome for this user alone, in Tavrin's folder; nothing where it cannot be had. */
async function fetchBrowser(folder) {
  const child = spawnNode([inProject('scripts/fetchChrome.js'), folder], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  let output = '';
  await withProgress('Fetching Chrome for Tavrin, since no browser here can draw its window', async () => {
    for await (const chunk of child.stdout) output += chunk;
  });
  const program = output.trim();
  if (!program || !isProgram(program)) return undefined;
  writeFileSync(fetchedFile(folder), program);
  return program;
}
