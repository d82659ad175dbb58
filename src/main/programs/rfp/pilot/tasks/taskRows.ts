/** The rows of proposal tasks, and the runs that belong to them. */
import { and, desc, eq, inArray, isNotNull, or, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, rfpEmailTasks as tasks, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import type { readRun } from '#main/engine/index.ts';
import { runInput } from '#main/rooms/requests/index.ts';
import { deleteRuns } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { IN_PROGRESS_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { findTask, type ProposalTask } from '../pilotRows.ts';

const REQUEST_PREFIX = 'rfp-email-task:';
export const ACTIVE_STATES: readonly ProposalTask['state'][] = ['queued', 'preparing', 'awaiting_reply'];

export const isActive = ({ state }: Pick<ProposalTask, 'state'>): boolean => ACTIVE_STATES.includes(state);

/** Admitting a task again finds its run by this. */
export const requestIdOf = ({ id }: ProposalTask): string => `${REQUEST_PREFIX}${id}`;

/** The newest comes first. */
export const tasksOf = (conversationId: string): ProposalTask[] =>
  getDb()
    .select()
    .from(tasks)
    .where(eq(tasks.conversationId, conversationId))
    .orderBy(desc(sql`rowid`))
    .all();

/** Only the highest revision of each reference is listed, the newest first. */
export const latestTasks = (conversationId: string): ProposalTask[] =>
  [...Map.groupBy(tasksOf(conversationId), (task) => task.opportunityRef).values()].flatMap((revisions) =>
    revisions.slice(0, 1),
  );

/** Whether it was still in one of those states, and was therefore changed. */
export const moveTask = (
  { id }: Pick<ProposalTask, 'id'>,
  from: readonly ProposalTask['state'][],
  fields: Partial<ProposalTask>,
): boolean =>
  getDb()
    .update(tasks)
    .set(fields)
    .where(and(eq(tasks.id, id), inArray(tasks.state, from)))
    .run().changes > 0;

export function addRevision(
  fields: Omit<typeof tasks.$inferInsert, 'id' | 'state' | 'revision' | 'createdAt'>,
  /** The draft that it revises, which may have been asked for in another thread. */
  revised?: ProposalTask,
): ProposalTask {
  const latest = tasksOf(fields.conversationId).find((task) => task.opportunityRef === fields.opportunityRef);
  const revision = Math.max(latest?.revision ?? 0, revised?.revision ?? 0) + 1;
  return getDb()
    .insert(tasks)
    .values({ ...fields, id: generateId(), state: 'queued', revision, createdAt: timestamp() })
    .returning()
    .get();
}

export function openQuestion(run: ReturnType<typeof readRun>): { inputId: string; text: string } | undefined {
  if (run?.status !== 'awaiting_input') return undefined;
  const inputId = textOf(run.pendingInput?.inputId);
  const props = run.pendingInput?.props;
  return inputId ? { inputId, text: (isRecord(props) && textOf(props.question)) || '' } : undefined;
}

/** Stops the runs whose task was replaced, given up or deleted. Every pass calls it, so a crash only delays that. */
export function cancelObsoleteRuns(workspaceId: string): void {
  const requestId = sql<string>`${runInput('proposalRequest.requestId')}`;
  const unfinished = getDb()
    .select({ id: runs.id, requestId })
    .from(runs)
    .where(
      and(
        // Through the small index of the proposal runs.
        sql`${requestId} > ${REQUEST_PREFIX} AND ${requestId} < ${`${REQUEST_PREFIX}~`}`,
        sql`+${runs.workspaceId} = ${workspaceId}`,
        inArray(sql`+${runs.status}`, [...IN_PROGRESS_RUN_STATUSES]),
      ),
    )
    .all();
  for (const run of unfinished) {
    const task = findTask(run.requestId.slice(REQUEST_PREFIX.length));
    if (!task || !isActive(task)) executionEngine.cancelRun(run.id);
  }
}

/** Their inputs and results hold what was written in the pilot's conversations, and go with these. */
export function forgetPrivateRuns(workspaceId: string): void {
  const arePrivate = sql`${and(
    eq(runs.workspaceId, workspaceId),
    or(
      eq(runInput('proposalRequest.origin.kind'), 'email'),
      isNotNull(runInput('rfpConversationTurn.messageId')),
    ),
  )}`;
  const unfinished = and(arePrivate, inArray(runs.status, [...IN_PROGRESS_RUN_STATUSES]));
  for (const { id } of getDb().select({ id: runs.id }).from(runs).where(unfinished).all())
    executionEngine.cancelRun(id);
  deleteRuns(arePrivate, { programId: RFP_PROGRAM_ID });
}
