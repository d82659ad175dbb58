import { and, eq, inArray, or, sql, type SQL } from 'drizzle-orm';
import {
  getDb,
  perConnection,
  programRoomRequests as requests,
  runPlanState,
  workflowRuns as runs,
} from '#main/db/index.ts';
import type { ProgramRoomRequester, RoomRunInputs } from '#shared/rooms/index.ts';
import { IN_PROGRESS_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';

export type RequestRow = typeof requests.$inferSelect;

/** What is read of a request's run: no snapshot of a playbook, no trace, and the inputs without their bulk. */
export const runColumns = {
  id: runs.id,
  workspaceId: runs.workspaceId,
  agentId: runs.agentId,
  status: runs.status,
  model: runs.model,
  runtimeSnapshot: runs.runtimeSnapshot,
  inputs:
    sql`CASE WHEN json_valid(${runs.inputs}) THEN json_remove(${runs.inputs}, '$.roomHistorySnapshot', '$.quickTaskPrompt') ELSE '{}' END`.mapWith(
      (text: string) => JSON.parse(text) as object,
    ),
  outputs: runs.outputs,
  cost: runs.cost,
  error: runs.error,
  startTime: runs.startTime,
  endTime: runs.endTime,
};

export type RequestRun = Pick<typeof runs.$inferSelect, Exclude<keyof typeof runColumns, 'inputs'>> & {
  inputs: object;
};

export interface RequestWithRun {
  request: RequestRow;
  run: RequestRun;
}

/** One of a run's inputs, for a condition; spelled like the indexes on them. */
export const runInput = (path: string): SQL =>
  sql`CASE WHEN json_valid(${runs.inputs}) THEN ${runs.inputs} ->> ${sql.raw(`'$.${path}'`)} END`;

const requestsWhere = (where: SQL | undefined) =>
  getDb()
    .select({ request: requests, run: runColumns })
    .from(requests)
    .leftJoin(runs, and(eq(runs.id, requests.runId), eq(runs.workspaceId, requests.workspaceId)))
    .where(where)
    .orderBy(sql`${requests.acceptanceSequence} DESC`);

function withItsRun({
  request,
  run,
}: ReturnType<ReturnType<typeof requestsWhere>['all']>[number]): RequestWithRun {
  if (!run?.id) throw new Error('Room request has no execution run');
  return { request, run };
}

/** Newest first. The condition may name the run's columns too. */
export const readRequests = (where: SQL | undefined, limit = -1): RequestWithRun[] =>
  requestsWhere(where).limit(limit).all().map(withItsRun);

/** What every submission asks; hundreds may follow one another. */
const find = perConnection((db) => {
  const { placeholder } = sql;
  const isOfWorkspace = eq(requests.workspaceId, placeholder('workspaceId'));
  const hasClientId = eq(requests.clientRequestId, placeholder('clientRequestId'));
  const isOnCard = or(
    eq(runs.roomItemId, placeholder('cardId')),
    eq(runInput('roomResultUpdate.id'), placeholder('cardId')),
  );
  return {
    byClientId: requestsWhere(and(eq(requests.roomId, placeholder('roomId')), hasClientId)).prepare(),
    byRun: requestsWhere(and(eq(requests.runId, placeholder('runId')), isOfWorkspace)).prepare(),
    openRun: db
      .select({ id: runs.id, status: runs.status })
      .from(runs)
      .where(
        and(
          isOnCard,
          // The plus keeps the store from walking through all runs of the workspace.
          sql`+${runs.workspaceId} = ${placeholder('workspaceId')}`,
          inArray(sql`+${runs.status}`, [...IN_PROGRESS_RUN_STATUSES]),
        ),
      )
      .orderBy(runs.startTime)
      .prepare(),
  };
});

/** Oldest first. For the few runs that a condition on runs finds, however many requests there are. */
export function requestsOfRuns(where: SQL | undefined): RequestWithRun[] {
  const found = getDb().select({ id: runs.id }).from(runs).where(where);
  return readRequests(inArray(requests.runId, found)).toReversed();
}

export const requestAndRun = (roomId: string, clientRequestId: string): RequestWithRun | undefined =>
  find().byClientId.all({ roomId, clientRequestId }).map(withItsRun)[0];

export const requestAndRunOf = (workspaceId: string, runId: string): RequestWithRun | undefined =>
  find().byRun.all({ runId, workspaceId }).map(withItsRun)[0];

export const requestOfRun = (workspaceId: string, runId: string): RequestRow | undefined =>
  getDb()
    .select()
    .from(requests)
    .where(and(eq(requests.runId, runId), eq(requests.workspaceId, workspaceId)))
    .get();

export const findRequest = (workspaceId: string, roomId: string, requestId: string): RequestRow | undefined =>
  getDb()
    .select()
    .from(requests)
    .where(
      and(eq(requests.id, requestId), eq(requests.roomId, roomId), eq(requests.workspaceId, workspaceId)),
    )
    .get();

export const requesterOf = (request: RequestRow): ProgramRoomRequester =>
  request.requesterKind === 'responsibility'
    ? { kind: 'responsibility', responsibilityId: request.requesterResponsibilityId ?? '', accountId: null }
    : { kind: 'local_user', accountId: request.requesterAccountId };

/** The run that works on the card, waits for its turn or is set aside. */
export const openCardRun = (
  workspaceId: string,
  cardId: string,
): { id: string; status: RunStatus } | undefined => find().openRun.get({ workspaceId, cardId });

/** Keeps every other input as it now stands; an undefined value removes its key. */
export function writeRoomRunInputs(
  runId: string,
  change: { [Key in keyof RoomRunInputs]?: RoomRunInputs[Key] | undefined },
): void {
  const db = getDb();
  const run = db.select({ inputs: runs.inputs }).from(runs).where(eq(runs.id, runId)).get();
  if (run)
    db.update(runs)
      .set({ inputs: { ...run.inputs, ...change } })
      .where(eq(runs.id, runId))
      .run();
}

/** How far a scan has come, by the steps of its plan that were seen. */
export function coarseRunPhase(runId: string): 'searching' | 'scoring' | null {
  const seen = getDb()
    .select({ toolName: runPlanState.toolName })
    .from(runPlanState)
    .where(and(eq(runPlanState.runId, runId), inArray(runPlanState.state, ['observed', 'substituted'])))
    .all();
  if (seen.length === 0) return null;
  return seen.some(({ toolName }) => /judgment|judge|scor/i.test(toolName ?? '')) ? 'scoring' : 'searching';
}
