import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { unwritable } from './diskTrouble.js';
import { withProgress } from './progress.js';
import { inProject, runNode } from './project.js';
import { SetupError } from './setupError.js';
import { hasEnded } from './takingTurns.js';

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

const PACKAGES = 'package-lock.json';

/** Whether the main process was built with the packages of today, and so can at least be loaded. */
export const canLoadMain = () => builtFrom('main')[PACKAGES] === stateOf(inProject(PACKAGES));

/** Builds what is missing or made of other sources. An older version prepares a newer one by this very call. */
export const ensureBuilds = (...names) => renewBuilds(names);

/** `onStale` is called before anything is built. */
export async function renewBuilds(names, onStale = () => {}) {
  // Every start looks at thousands of files, so those that both builds are made of are looked at once.
  const sources = new Set(names.flatMap(sourcesOf));
  const states = statesOf(sources);
  const stale = names.filter((name) => !isCurrent(name, states));
  if (stale.length === 0) return;
  onStale();
  removeLeftovers();
  const what = stale.includes('window') ? 'Preparing the window' : 'Preparing Tavrin';
  const codes = await withProgress(what, () => Promise.all(stale.map((name) => build(name, states))));
  // Whoever ended it with a signal wants no Tavrin.
  const signalled = codes.find((code) => code > 128);
  if (signalled) process.exit(signalled);
  if (codes.every((code) => code === 0)) return;
  requireRoom();
  throw new SetupError('Tavrin could not be prepared; what went wrong stands above.');
}

/** More than the builds take. */
const ROOM = 32 * 1024 * 1024;

/** Fails where the builds did so for want of room or of the right to write there. */
function requireRoom() {
  const dist = inProject('dist');
  const file = path.join(dist, `room-${process.pid}`);
  try {
    mkdirSync(dist, { recursive: true });
    writeFileSync(file, Buffer.alloc(ROOM));
  } catch ({ code }) {
    throw new SetupError(unwritable(dist, code));
  } finally {
    rmSync(file, { force: true });
  }
}

const sourcesOf = (name) => [...builds[name].sources, builds[name].config, PACKAGES];

const statesOf = (sources) =>
  Object.fromEntries([...sources].map((source) => [source, stateOf(inProject(source))]));

const isCurrent = (name, states) => {
  const built = builtFrom(name);
  return sourcesOf(name).every((source) => built[source] === states[source]);
};

/** The state that each source had for the build in use. It is written last, so one that was cut short has none. */
function builtFrom(name) {
  try {
    return JSON.parse(readFileSync(inProject('dist', name, '.built'), 'utf8'));
  } catch {
    return {};
  }
}

/** What builds left that were killed, or lost their power. */
function removeLeftovers() {
  const dist = inProject('dist');
  for (const name of existsSync(dist) ? readdirSync(dist) : []) {
    const [, pid] = /^(?:main|window)-(\d+)/.exec(name) ?? [];
    if (pid && hasEnded(Number(pid)))
      rmSync(path.join(dist, name), { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Builds beside the folder in use, which another start may be loading from just now. */
async function build(name, states) {
  const folder = inProject('dist', name);
  const fresh = `${folder}-${process.pid}`;
  // Whoever starts Tavrin twice while it is prepared must not be refused: each start builds in its own folder.
  const options = ['--logLevel', 'error', '--bypass-lock'];
  const vite = [inProject('node_modules/vite/bin/vite.js'), 'build', ...options];
  try {
    const args = [...vite, '--config', builds[name].config, '--outDir', fresh];
    // Whoever starts Tavrin from a development shell or a test would get libraries that check themselves.
    const code = await runNode(args, { NODE_ENV: 'production' });
    if (code !== 0) return code;
    // Another start was faster, and loads from its folder by now.
    if (isCurrent(name, statesOf(sourcesOf(name)))) return 0;
    const from = Object.fromEntries(sourcesOf(name).map((source) => [source, states[source]]));
    writeFileSync(path.join(fresh, '.built'), JSON.stringify(from));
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

/**
 * A number that changes with any file here. Which of two times is the later one tells nothing: clocks are put right, and
 * what is unpacked from a download or a backup brings the times that it had there.
 */
export function stateOf(file, place = 0) {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats?.isDirectory()) return stats ? hash(`${stats.size} ${Math.round(stats.mtimeMs)}`, place) : 0;
  return readdirSync(file)
    .filter((name) => !/\.(test|fixture)\.tsx?$/.test(name))
    .reduce((sum, name) => sum + stateOf(file + path.sep + name, hash(`/${name}`, place)), 0);
}

/** Every start does this for thousands of files, before it may load anything larger. */
function hash(text, start) {
  let value = start ^ 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1)
    value = Math.imul(value ^ text.charCodeAt(index), 0x01000193);
  return value >>> 0;
}
