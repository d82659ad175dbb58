import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { onTestFinished } from 'vitest';
import type { FromWorker } from './protocol.ts';

// TAVRIN_DURABILITY_KILLS sets how often a process is killed; TAVRIN_DURABILITY_SEED varies the choices.
export const KILLS = Number(process.env.TAVRIN_DURABILITY_KILLS ?? 4);
export const SEED = Number(process.env.TAVRIN_DURABILITY_SEED ?? 20_260_101);
/** For work that is stuck, not for a machine that is slow. */
export const PATIENCE_MS = 60_000;

let state = SEED;
/** Mulberry32: the same numbers for the same seed. */
export function random(): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
}

/** Processes that have loaded everything and wait for their turn, for loading takes longer than a life. */
export function preloadWorkers(
  program: URL,
  args: string[],
  env: NodeJS.ProcessEnv,
  lives = KILLS + 1,
): () => ChildProcess {
  const loading: ChildProcess[] = [];
  const alive = new Set<ChildProcess>();
  let needed = lives;
  onTestFinished(async () => {
    await Promise.all([...alive].map(kill));
  });
  return () => {
    for (; loading.length < 4 && needed > 0; needed--) {
      const worker = fork(new URL('worker.ts', import.meta.url), [program.href, ...args], {
        env: { ...process.env, ...env },
        // Not those of the test runner.
        execArgv: [],
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      });
      loading.push(worker);
      alive.add(worker.once('exit', () => alive.delete(worker)));
    }
    const [worker] = loading.splice(0, 1) as [ChildProcess];
    worker.send('begin');
    return worker;
  };
}

export const ready = (worker: ChildProcess) =>
  new Promise<void>((resolve, reject) => {
    worker.on('message', (message: FromWorker) => message.kind === 'ready' && resolve());
    worker.once('exit', (code) => reject(new Error(`The process ended with ${code} while it started`)));
  });

export async function kill(worker: ChildProcess): Promise<void> {
  if (!worker.kill('SIGKILL')) throw new Error(`The process has ended by itself with ${worker.exitCode}`);
  await once(worker, 'exit');
}
