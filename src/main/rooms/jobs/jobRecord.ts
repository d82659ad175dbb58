/** What the owner reads about one job: who works it, its latest runs and what they made. */
import { and, desc, eq, inArray, sql, type SQLWrapper } from 'drizzle-orm';
import {
  artifacts,
  feedItems,
  getDb,
  programRoomRequests as requests,
  programRoomResponsibilityRuns as claims,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { roomJobRecordSchema, type RoomJobRecord, type RoomJobRun } from '#shared/rooms/index.ts';
import { recordOf, ROOM_RESULT, type RoomRecord } from '../cards/store/records.ts';
import { roomRunOutputText } from '../requests/servedRequest.ts';
import { JOB_NOT_IN_ROOM, outcomeOf } from './jobRows.ts';
import { listProgramRoomResponsibilities } from './jobStatus.ts';

const INPUT_LIMIT = 500;
/**
 * A text of 8000 characters passes uncut; one of 8001 loses its last character and gains the note.
 */
const MAX_INLINE_OUTPUT = 8000;

const inlineOutput = (text: string | null): string | null =>
  text && text.length > MAX_INLINE_OUTPUT
    ? `${text.slice(0, MAX_INLINE_OUTPUT)}\n\n[Output truncated in room]`
    : text;

/** The valid cards of the program that these runs have made. */
export const cardsOfRuns = (
  workspaceId: string,
  programId: string,
  runIds: string[] | SQLWrapper,
): RoomRecord[] =>
  getDb()
    .select()
    .from(feedItems)
    // The plus keeps the store on the index of runs.
    .where(
      and(
        inArray(feedItems.runId, runIds),
        sql`+${feedItems.workspaceId} = ${workspaceId}`,
        eq(feedItems.recordType, ROOM_RESULT),
      ),
    )
    .all()
    .flatMap((row) => recordOf(row) ?? [])
    .filter(({ result }) => result.programId === programId);

/** Both newest first. A run without an agent neither starts nor breaks a hand-over. */
function handoversFromRuns(jobRuns: readonly RoomJobRun[]): RoomJobRecord['handovers'] {
  // Dropping runs without an agent first makes the remaining ones neighbours, so the pairing below
  // can simply look one place further.
  const worked = jobRuns.flatMap(({ agent, startedAt }) => (agent ? { to: agent, at: startedAt } : []));
  // Each run is compared with the next older one. With agents B, none, A from newest to oldest,
  // the list is B, A: one hand-over from A to B, dated at the start of B's run. The oldest run has
  // nothing to compare with and yields none.
  return worked.flatMap((later, place) => {
    const from = worked[place + 1]?.to;
    return from && from.id !== later.to.id ? { from, ...later } : [];
  });
}

function readJobRuns(workspaceId: string, programId: string, jobId: string, limit: number): RoomJobRun[] {
  const { agentId, agentName, status, startTime, endTime, cost, taskTitle, error, outputs } = runs;
  const db = getDb();
  // The left joins keep a claim whose run or request is not there; its fields then fall back to
  // the claim's own below. The rowid settles equal claim times, the later written first, so the
  // order stays fixed for the limit and the hand-overs.
  const rows = db
    .select({
      claim: claims,
      run: { agentId, agentName, status, startTime, endTime, cost, taskTitle, error, outputs },
      objective: requests.objective,
    })
    .from(claims)
    .leftJoin(runs, eq(runs.id, claims.runId))
    .leftJoin(requests, eq(requests.runId, claims.runId))
    .where(eq(claims.responsibilityId, jobId))
    .orderBy(desc(claims.claimedAt), sql`${claims}.rowid DESC`)
    .limit(limit)
    .all();
  const runIds = rows.flatMap(({ claim }) => claim.runId ?? []);
  const cards = cardsOfRuns(workspaceId, programId, runIds);
  // Cards and files are fetched once for the whole page and dealt out to their runs by id below,
  // instead of being queried run by run.
  const files = db
    .select({
      runId: artifacts.createdByRunId,
      file: { id: artifacts.id, name: artifacts.name, type: artifacts.type },
    })
    .from(artifacts)
    .where(and(inArray(artifacts.createdByRunId, runIds), eq(artifacts.workspaceId, workspaceId)))
    .all();

  // A claim without a run still gives a full entry: its own id stands in for the run id, its claim
  // time for the start, and the cost is 0. The input prefers the request's objective to the run's
  // task title.
  return rows.map(({ claim, run, objective }) => ({
    runId: claim.runId ?? claim.id,
    triggerKind: claim.triggerKind,
    agent: run && { id: run.agentId, name: run.agentName },
    ...outcomeOf(claim, run),
    startedAt: run?.startTime ?? claim.claimedAt,
    endedAt: run?.endTime ?? claim.completedAt,
    costUsd: run?.cost ?? 0,
    input: (objective ?? run?.taskTitle)?.slice(0, INPUT_LIMIT) ?? null,
    output: inlineOutput(roomRunOutputText(run?.outputs)),
    files: files.filter(({ runId }) => runId === claim.runId).map(({ file }) => file),
    cards: cards
      .filter(({ row }) => row.runId === claim.runId)
      .map(({ row, result }) => ({ id: row.id, title: result.title, status: result.status })),
  }));
}

export function roomJobRecord(
  workspaceId: string,
  programId: string,
  jobId: string,
  limit = 20,
): RoomJobRecord {
  const job = listProgramRoomResponsibilities(workspaceId, programId).find(({ id }) => id === jobId);
  if (!job) throw new ServiceError('NOT_FOUND', JOB_NOT_IN_ROOM);
  // One run more than asked for tells whether there are others. With a limit of 20, 21 are read:
  // if all 21 come back, 20 are listed and moreRuns is true.
  const found = readJobRuns(workspaceId, programId, jobId, limit + 1);
  const listed = found.slice(0, limit);
  const owner = { id: job.accountableAgentId, name: job.accountableAgentName };
  // The agent of the newest listed run that has one. If the job's present owner is someone else,
  // the job has been handed over but the new owner has not yet worked it, and that is shown as
  // pending.
  const from = listed.find(({ agent }) => agent)?.agent;
  // Hand-overs are drawn from the listed runs alone, so a change of agent between the last listed
  // run and the one beyond it does not appear. The parse throws if the record does not fit the
  // schema.
  return roomJobRecordSchema.parse({
    ...job,
    owner,
    runs: listed,
    moreRuns: found.length > limit,
    handovers: handoversFromRuns(listed),
    pendingHandover: from && from.id !== owner.id ? { from, to: owner } : null,
  });
}
