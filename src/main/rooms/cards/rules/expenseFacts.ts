/*
 * Gathers from the workspace's runs and the room's settings what is needed to tell the stage of an
 * expense card. Runs are tied to a card in two ways: attempts by the card id in the run's input,
 * interrupted runs by the `roomItemId` column. Nothing is cached, so each call queries again.
 */
import { and, eq, sql, type SQL } from 'drizzle-orm';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import type { ExpenseFacts } from '#shared/expenses/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { runInput } from '../../requests/requestRows.ts';

/**
 * A status in neither set counts neither as an open attempt nor as a failed one.
 */
const AT_WORK: ReadonlySet<RunStatus> = new Set(['queued', 'running', 'step_running']);
const FAILED: ReadonlySet<RunStatus> = new Set(['completed_with_errors', 'failed', 'interrupted']);

/**
 * Each caller supplies the condition that ties a run to its card; the workspace is checked in
 * addition.
 */
const runsWhere = (workspaceId: string, isOfCard: SQL) =>
  getDb()
    .select({ id: runs.id, status: runs.status, role: runInput('roomWorkRole') })
    .from(runs)
    // The plus keeps the store from walking through all runs of the workspace.
    .where(and(isOfCard, sql`+${runs.workspaceId} = ${workspaceId}`))
    .all();

const attemptsOn = (workspaceId: string, cardId: string) =>
  runsWhere(workspaceId, eq(runInput('roomResultUpdate.id'), cardId));

/**
 * True while at least one attempt is queued or running, whatever its role.
 */
export const expenseAttemptOpen = (workspaceId: string, cardId: string): boolean =>
  attemptsOn(workspaceId, cardId).some(({ status }) => AT_WORK.has(status));

/**
 * Undefined when no run of the card was interrupted.
 */
export const interruptedCardRun = (workspaceId: string, cardId: string): string | undefined =>
  runsWhere(workspaceId, eq(runs.roomItemId, cardId)).find(({ status }) => status === 'interrupted')?.id;

/** Attempts to read the expense, not to post it. */
export const failedExpenseAttempts = (workspaceId: string, cardId: string): number =>
  attemptsOn(workspaceId, cardId).filter(
    ({ status, role }) => FAILED.has(status) && role !== 'expense_commit',
  ).length;

/** What `expenseStage` needs besides the card. */
export const expenseFacts = (workspaceId: string, programId: string, cardId: string): ExpenseFacts => ({
  attemptOpen: expenseAttemptOpen(workspaceId, cardId),
  interruptedRunId: interruptedCardRun(workspaceId, cardId),
  failedAttempts: failedExpenseAttempts(workspaceId, cardId),
  queueEnabled: roomRow(workspaceId, programId)?.queueProcessingEnabled ?? false,
});
