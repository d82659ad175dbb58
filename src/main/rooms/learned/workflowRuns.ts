/** The runs of a room's own workflows are its work: in its queue, on its budget, within what it may read. */
import { and, eq } from 'drizzle-orm';
import { getDb, programRoomRequests as requests, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { type PlaybookCopy } from '#main/engine/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { roomRequestStop, type RoomRunInputs } from '#shared/rooms/index.ts';
import { isProgramPaused } from '../definitions/charterRow.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { captureRoomExecutionSelection } from '../requests/executionSelection.ts';

const KIND = 'workflow';

/** A workflow that a room has learned: each of its runs is that room's work, whoever starts it. */
const isRoomWorkflow = ({ programId, taskConfig }: PlaybookCopy): boolean =>
  programId !== null && taskConfig?.inputs?.roomWorkflow === true;

/** Makes the run of a room's own workflow a request of that room. Joins the transaction that stores the run. */
export function admitWorkflowRun(runId: string, playbook: PlaybookCopy): void {
  if (!isRoomWorkflow(playbook)) return;
  const db = getDb();
  const run = db.select().from(runs).where(eq(runs.id, runId)).get();
  const programId = textOf(run?.playbookSnapshot?.programId);
  if (!run || !programId) throw new Error('The run belongs to no room.');
  const { workspaceId, agentId, playbookId, playbookName } = run;
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'The room of this workflow has not been opened yet. Open it, then run the workflow.',
    );
  }
  // The check of a new workflow waits for the room instead.
  if (run.mode !== 'rehearsal' && isProgramPaused(workspaceId, programId))
    throw new ServiceError('PRECONDITION_FAILED', 'This room is paused. Resume it to run its workflows.');
  const runtimeSnapshot = captureRoomExecutionSelection({
    workspaceId,
    programId,
    agentId,
    modelOverride: run.model,
    taskClass: KIND,
  });
  const id = generateId();
  // The playbook's own mark, which says nothing of this run.
  const { roomWorkflow: _, ...given } = run.inputs;
  const inputs = {
    ...given,
    roomId: room.id,
    roomProgramId: programId,
    roomRequestId: id,
    roomRequestKind: KIND,
  } satisfies RoomRunInputs;
  db.insert(requests)
    .values({
      id,
      roomId: room.id,
      workspaceId,
      clientRequestId: runId,
      kind: KIND,
      objective: playbookName ?? 'Workflow',
      requesterKind: 'responsibility',
      requesterResponsibilityId: playbookId,
      runId,
      acceptedAt: timestamp(),
    })
    .run();
  db.update(runs).set({ roomId: room.id, runtimeSnapshot, inputs }).where(eq(runs.id, runId)).run();
}

/** It stands for the firings after it, which would else all go on at once with the next month's budget. */
export function workflowRunWaitingForBudget(playbook: PlaybookCopy): string | undefined {
  if (!isRoomWorkflow(playbook)) return undefined;
  return getDb()
    .select({ id: runs.id, status: runs.status, error: runs.error, inputs: runs.inputs })
    .from(runs)
    .where(
      and(
        eq(runs.playbookId, playbook.id),
        eq(runs.workspaceId, playbook.workspaceId),
        eq(runs.status, 'paused'),
      ),
    )
    .all()
    .find((run) => roomRequestStop(run)?.cause === 'budget')?.id;
}
