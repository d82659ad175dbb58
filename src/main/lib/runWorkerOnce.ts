/*
 * Starts a worker thread for a single answer. Its message, error and exit, the caller's signal and
 * a timer all compete for one promise; the first settles it and the rest have no effect. The
 * thread is then terminated, whichever came first.
 */
import { Worker } from 'node:worker_threads';

type StopReason = 'cancelled' | 'timed_out' | 'errored' | 'exited' | 'close_failed';

/** A worker thread ended, or was ended, without an answer. */
export class WorkerStopped extends Error {
  override readonly name = 'WorkerStopped';
  readonly reason: StopReason;

  constructor(reason: StopReason, options?: ErrorOptions) {
    super(`The worker ended without an answer: ${reason}`, options);
    this.reason = reason;
  }
}

export interface WorkerRunOptions {
  signal?: AbortSignal | undefined;
  timeoutMs: number;
  /** A worker that needs more is ended as `errored`. */
  maxHeapMb?: number;
}

/** The first message of a worker thread, which has ended when this settles. */
export async function runWorkerOnce(
  workerPath: string | URL,
  workerData: unknown,
  { signal, timeoutMs, maxHeapMb }: WorkerRunOptions,
): Promise<unknown> {
  // A signal that is already aborted fires no further event, so the listener below would miss it.
  if (signal?.aborted) throw new WorkerStopped('cancelled');
  const resourceLimits = maxHeapMb === undefined ? {} : { maxOldGenerationSizeMb: maxHeapMb };
  const worker = new Worker(workerPath, { workerData, resourceLimits });
  const outcome = Promise.withResolvers<unknown>();
  const stop = (reason: StopReason, cause?: unknown) => outcome.reject(new WorkerStopped(reason, { cause }));
  const cancel = () => stop('cancelled');
  const timer = setTimeout(() => stop('timed_out'), timeoutMs);
  signal?.addEventListener('abort', cancel);
  worker.on('message', outcome.resolve);
  worker.on('error', (error) => stop('errored', error));
  worker.on('exit', () => stop('exited'));
  try {
    return await outcome.promise;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    // Awaited, so that the thread is gone before the caller goes on. If this fails, `close_failed`
    // replaces even an answer that has arrived.
    await worker.terminate().catch((cause: unknown) => {
      throw new WorkerStopped('close_failed', { cause });
    });
  }
}
