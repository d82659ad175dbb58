import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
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

/** Builds what is missing or older than its sources. */
export async function ensureBuilds(...names) {
  const stale = names.filter((name) => !isCurrent(name));
  if (stale.length === 0) return;
  const what = stale.includes('window') ? 'Preparing the window' : 'Preparing Tavrin';
  const codes = await withProgress(what, () => Promise.all(stale.map(build)));
  // Whoever ended it with a signal wants no Tavrin.
  const signalled = codes.find((code) => code > 128);
  if (signalled) process.exit(signalled);
  if (codes.some((code) => code !== 0))
    throw new SetupError('Tavrin could not be prepared; what went wrong stands above.');
}

function isCurrent(name) {
  // Written last, so that a build that was cut short does not count.
  const stamp = inProject('dist', name, '.built');
  const builtAt = existsSync(stamp) ? Number(readFileSync(stamp, 'utf8')) : 0;
  const { config, sources } = builds[name];
  return (
    builtAt > 0 &&
    ![...sources, config, 'package-lock.json'].some((source) => hasChanged(inProject(source), builtAt))
  );
}

/** Builds beside the folder in use, which another start may be loading from just now. */
async function build(name) {
  const folder = inProject('dist', name);
  const fresh = `${folder}-${process.pid}`;
  const startedAt = Date.now();
  const vite = [inProject('node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'warn'];
  try {
    const code = await runNode([...vite, '--config', builds[name].config, '--outDir', fresh]);
    if (code !== 0) return code;
    writeFileSync(path.join(fresh, '.built'), String(startedAt));
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    renameSync(fresh, folder);
    return 0;
  } finally {
    rmSync(fresh, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Whether anything here was written since; a folder is when a file in it came or went. */
export function hasChanged(file, since) {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) return false;
  if (stats.mtimeMs >= since) return true;
  if (!stats.isDirectory()) return false;
  return readdirSync(file).some(
    (name) => !/\.test\.tsx?$/.test(name) && hasChanged(path.join(file, name), since),
  );
}
