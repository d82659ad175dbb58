// Plain JavaScript without packages: this must run on whatever Node the machine has, from 18 on, before anything
// is installed. What it starts runs on the project's own Node.
import { pathToFileURL } from 'node:url';
import { resolveUserDataDir } from '../src/main/config/userDataDir.js';
import { findNewerStartScript, START_AGAIN } from '../src/main/shell/updates/installedVersions.js';
import { diskTroubleSentence } from './diskTrouble.js';
import { root } from './project.js';
import { SetupError } from './setupError.js';

// Some services start programs with an empty one, and the data would lie wherever each of them happens to run.
if (process.env.HOME === '') delete process.env.HOME;

const jobs = {
  start: () => import('./jobs/start.js'),
  dev: () => import('./jobs/dev.js'),
  'dev-offline': () => import('./jobs/dev.js'),
  test: () => import('./jobs/test.js'),
  bench: () => import('./jobs/bench.js'),
  check: () => import('./jobs/check.js'),
};

const [name, ...args] = process.argv.slice(2);
const load = jobs[name];
if (!load) {
  console.error(`Usage: node scripts/tavrin.js <${Object.keys(jobs).join('|')}>`);
  process.exit(2);
}

/** The newest version that was installed as an update runs in place of this one. */
async function runNewest() {
  const newer = name === 'start' ? findNewerStartScript(root, resolveUserDataDir()) : null;
  if (newer) {
    await import(pathToFileURL(newer).href);
    return;
  }
  const { ensurePackages } = await import('./packages.js');
  if (!(await ensurePackages())) {
    console.log('Tavrin is running already; it starts again with what is new.');
    if (name === 'start') return;
    throw new SetupError('Try this again once it has.');
  }
  const { run } = await load();
  const code = await run({ name, args });
  if (code === START_AGAIN) return runNewest();
  process.exitCode = code;
}

try {
  if (process.getuid?.() === 0 && Number(process.env.SUDO_UID) > 0) {
    throw new SetupError(
      'Start Tavrin as yourself, without sudo. It would leave files here that you may not change, and keep its data where you do not find it.',
    );
  }
  await runNewest();
} catch (error) {
  const sentence = error instanceof SetupError ? error.message : diskTroubleSentence(error);
  if (!sentence) throw error;
  console.error(sentence);
  process.exitCode = 1;
}
