/** Everything that a room has done, whatever started it, and what it will do next by itself. */
import { and, eq, inArray, notInArray, sql, type SQL } from 'drizzle-orm';
import {
  getDb,
  hooks,
  programRoomRequests as requests,
  programRoomResponsibilities as jobs,
  programRoomResponsibilityRuns as claims,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  roomInputsOf,
  type ProgramDefinition,
  type RoomActivityCursor,
  type RoomActivityFilter,
  type RoomActivityItem,
  type RoomActivityPage,
  type UpcomingRoomActivity,
} from '#shared/rooms/index.ts';
import { WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { isProgramPaused } from '../../definitions/charterRow.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { storedPolicyOf } from '../../jobs/background/policy.ts';
import { outcomeOf } from '../../jobs/jobRows.ts';
import { listProgramRoomResponsibilities } from '../../jobs/jobStatus.ts';
import { runColumns } from '../../requests/requestRows.ts';
import { isQuiet, roomRunOutputText } from '../../requests/servedRequest.ts';
import { colleaguesOf, faceFinder } from '../crew/crewDirectory.ts';
import { programPlaybooks, scheduleOf } from '../crew/machinery.ts';
import { BACKGROUND_WORDS, backgroundAction, oneLine, status, summary } from './activityTexts.ts';

/**
 * The cap falls on the merged list, after sorting, so jobs alone or workflows alone can fill all
 * five places.
 */
const MAX_UPCOMING = 5;

/**
 * `claimed` is written by the query in `candidates`: it stands for a queued or running claim that
 * has no run row to take a status from.
 */
const ACTIVE = ['claimed', 'queued', 'running', 'step_running'];
const WAITING = [...WAITING_RUN_STATUSES, 'paused', 'interrupted'];
const IN_PROGRESS = [...ACTIVE, ...WAITING];
const NEEDS_ATTENTION = [...WAITING, 'failed', 'completed_with_errors'];

/**
 * Each condition names `rawStatus`, the column that the combined query exposes, so one filter
 * serves requests, claims and plain runs alike. `history` is whatever `in_progress` leaves out, so
 * a row with a status falls under just one of the two. `needs_attention` overlaps them: a waiting
 * row is in progress as well.
 */
const FILTERS: Record<RoomActivityFilter, SQL> = {
  all: sql`1`,
  active: inArray(sql`rawStatus`, ACTIVE),
  waiting: inArray(sql`rawStatus`, WAITING),
  in_progress: inArray(sql`rawStatus`, IN_PROGRESS),
  needs_attention: inArray(sql`rawStatus`, NEEDS_ATTENTION),
  history: notInArray(sql`rawStatus`, IN_PROGRESS),
};

interface ActivityQuery {
  workspaceId: string;
  programId: string;
  filter: RoomActivityFilter;
  /**
   * The number of items on a page; the query reads one row more to learn whether another page
   * follows.
   */
  limit: number;
  /**
   * The place of the last item shown, by time and id, along with the room and filter it was taken
   * from.
   */
  cursor?: RoomActivityCursor | null | undefined;
}

/**
 * Just the ids, the time and the status: enough to filter, sort and cut a page. Titles, outputs
 * and costs are loaded afterwards, for the rows of that page alone.
 */
type Candidate = Pick<
  RoomActivityItem,
  'source' | 'id' | 'runId' | 'requestId' | 'claimId' | 'at' | 'rawStatus'
>;

/** The pluses keep the store from walking through all rows of the workspace. */
function candidates(
  { workspaceId, programId, filter, limit, cursor }: ActivityQuery,
  roomId: string,
  workflowIds: string[],
): Candidate[] {
  // A run with no room id counts as belonging here. The same coalesce lets through a claim whose
  // left join found no run, since its `run.room_id` is null too. A plain comparison would drop
  // both.
  const isOurs = sql`coalesce(run.room_id, ${roomId}) = ${roomId}`;
  // Three sources are joined without showing a run twice: requests come first, claims only where
  // no request has their run, and plain runs only where neither has it. A row with a run has the
  // id `run:` plus the run's id whatever its source. SQLite keeps the written order in a CROSS
  // JOIN, so reading starts from the room's own requests or jobs. Time alone may tie, so the id
  // completes both the sort and the cursor comparison; rows that share a time are neither lost nor
  // repeated between pages.
  return getDb().all(sql`
    SELECT * FROM (
      SELECT 'request' AS source, 'run:' || run.id AS id, run.id AS runId, request.id AS requestId, NULL AS claimId,
        request.accepted_at AS at, run.status AS rawStatus
      FROM ${requests} AS request CROSS JOIN ${runs} AS run ON run.id = request.run_id
      WHERE request.room_id = ${roomId} AND +request.workspace_id = ${workspaceId}
        AND +run.workspace_id = ${workspaceId} AND ${isOurs}
      UNION ALL
      SELECT 'claim', coalesce('run:' || run.id, 'claim:' || claim.id), run.id, NULL, claim.id, claim.claimed_at,
        coalesce(run.status, iif(claim.status IN ('queued', 'running'), 'claimed', claim.status))
      FROM ${jobs} AS job CROSS JOIN ${claims} AS claim ON claim.responsibility_id = job.id
        LEFT JOIN ${runs} AS run ON run.id = claim.run_id AND +run.workspace_id = ${workspaceId}
      WHERE job.workspace_id = ${workspaceId} AND job.program_id = ${programId} AND job.room_id = ${roomId}
        AND claim.status <> 'skipped' AND NOT EXISTS (SELECT 1 FROM ${requests} WHERE run_id = claim.run_id) AND ${isOurs}
      UNION ALL
      SELECT 'legacy', 'run:' || run.id, run.id, NULL, NULL, run.start_time, run.status
      FROM ${runs} AS run
      WHERE ${inArray(sql`run.playbook_id`, workflowIds)} AND +run.workspace_id = ${workspaceId} AND ${isOurs}
        AND run.mode IS NOT 'rehearsal'
        AND NOT EXISTS (SELECT 1 FROM ${requests} WHERE run_id = run.id)
        AND NOT EXISTS (SELECT 1 FROM ${claims} WHERE run_id = run.id)
    )
    WHERE ${FILTERS[filter]} AND ${cursor ? sql`(at, id) < (${cursor.at}, ${cursor.id})` : sql`1`}
    ORDER BY at DESC, id DESC LIMIT ${limit + 1}`);
}

/**
 * Reads the details of a whole page with one query for each kind of record, instead of several for
 * each row. `readCandidate` then picks from the maps by id.
 */
function loadBatch(rows: readonly Candidate[]) {
  // Drops the null ids, and skips the query altogether when no id is left.
  const read = <Row extends { id: string }>(ids: (string | null)[], query: (ids: string[]) => Row[]) => {
    const given = ids.filter((id) => id !== null);
    return new Map((given.length > 0 ? query(given) : []).map((row) => [row.id, row]));
  };
  const db = getDb();
  const { playbookName, agentName, triggerKind } = runs;
  // The chosen column is selected as `id`, so the same query yields a map keyed by claim or by
  // run. Should several claims share a run, the last one read stays in the map.
  const claimsBy = (key: 'id' | 'runId') => (ids: string[]) =>
    db
      .select({
        id: sql<string>`${claims[key]}`,
        claim: claims,
        title: jobs.title,
        agentId: jobs.accountableAgentId,
      })
      .from(claims)
      .innerJoin(jobs, eq(jobs.id, claims.responsibilityId))
      .where(inArray(claims[key], ids))
      .all();
  const runIds = rows.map(({ runId }) => runId);
  return {
    runs: read(runIds, (ids) =>
      db
        .select({ ...runColumns, playbookName, agentName, triggerKind })
        .from(runs)
        .where(inArray(runs.id, ids))
        .all(),
    ),
    requests: read(
      rows.map(({ requestId }) => requestId),
      (ids) => db.select().from(requests).where(inArray(requests.id, ids)).all(),
    ),
    claims: read(
      rows.map(({ claimId }) => claimId),
      claimsBy('id'),
    ),
    claimsByRun: read(runIds, claimsBy('runId')),
  };
}

/**
 * The colleagues and faces are looked up once, and the returned function reuses them for each row.
 * The face's name in this program wins over the agent's own; an agent who is not among the
 * colleagues gives undefined.
 */
function personaNameByAgentId(workspaceId: string, program: ProgramDefinition) {
  const colleagues = colleaguesOf(workspaceId);
  const faceOf = faceFinder(workspaceId, program);
  return (agentId: string) => {
    const agent = colleagues.get(agentId);
    return agent && (faceOf(agent)?.name ?? agent.name);
  };
}

function readCandidate(
  row: Candidate,
  batch: ReturnType<typeof loadBatch>,
  nameOf: (agentId: string) => string | undefined,
): RoomActivityItem {
  const run = batch.runs.get(row.runId ?? '');
  // A request row has no claim id, yet its run may also belong to a job, so the run is the second
  // way to the claim.
  const job = batch.claims.get(row.claimId ?? '') ?? batch.claimsByRun.get(row.runId ?? '');
  const inputs = run ? roomInputsOf(run) : {};
  const background = Boolean(inputs.roomBackground);
  const action = backgroundAction(inputs);
  const said = roomRunOutputText(run?.outputs);
  // Quiet output is hidden for background work only; in a run that somebody asked for, the same
  // text stays visible.
  const output = said && background && isQuiet(said) ? null : said;
  // With a claim, its outcome decides the error, even when there is no run. Otherwise the run's
  // own error counts.
  const error = job ? outcomeOf(job.claim, run ?? null).error : (run?.error ?? null);
  // Background work comes first and takes the words of `review_source` when its action is unknown.
  // Then come room setup, the display text and last the objective of the request. A job's title
  // still goes before all of these below.
  const asked = background
    ? BACKGROUND_WORDS[action ?? 'review_source'].title
    : inputs.roomSetupEvent
      ? 'Room setup'
      : (inputs.roomDisplayText ?? batch.requests.get(row.requestId ?? '')?.objective);
  // The agent that ran the work goes before the one accountable for the job, who stands in while
  // there is no run.
  const agentId = run?.agentId ?? job?.agentId ?? null;
  return {
    ...row,
    responsibilityId: job?.claim.responsibilityId ?? null,
    endedAt: run?.endTime ?? job?.claim.completedAt ?? null,
    status: status(row.rawStatus, background),
    title: oneLine(job?.title ?? asked ?? run?.playbookName ?? '') || 'Room work',
    summary: summary(row.rawStatus, background, output, error, action),
    background,
    action,
    triggerKind: job?.claim.triggerKind ?? run?.triggerKind ?? null,
    agentId,
    agentName: nameOf(agentId ?? '') ?? (run?.agentName || null),
    costUsd: run?.cost ?? 0,
  };
}

/** The newest comes first. */
export function listRoomActivity(input: ActivityQuery): RoomActivityPage {
  const { workspaceId, programId, filter, limit, cursor } = input;
  const program = localProgramDefinition(workspaceId, programId);
  const room = roomRow(workspaceId, programId);
  if (!program || !room) return { items: [], nextCursor: null };
  // A cursor is a place in one room's list under one filter. Used on another list it would start
  // at an unrelated point, so it is refused.
  if (cursor && (cursor.roomId !== room.id || cursor.filter !== filter)) {
    throw new ServiceError('BAD_REQUEST', 'This Activity page belongs to a different room or filter.');
  }
  const rows = candidates(
    input,
    room.id,
    programPlaybooks(workspaceId, program).map(({ id }) => id),
  );
  const page = rows.slice(0, limit);
  const batch = loadBatch(page);
  const nameOf = personaNameByAgentId(workspaceId, program);
  // With a limit of 20, 21 rows mean there is more: 20 are shown, the cursor points at the 20th,
  // and the 21st opens the next page. With 20 rows or fewer there is no cursor.
  const last = rows.length > limit ? page.at(-1) : undefined;
  return {
    items: page.map((row) => readCandidate(row, batch, nameOf)),
    nextCursor: last ? { roomId: room.id, filter, at: last.at, id: last.id } : null,
  };
}

/**
 * Merges the next times of jobs and of scheduled workflows, earliest first. A paused program gives
 * an empty list, as nothing in it is due to start by itself.
 */
export function listUpcomingRoomActivity(workspaceId: string, programId: string): UpcomingRoomActivity[] {
  const program = localProgramDefinition(workspaceId, programId);
  const room = roomRow(workspaceId, programId);
  if (!program || !room || isProgramPaused(workspaceId, programId)) return [];
  // As the room lists them: a job whose schedule has stopped has no next time.
  const ofJobs = listProgramRoomResponsibilities(workspaceId, programId).flatMap(
    ({ id, title, nextEligibleAt: at }) =>
      at ? { id: `responsibility:${id}`, title, at, kind: 'Responsibility' as const } : [],
  );
  const switchedOff = getDb()
    .select({ playbookId: hooks.playbookId })
    .from(hooks)
    .where(
      and(eq(hooks.workspaceId, workspaceId), eq(hooks.source, 'playbook_trigger'), eq(hooks.active, false)),
    )
    .all();
  // Workflows left out although their schedule may still give a next time: those whose trigger
  // hook is inactive, and those that the room's stored policy has adopted.
  const silent = new Set([
    ...switchedOff.map(({ playbookId }) => playbookId),
    ...(storedPolicyOf(room)?.adoptedWorkflowIds ?? []),
  ]);
  const ofWorkflows = programPlaybooks(workspaceId, program).flatMap((playbook) => {
    const at = !silent.has(playbook.id) && scheduleOf(playbook).nextRunEstimate;
    return at ? { id: `workflow:${playbook.id}`, title: playbook.name, at, kind: 'Workflow' as const } : [];
  });
  // The times are compared as text, and equal times fall back to the id, which keeps the order the
  // same from call to call.
  return [...ofJobs, ...ofWorkflows]
    .toSorted((one, other) => one.at.localeCompare(other.at) || (one.id < other.id ? -1 : 1))
    .slice(0, MAX_UPCOMING);
}
