/*
 * Turns the progress events of one run into an async stream that closes after the run's last event
 * or when the caller aborts. Live events come from the engine's emitter. An ending that is already
 * stored is read from the database and sent through the same listener, so both endings close the
 * stream alike.
 */
import { ReadableStream } from 'node:stream/web';
import { eq } from 'drizzle-orm';
import { executionEngine, type RunProgressListener } from '#main/contracts/engine.ts';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import type { RunProgressEvent, RunProgressEventType } from '#shared/schemas/runProgressEvent.ts';

const LAST_EVENTS: ReadonlySet<RunProgressEventType> = new Set([
  'run_completed',
  'run_failed',
  'run_cancelled',
]);

/** What the engine reports of a run until it ends. Of a run that has ended already, only that. */
export function followRun(
  runId: string,
  signal: AbortSignal = new AbortController().signal,
): AsyncIterable<RunProgressEvent> {
  const channel = runChannel(runId);
  let leave = () => {};
  return new ReadableStream<RunProgressEvent>({
    start(stream) {
      // The listener is taken off before the stream closes, because enqueueing into a closed
      // stream throws.
      const end = () => {
        leave();
        stream.close();
      };
      const listen: RunProgressListener = (event) => {
        stream.enqueue(event);
        if (LAST_EVENTS.has(event.type)) end();
      };
      leave = () => {
        executionEngine.off(channel, listen);
        signal.removeEventListener('abort', end);
      };
      // Listening starts before the stored status is read, so that an ending is not missed between
      // the two.
      executionEngine.on(channel, listen);
      signal.addEventListener('abort', end);
      const ended = endOf(runId);
      // A signal that was aborted beforehand fires no event any more, so it is checked here.
      if (ended) listen(ended);
      else if (signal.aborted) end();
    },
    cancel: () => leave(),
  });
}

function endOf(runId: string): RunProgressEvent | null {
  const { status, cost, error } = workflowRuns;
  const run = getDb()
    .select({ status, cost, error })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  switch (run?.status) {
    case 'completed':
    case 'completed_with_errors':
      return { type: 'run_completed', runId, totalCost: run.cost };
    case 'failed':
      return { type: 'run_failed', runId, error: run.error ?? '' };
    case 'cancelled':
      return { type: 'run_cancelled', runId };
    // A run id without a row ends up here too.
    default:
      return null;
  }
}
