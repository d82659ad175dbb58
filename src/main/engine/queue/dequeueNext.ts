/*
 * Hands free places to runs, first to those that were already under way and then to new ones.
 * Parked runs that are ready to return are resumed first; then, workspace by workspace, stored
 * answers and approvals are delivered to waiting room runs, and queued runs are started. Capacity
 * is worked out again from the registers before each decision, since every run that goes on or
 * starts may take a place. Whether a run is still in the queue is held in the database by
 * `queuedAt`.
 */
import { and, asc, eq, inArray, isNotNull, or } from 'drizzle-orm';
import { getDb, runSteps, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { isQueuedRoomRun, isRoomFree } from '../rooms.ts';
import { pendingAnswer } from '../answers/runCommands.ts';
import { runHosts } from '../hosts.ts';
import { getConcurrentRunLimit, hasExecutionCapacity, takenCapacityKeys } from './capacity.ts';
import { executeRun } from './executeRun.ts';
import { resumeParkedCapacity } from './parking.ts';

const log = createLogger('run-queue');

/**
 * Fills free capacity. The limit counts the runs of all workspaces, so a run that ends may make room for one of
 * another workspace.
 */
export function dequeueNext(context: EngineContext, workspaceId: string): void {
  if (context.registers.shuttingDown) return;
  const limit = getConcurrentRunLimit();
  letReturn(context, limit);
  // The caller's workspace comes first, and the set keeps it from being visited twice.
  for (const workspace of new Set([workspaceId, ...workspacesWithWork()])) {
    // `mayGoOn` accepts only parked runs, so without any there is nothing to deliver and the
    // queries are spared.
    if (context.registers.parkedRuns.size > 0) {
      deliverAnswers(context, workspace, limit);
      deliverApprovals(context, workspace, limit);
    }
    startQueued(context, workspace, limit);
  }
}

/**
 * Work is either a run with `queuedAt` set or a room run that waits for an answer or approval.
 */
const workspacesWithWork = (): string[] =>
  getDb()
    .selectDistinct({ id: workflowRuns.workspaceId })
    .from(workflowRuns)
    .where(
      or(
        and(eq(workflowRuns.status, 'queued'), isNotNull(workflowRuns.queuedAt)),
        and(
          inArray(workflowRuns.status, ['awaiting_input', 'awaiting_approval']),
          isNotNull(workflowRuns.roomId),
        ),
      ),
    )
    .all()
    .map(({ id }) => id);

const waitingRoomRuns = (workspaceId: string, status: 'awaiting_input' | 'awaiting_approval') =>
  getDb()
    .select({ id: workflowRuns.id, pendingInput: workflowRuns.pendingInput })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.workspaceId, workspaceId),
        eq(workflowRuns.status, status),
        isNotNull(workflowRuns.roomId),
      ),
    )
    .orderBy(asc(workflowRuns.startTime))
    .all();

/**
 * Capacity is needed in any case; the room matters only for a queued room run, which also gives
 * way when the queue host says it should yield.
 */
const mayGoOn = (context: EngineContext, runId: string, limit: number): boolean =>
  context.registers.parkedRuns.has(runId) &&
  hasExecutionCapacity(context, runId, limit) &&
  (!isQueuedRoomRun(runId) || (isRoomFree(runId) && !runHosts.queue.continuationShouldYield(runId)));

/** Parked runs whose question is over go before those that have not begun. */
function letReturn(context: EngineContext, limit: number): void {
  for (const [runId, goOn] of context.registers.returningRuns) {
    // `goOn` is called only after the place was taken back. A run that fails either test is not
    // continued in this pass.
    if (mayGoOn(context, runId, limit) && resumeParkedCapacity(context, runId)) goOn();
  }
}

function deliverAnswers(context: EngineContext, workspaceId: string, limit: number): void {
  for (const { id, pendingInput } of waitingRoomRuns(workspaceId, 'awaiting_input')) {
    const inputId = pendingInput?.inputId;
    // Without an id for the open question no answer can be matched to it.
    if (typeof inputId !== 'string' || !mayGoOn(context, id, limit)) continue;
    const answer = pendingAnswer(id, inputId)?.payload?.answer;
    // An empty string is an answer too and is delivered.
    if (typeof answer === 'string') context.engine.provideInput(id, inputId, answer);
  }
}

function deliverApprovals(context: EngineContext, workspaceId: string, limit: number): void {
  for (const { id } of waitingRoomRuns(workspaceId, 'awaiting_approval')) {
    if (!mayGoOn(context, id, limit)) continue;
    const step = getDb()
      .select({ id: runSteps.id })
      .from(runSteps)
      .where(and(eq(runSteps.runId, id), eq(runSteps.status, 'awaiting_approval')))
      .get();
    // A run with no waiting step, or whose step has no gate in the registers, is passed over
    // before any decision is read.
    if (!step || !context.registers.approvalGates.has(step.id)) continue;
    // Auto-approval comes before stored commands, and among those an approval is looked for before
    // a rejection. With none of them the run goes on waiting.
    const decision = context.engine.isAutoApproved(id)
      ? 'approve'
      : (['approve', 'reject'] as const).find((type) =>
          context.engine.hasPendingApprovalCommand(id, step.id, type),
        );
    if (decision) context.engine.approveStep(id, step.id, decision === 'approve');
  }
}

/** Takes the oldest run that can execute now; one whose room is busy keeps its place. */
function startQueued(context: EngineContext, workspaceId: string, limit: number): void {
  // Each pass adds one id that `nextRunnable` then leaves out, so the loop ends. Without it a run
  // that fails to start and stays queued would be picked again and again.
  const tried = new Set<string>();
  for (;;) {
    const next = nextRunnable(context, workspaceId, limit, tried);
    if (!next) return;
    tried.add(next);
    try {
      // If `executeRun` throws, the transaction also rolls back the cleared `queuedAt`, and the
      // run keeps its place in the queue for a later call.
      getDb().transaction(() => {
        if (takeFromQueue(next)) executeRun(context, next);
      });
    } catch (err) {
      log.error({ err, runId: next }, 'A run stays queued: it could not be started');
    }
  }
}

/** False when somebody else has taken it. */
function takeFromQueue(runId: string): boolean {
  // The condition on `queuedAt` makes the update the claim itself: a second attempt finds null,
  // changes no row and gets false.
  const { changes } = getDb()
    .update(workflowRuns)
    .set({ queuedAt: null })
    .where(and(eq(workflowRuns.id, runId), isNotNull(workflowRuns.queuedAt)))
    .run();
  if (changes > 0) log.info({ runId }, 'Dequeuing run');
  return changes > 0;
}

function nextRunnable(
  context: EngineContext,
  workspaceId: string,
  limit: number,
  tried: ReadonlySet<string>,
): string | undefined {
  const isFull = takenCapacityKeys(context).size >= limit;
  const queued = getDb()
    .select({
      id: workflowRuns.id,
      parentRunId: workflowRuns.parentRunId,
      roomItemId: workflowRuns.roomItemId,
    })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.workspaceId, workspaceId),
        eq(workflowRuns.status, 'queued'),
        isNotNull(workflowRuns.queuedAt),
      ),
    )
    .orderBy(asc(workflowRuns.queuedAt))
    .all();
  if (queued.length === 0) return undefined;
  // Asked once for the whole workspace, and only when something is queued.
  const held = runHosts.queue.runsHeldByRooms(workspaceId);
  // The rows are sorted by `queuedAt`, so the first match is the oldest that can start. With a
  // limit of 2 and the places A and B taken, a queued child of the executing run A passes because
  // it shares A's key, while an older run without parent or room item is skipped and stays queued.
  return queued.find(
    ({ id, parentRunId, roomItemId }) =>
      !tried.has(id) &&
      !held.has(id) &&
      !context.registers.liveRunLoops.has(id) &&
      // When all places are taken, only a run that shares one or needs none can still start.
      (!isFull || ((parentRunId ?? roomItemId) !== null && hasExecutionCapacity(context, id, limit))) &&
      isRoomFree(id),
  )?.id;
}
