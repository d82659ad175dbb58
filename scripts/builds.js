import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { withProgress } from './progress.js';
import { inProject, runNode } from './project.js';
import { SetupError } from './setupError.js';

/** What is built, each into dist/<name>, and what it is made of. */
const builds = {
  window: { config: 'vite.config.ts', sources: ['src/renderer', 'src/shared', 'src/bridge'] },
  main: {
    config: 'vite.main.config.ts',
    sources: ['src/main', 'src/shared', 'src/bridge', 'src/account-service'],
  },
};

/** The main process in a few files, which load several times faster than its sources. */
export const mainProgram = inProject('dist/main/main.js');

/** Whether the main process was built with the packages of today, and so can at least be loaded. */
export const canLoadMain = () => builtAt('main') > lastChange(inProject('package-lock.json'));

/** Builds what is missing or older than its sources. An older version prepares a newer one by this very call. */
export const ensureBuilds = (...names) => renewBuilds(names);

/** `onStale` is called before anything is built. */
export async function renewBuilds(names, onStale = () => {}) {
  // Every start looks at thousands of files, so those that both builds are made of are looked at once.
  const sources = new Set(names.flatMap(sourcesOf));
  const changes = new Map([...sources].map((source) => [source, lastChange(inProject(source))]));
  const stale = names.filter((name) => !isCurrent(name, (source) => changes.get(source)));
  if (stale.length === 0) return;
  onStale();
  const what = stale.includes('window') ? 'Preparing the window' : 'Preparing Tavrin';
  const codes = await withProgress(what, () => Promise.all(stale.map(build)));
  // Whoever ended it with a signal wants no Tavrin.
  const signalled = codes.find((code) => code > 128);
  if (signalled) process.exit(signalled);
  if (codes.some((code) => code !== 0))
    throw new SetupError('Tavrin could not be prepared; what went wrong stands above.');
}

const sourcesOf = (name) => [...builds[name].sources, builds[name].config, 'package-lock.json'];

const isCurrent = (name, changedAt) => sourcesOf(name).every((source) => changedAt(source) < builtAt(name));

function builtAt(name) {
  // Written last, so that a build that was cut short does not count.
  const stamp = inProject('dist', name, '.built');
  return (existsSync(stamp) && Number(readFileSync(stamp, 'utf8'))) || 0;
}

/** Builds beside the folder in use, which another start may be loading from just now. */
async function build(name) {
  const folder = inProject('dist', name);
  const fresh = `${folder}-${process.pid}`;
  const startedAt = Date.now();
  // Whoever starts Tavrin twice while it is prepared must not be refused: each start builds in its own folder.
  const options = ['--logLevel', 'error', '--bypass-lock'];
  const vite = [inProject('node_modules/vite/bin/vite.js'), 'build', ...options];
  try {
    const args = [...vite, '--config', builds[name].config, '--outDir', fresh];
    // Whoever starts Tavrin from a development shell or a test would get libraries that check themselves.
    const code = await runNode(args, { NODE_ENV: 'production' });
    if (code !== 0) return code;
    // Another start was faster, and loads from its folder by now.
    if (isCurrent(name, (source) => lastChange(inProject(source)))) return 0;
    writeFileSync(path.join(fresh, '.built'), String(startedAt));
    await replaceFolder(folder, fresh);
    return 0;
  } finally {
    rmSync(fresh, { recursive: true, force: true, maxRetries: 5 });
  }
}

const MOST_TRIES = 50;

/**
 * Another start may do the same at this moment, with a build that is as good. And on Windows no folder moves while a
 * virus scanner reads in it.
 */
export async function replaceFolder(folder, fresh) {
  const old = `${fresh}-old`;
  for (let tries = 1; ; tries += 1) {
    try {
      if (existsSync(folder)) renameSync(folder, old);
      renameSync(fresh, folder);
      return;
    } catch (error) {
      if (tries === MOST_TRIES) throw error;
      await sleep(100);
    } finally {
      rmSync(old, { recursive: true, force: true, maxRetries: 5 });
    }
  }
}

/** When anything here was last written; a folder is when a file in it comes or goes. */
export function lastChange(file) {
  const stats = statSync(file, { throwIfNoEntry: false });
  const ownChange = stats && stats.mtimeMs > Date.now() ? endFuture(file) : (stats?.mtimeMs ?? 0);
  if (!stats?.isDirectory()) return ownChange;
  return readdirSync(file)
    .filter((name) => !/\.(test|fixture)\.tsx?$/.test(name))
    .reduce((last, name) => Math.max(last, lastChange(file + path.sep + name)), ownChange);
}

/** Files unpacked from a download may have another zone's time, and would count as changed for hours. */
function endFuture(file) {
  const now = new Date();
  try {
    utimesSync(file, now, now);
  } catch {}
  return now.getTime();
}
