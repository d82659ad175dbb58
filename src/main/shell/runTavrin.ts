import { createLogger } from '#main/log/index.ts';
import { hasDisplay } from '#main/platform/index.ts';
import { showFatalError } from './fatalError.ts';
import { isQuitting, limitQuitting, runQuitCleanup } from './quit.ts';
import { startTavrin } from './startTavrin.ts';

const log = createLogger('shut-down');

/** Whatever is still in the way then has had time enough. */
const QUIT_LIMIT_MS = 30_000;

/** One signal for a whole group of processes arrives twice, the second time through the start script. */
const SAME_SIGNAL_MS = 1_000;

const WITHOUT_DISPLAY =
  'Tavrin runs without a window, since this computer has no display. Schedules, webhooks and rooms keep working; Ctrl+C ends it.';

/** Runs Tavrin in this process until its owner or the system ends it. Resolves with the exit code. */
export async function runTavrin(links: string[]): Promise<number> {
  const ended = Promise.withResolvers<number>();

  let askedAt: number | undefined;
  async function quit(): Promise<void> {
    if (askedAt !== undefined) {
      // Who asks again wants the end at once.
      if (performance.now() - askedAt > SAME_SIGNAL_MS) process.exit(1);
      return;
    }
    askedAt = performance.now();
    await runQuitCleanup();
    ended.resolve(0);
  }
  let isFailing = false;
  async function fail(error: unknown): Promise<void> {
    // What breaks while everything stops must not end the process before the rest has stopped.
    if (isFailing || isQuitting()) return log.error({ err: error }, 'Something else has failed meanwhile');
    isFailing = true;
    await showFatalError(error);
    ended.resolve(1);
  }
  async function run(): Promise<void> {
    const tavrin = await startTavrin({ links });
    if (!tavrin) {
      process.stdout.write('Tavrin is running already; its window comes to the front.\n');
    } else {
      if (!hasDisplay()) process.stdout.write(`${WITHOUT_DISPLAY}\n`);
      await tavrin.ended;
    }
    // A failure closes the window too, and the owner is still to read of it.
    if (!isFailing) ended.resolve(0);
  }

  limitQuitting({ ms: QUIT_LIMIT_MS });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void quit());
  // Work that nobody waited for has failed, and nothing else with it.
  process.on('unhandledRejection', (err) => log.error({ err }, 'Something failed unnoticed'));
  process.on('uncaughtException', (error) => void fail(error));
  // Without its window there may be nothing else that keeps the process alive.
  setInterval(() => {}, 2 ** 30);
  run().catch(fail);
  return ended.promise;
}
