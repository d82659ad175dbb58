import { spawn } from 'node:child_process';
import { constants } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { networkSettings } from './networkSettings.js';

export const root = fileURLToPath(new URL('..', import.meta.url));

export const inProject = (...parts) => path.join(root, ...parts);

/** The project's own Node, which every machine has in the same version. */
export const nodePath = inProject(
  'node_modules/node/bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
);

/** The environment of this process and more, with folders whose programs are found first. */
export function withOnPath(folders, extra = {}) {
  const env = { ...process.env, ...extra };
  // On Windows the name may be written "Path".
  const key = Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
  env[key] = [...folders, env[key]].filter(Boolean).join(path.delimiter);
  return env;
}

/** Environment in which Node keeps what it has compiled, so that the next start need not do it again. */
export const compileCache = { NODE_COMPILE_CACHE: inProject('.cache/compiled') };

export function spawnNode(args, { env, ...options } = {}) {
  return spawn(nodePath, args, {
    cwd: root,
    env: withOnPath([path.dirname(nodePath), inProject('node_modules/.bin')], {
      ...networkSettings(),
      ...env,
    }),
    stdio: 'inherit',
    ...options,
  });
}

/** Stands in the place of something that need not be started. */
export const nothingStarted = { env: {}, async close() {} };

/** Runs a program in this one's place: same input and output, its signals, its exit code. */
export const runNode = (args, env) => follow(spawnNode(args, { env }));

/** Hands this program's signals on to another that was started just now. Gives its exit code. */
export async function follow(child) {
  // On Windows the console tells both, and a signal from here would end the other in the middle of its work.
  const forward = (signal) => process.platform === 'win32' || child.kill(signal);
  // A terminal sends Ctrl+C to the child as well; a second one would mean "at once".
  const onInterrupt = () => process.stdin.isTTY || forward('SIGINT');
  process.on('SIGINT', onInterrupt).on('SIGTERM', forward).on('SIGHUP', forward);
  try {
    return await exitCode(child);
  } finally {
    process.off('SIGINT', onInterrupt).off('SIGTERM', forward).off('SIGHUP', forward);
  }
}

/** As a shell counts it: a signal's number on top of 128. */
export function exitCode(child) {
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('close', (code, signal) => resolve(code ?? 128 + constants.signals[signal]));
  });
}
