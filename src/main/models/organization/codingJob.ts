/*
 * Runs the worker once and turns its outcome into JSON text or an error with a short code. The
 * code is what readCoding stores as the last error.
 */
import { runWorkerOnce, WorkerStopped } from '#main/lib/index.ts';

const CODING_TIMEOUT_MS = 10 * 60_000;

export type CodingFailure = 'cancelled' | 'timed_out' | 'read_failed';

/** The logs of coding agents could not be read. */
export class CodingAgentsJobError extends Error {
  override readonly name = 'CodingAgentsJobError';
  readonly code: CodingFailure;

  constructor(code: CodingFailure, options?: ErrorOptions) {
    super('The logs of Claude Code and Codex could not be read. Try again later.', options);
    this.code = code;
  }
}

/** What the worker that reads those logs answers, as JSON text. */
export async function runCodingWorker(
  workerPath: string | URL,
  request: unknown,
  { signal, timeoutMs = CODING_TIMEOUT_MS }: { signal?: AbortSignal | undefined; timeoutMs?: number } = {},
): Promise<string> {
  let answer: { ok?: unknown; json?: unknown };
  try {
    answer = (await runWorkerOnce(workerPath, request, { signal, timeoutMs })) as typeof answer;
  } catch (error) {
    // Only a stopped worker is translated. Other errors pass through unchanged, and a stop for a
    // reason other than cancellation or timeout becomes read_failed.
    if (!(error instanceof WorkerStopped)) throw error;
    const { reason } = error;
    const code = reason === 'cancelled' || reason === 'timed_out' ? reason : 'read_failed';
    throw new CodingAgentsJobError(code, { cause: error });
  }
  // An answer is accepted only with ok exactly true and text in json; that text is not parsed
  // here.
  if (answer.ok !== true || typeof answer.json !== 'string') throw new CodingAgentsJobError('read_failed');
  return answer.json;
}
