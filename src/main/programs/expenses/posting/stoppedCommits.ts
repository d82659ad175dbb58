/** Imports whose run has stopped without saying what became of them. */
import { and, eq, or, sql } from 'drizzle-orm';
import { track } from '#main/analytics/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { feedItems, getDb, runSteps, timestamp, workflowRuns as runs } from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ExpenseAction } from '#shared/expenses/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { roomResultSchema } from '#shared/rooms/roomResult.ts';
import { RUN_STOPS, type RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { forgetOtherCompany } from './company.ts';
import { readCard, settleImport, type CardAddress } from './expenseCard.ts';
import { isAwaitingAnswer } from './submit.ts';

const log = createLogger('expense-import');

export const NEVER_WENT_OUT = 'Tavrin stopped before the request went out.';
const CLOSED_EARLY = 'Closed: the app was closed before this submission finished.';
const TOOL_UNAVAILABLE =
  'Guided mode: allowedToolNames [submit_expense_action] matched zero available tools.';

const commitRunOf = ({ preparedRunId }: ExpenseAction) =>
  preparedRunId ? readRun(preparedRunId) : undefined;

export function isCommitAtWork(action: ExpenseAction): boolean {
  const run = commitRunOf(action);
  return isAwaitingAnswer(action.id) || (run !== undefined && ACTIVE_RUN_STATUSES.has(run.status));
}

const isEmptyList = (value: unknown): boolean => Array.isArray(value) && value.length === 0;

/** The run was refused for lack of its tool, and has done nothing. */
function definitelyFailedBeforeSubmission(action: ExpenseAction): boolean {
  const run = commitRunOf(action);
  if (run?.status !== 'failed' || !run.error?.startsWith(TOOL_UNAVAILABLE)) return false;
  const outputs: unknown = run.outputs;
  const hasNoOutputs = isRecord(outputs)
    ? isEmptyList(outputs.items) && Object.keys(outputs).every((key) => key === 'items' || key === '_quality')
    : isEmptyList(outputs);
  const steps = getDb().select().from(runSteps).where(eq(runSteps.runId, run.id)).all();
  return hasNoOutputs && steps.length > 0 && steps.every((step) => !step.output && !step.eventLog?.length);
}

/** For an import whose run is over. `submittedAt` is stored before the call, so without it there was none. */
export const neverDispatched = (action: ExpenseAction): boolean =>
  (action.state === 'submitting' && action.submittedAt === null) || definitelyFailedBeforeSubmission(action);

export function closeInterruptedCardRuns(
  workspaceId: string,
  itemId: string,
  reason: string,
  alsoRunId: string | null = null,
): number {
  return getDb()
    .update(runs)
    .set({ status: 'failed', error: reason, endTime: timestamp() })
    .where(
      and(
        // The plus keeps SQLite from taking the workspace's index, which would read every run.
        eq(sql`+${runs.workspaceId}`, workspaceId),
        eq(runs.status, 'interrupted'),
        or(eq(runs.roomItemId, itemId), alsoRunId === null ? undefined : eq(runs.id, alsoRunId)),
      ),
    )
    .run().changes;
}

/** Closes the run for good, and takes the card out of `submitting`. False when there was nothing to settle. */
export function settleStoppedCommit(at: CardAddress, source: 'startup_sweep' | 'run_end'): boolean {
  const action = readCard(at).expenseCandidate?.action;
  if (action?.state !== 'submitting') return false;
  const run = commitRunOf(action);
  closeInterruptedCardRuns(at.workspaceId, at.id, CLOSED_EARLY, action.preparedRunId);
  if (run?.status === 'paused') executionEngine.cancelRun(run.id);
  if (isAwaitingAnswer(action.id)) return false;

  if (neverDispatched(action)) {
    const error = (source === 'run_end' && run?.error) || NEVER_WENT_OUT;
    settleImport(at, action.id, { state: 'failed_before_submission', error });
    return true;
  }
  settleImport(at, action.id, {
    state: 'outcome_unknown',
    cardError: 'The submission run ended without confirming an outcome.',
    error: `The submission run ended (${run?.status ?? 'not found'}) without confirming an outcome. Check status before retrying.`,
  });
  track('program_room', 'program_room.expense_outcome_unknown', { source });
  return true;
}

/** A run that is refused or stopped gives its card back at once. */
export function watchCommit(at: CardAddress, runId: string): void {
  const listener = ({ type }: RunProgressEvent) => {
    if (!RUN_STOPS.has(type)) return;
    executionEngine.off(`run:${runId}`, listener);
    try {
      if (readCard(at).expenseCandidate?.action?.preparedRunId === runId) settleStoppedCommit(at, 'run_end');
      forgetOtherCompany(at);
    } catch (err) {
      log.error({ err, runId }, 'The card of a stopped import could not be settled');
    }
  };
  executionEngine.on(`run:${runId}`, listener);
}

/** At the start, after the engine has marked the interrupted runs. */
export function reconcileStuckExpenseSubmissions(workspaceId: string): { swept: number } {
  const stuck = getDb()
    .select({ id: feedItems.id, payload: feedItems.payload })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        eq(feedItems.recordType, 'room_result'),
        sql`CASE WHEN json_valid(payload) THEN payload ->> '$.expenseCandidate.action.state' END = 'submitting'`,
      ),
    )
    .all();
  let swept = 0;
  for (const { id, payload } of stuck) {
    const card = roomResultSchema.safeParse(payload).data;
    const action = card?.expenseCandidate?.action;
    if (!card || !action) continue;
    const at = { workspaceId, programId: card.programId, id };
    try {
      if (action.preparedRunId && isCommitAtWork(action)) watchCommit(at, action.preparedRunId);
      else if (settleStoppedCommit(at, 'startup_sweep')) swept++;
    } catch (err) {
      log.warn({ err, itemId: id }, 'reconcileStuckExpenseSubmissions: failed to update one item');
    }
  }
  // Cut off between the card's outcome and its own end, a run would hold the card against the next import.
  getDb()
    .update(runs)
    .set({ status: 'failed', error: CLOSED_EARLY, endTime: timestamp() })
    .where(
      and(
        // The plus keeps SQLite from taking the workspace's index, which would read every run.
        eq(sql`+${runs.workspaceId}`, workspaceId),
        eq(runs.status, 'interrupted'),
        sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomWorkRole' END = 'expense_commit'`,
      ),
    )
    .run();
  return { swept };
}
