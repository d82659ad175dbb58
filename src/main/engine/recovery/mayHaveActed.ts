import { openQuestions, storedAnswer } from '../loop/earlierAnswers.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import { actsOutside } from '../outward/runRetryPolicy.ts';
import { listCommittedSends, listPendingSends } from '../outward/sendRecords.ts';
import type { RunRow } from '../runs.ts';

type Run = Pick<RunRow, 'id' | 'workspaceId'>;

/**
 * Whether a run may have changed something outside Tavrin. A call that still waits for the owner's yes has not, nor one
 * that was refused: a failure whose outcome is not known is in doubt.
 */
export function mayHaveActed(run: Run): boolean {
  if (listCommittedSends(run.workspaceId, run.id).length > 0 || isInDoubt(run)) return true;
  const refused = new Set(
    readStepEvents(run.id).flatMap((event) =>
      event.type === 'tool_result' && event.outcome !== 'ok' ? event.id : [],
    ),
  );
  return outwardCalls(run).some(({ id }) => !refused.has(id));
}

/** Whether the end of something that it did outside Tavrin is not known. */
export function isInDoubt(run: Run): boolean {
  const ended = new Set(
    readStepEvents(run.id).flatMap((event) => (event.type === 'tool_result' ? event.id : [])),
  );
  return (
    listPendingSends(run.workspaceId, run.id).length > 0 || outwardCalls(run).some(({ id }) => !ended.has(id))
  );
}

function outwardCalls({ id: runId }: Run) {
  const events = readStepEvents(runId);
  const waiting = new Set(
    openQuestions(events).flatMap(({ panel, call }) => (storedAnswer(runId, panel.inputId) ? [] : call.id)),
  );
  return events.flatMap((event) =>
    event.type === 'tool_call' && actsOutside(event.tool) && !waiting.has(event.id) ? event : [],
  );
}
