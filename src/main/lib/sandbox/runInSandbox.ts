import { runWorkerOnce, WorkerStopped } from '../runWorkerOnce.ts';
import { UTILS_SOURCE } from './utilsSource.ts';

const DEFAULT_TIMEOUT_MS = 5000;
/** Some built-in functions never look at the clock: then the thread is ended. */
const HARD_STOP_AFTER_MS = 500;

export interface SandboxRequest {
  code: string;
  /** As JSON. */
  args: string;
  utilsSource: string;
  timeoutMs: number;
}

/** The result is the JSON of `{ result }`. */
export type SandboxReply = { ok: true; result: string } | { ok: false; error: string };

type Outcome = { ok: true; result: unknown } | { ok: false; error: string };

export type SandboxAnswer = Outcome & { durationMs: number };

/**
 * Runs code that a model or the owner wrote, without files, network or modules, and with little time and memory.
 * `code` is the body of a function that gets `args` and `utils`; what goes in and out is copied as JSON.
 * Never fails.
 */
export async function runInSandbox(
  code: string,
  args: Record<string, unknown> = {},
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<SandboxAnswer> {
  const start = performance.now();
  const outcome = await askWorker(code, args, timeoutMs).catch((error: unknown): Outcome => {
    if (error instanceof WorkerStopped && error.reason === 'timed_out') {
      return { ok: false, error: `Execution timed out after ${timeoutMs}ms` };
    }
    const cause = error instanceof WorkerStopped ? error.cause : error;
    return { ok: false, error: cause instanceof Error ? cause.message : 'Unknown error' };
  });
  return { ...outcome, durationMs: Math.round(performance.now() - start) };
}

async function askWorker(code: string, args: Record<string, unknown>, timeoutMs: number): Promise<Outcome> {
  const request: SandboxRequest = { code, args: JSON.stringify(args), utilsSource: UTILS_SOURCE, timeoutMs };
  const reply = (await runWorkerOnce(new URL('./sandboxWorker.ts', import.meta.url), request, {
    timeoutMs: timeoutMs + HARD_STOP_AFTER_MS,
  })) as SandboxReply;
  if (!reply.ok) return reply;
  return { ok: true, result: (JSON.parse(reply.result) as { result?: unknown }).result };
}
