/** What the runs of a room's workflows have brought. */
import { and, count, desc, eq, inArray, sql } from 'drizzle-orm';
import { artifacts, feedItems, getDb, stagedRecords } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import type { MomentDoor, MomentPayload } from '#shared/rooms/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { coarseRunPhase } from '../requests/requestRows.ts';
import { ROOM_RESULT } from '../cards/store/records.ts';
import { PROGRAM_WORK_SESSION } from '../reviews/sessionRows.ts';
import { groupIntoScans, isActiveRun, type Scan, type ScanRun } from '../workspace/activity/scans.ts';
import type { MomentFacts, SpeakingRoom } from './templates.ts';

const MAX_ERROR = 160;

/**
 * Moves a time by a few milliseconds to give moments of the same start a fixed order: the
 * invitation comes 1 ms after it, the progress 2 ms.
 */
const later = (time: string, ms: number) => new Date(Date.parse(time) + ms).toISOString();
const endOf = (run: ScanRun) => run.endTime ?? run.startTime;
const idsOf = (runs: readonly ScanRun[]) => runs.map(({ id }) => id);
/**
 * An interrupted run counts as over here, whatever the list of final statuses says of it.
 */
const isOver = ({ status }: ScanRun) => isFinalRunStatus(status) || status === 'interrupted';
/**
 * The kind decides where there is one, and a kind outside this list counts as started by hand.
 * Only without a kind does a filled triggeredBy decide.
 */
const wasTriggered = ({ triggeredBy, triggerKind }: ScanRun) =>
  triggerKind
    ? ['schedule', 'event', 'email', 'webhook', 'room_background'].includes(triggerKind)
    : triggeredBy !== null;

/**
 * Reads a field of the JSON payload only if it has one of the given types, so a score stored as
 * text gives NULL. The validity check comes first because SQLite's json_type raises an error on
 * malformed JSON, which would fail the whole query.
 */
const field = <Value>(name: string, ...types: string[]) =>
  sql<Value | null>`CASE WHEN json_valid(payload) THEN iif(${inArray(sql`json_type(payload, ${`$.${name}`})`, types)}, payload ->> ${`$.${name}`}, NULL) END`;

/** A card that is no record has no score, only its importance. */
const score = sql<
  number | null
>`coalesce(${field('matchScore', 'integer', 'real')}, ${field('score', 'integer', 'real')})`;

// The plus keeps the store on the index of runs.
const filedBy = (workspaceId: string, runs: readonly ScanRun[]) =>
  and(inArray(feedItems.runId, idsOf(runs)), sql`+workspace_id = ${workspaceId}`);

/**
 * What one run has filed. Reviews only set their mark and are not among the records, so they do
 * not count as found.
 */
interface Filed {
  records: string[];
  hasCards: boolean;
  isReview: boolean;
}

/**
 * By run. A search that meets a known record again takes it over. In a room that tells what is new, the record still
 * counts for the search that brought it.
 */
function recordsOfRuns({ workspaceId, copy }: SpeakingRoom, scans: readonly Scan[]): Map<string, Filed> {
  const runs = scans.flatMap((scan) => scan.runs);
  // Maps each run to the start of its whole scan, so a record that a sister run of the same scan
  // created still counts as new.
  const startOf = new Map(scans.flatMap((scan) => scan.runs.map(({ id }) => [id, scan.earliest.startTime])));
  // Where records are staged, one made before the scan began goes to the first listed run that
  // started no later than the record. For a scan from 09:00, a record made at 07:40 counts for a
  // run of 07:30. If no run is that old, the record is left out. These times are compared as text,
  // so they must share one format.
  const ownerOf = ({ runId, createdAt }: { runId: string; createdAt: string }) => {
    const isNew = copy.stagedCollection === undefined || createdAt >= (startOf.get(runId) ?? '');
    return isNew ? runId : runs.find(({ startTime }) => startTime <= createdAt)?.id;
  };
  const rows = getDb()
    .select({
      id: feedItems.id,
      runId: sql<string>`${feedItems.runId}`,
      createdAt: feedItems.createdAt,
      recordType: feedItems.recordType,
    })
    .from(feedItems)
    .where(filedBy(workspaceId, runs))
    .all();
  const filed = new Map<string, Filed>();
  for (const row of rows) {
    const owner = ownerOf(row);
    if (owner === undefined) continue;
    const of = filed.get(owner) ?? { records: [], hasCards: false, isReview: false };
    filed.set(owner, of);
    if (row.recordType === PROGRAM_WORK_SESSION) of.isReview = true;
    else of.records.push(row.id);
    if (row.recordType === ROOM_RESULT) of.hasCards = true;
  }
  return filed;
}

/**
 * A missing score ranks as 0. Equal scores are settled by importance and then by rowid, so the
 * same record leads on each reading.
 */
const topRecord = (ids: readonly string[]): MomentPayload['top'] =>
  getDb()
    .select({
      title: feedItems.headline,
      score,
      deadline: sql<
        string | null
      >`coalesce(${field('responseDeadline', 'text')}, ${field('deadline', 'text')})`,
      agency: field<string>('agency', 'text'),
      dedupKey: feedItems.dedupKey,
    })
    .from(feedItems)
    .where(inArray(feedItems.id, ids))
    .orderBy(sql`coalesce(${score}, 0) DESC`, desc(feedItems.importance), sql`rowid`)
    .limit(1)
    .get();

/**
 * A staged record names its run in scopeId, so the ids of the runs select what they have staged.
 */
const stagedBy = (workspaceId: string, collection: string | undefined, runs: readonly ScanRun[]) =>
  and(
    inArray(stagedRecords.scopeId, idsOf(runs)),
    eq(stagedRecords.collection, collection ?? ''),
    sql`+workspace_id = ${workspaceId}`,
  );

/** The largest comes first. */
export const countStagedBySource = (
  workspaceId: string,
  collection: string | undefined,
  runs: readonly ScanRun[],
) =>
  getDb()
    .select({
      sourceId: sql<string>`coalesce(CASE WHEN json_valid(fields) THEN fields ->> '$.sourceId' END, 'unknown') || ''`,
      staged: count(),
    })
    .from(stagedRecords)
    .where(stagedBy(workspaceId, collection, runs))
    .groupBy(sql`1`)
    .orderBy(desc(count()))
    .all();

function stagedStats({ workspaceId, copy }: SpeakingRoom, runs: readonly ScanRun[]) {
  // The ids come from stored data. A Map finds only the labels declared, where a plain object
  // would also answer to names such as "constructor".
  const labels = new Map(Object.entries(copy.sourceLabels ?? {}));
  const stagedBySource = countStagedBySource(workspaceId, copy.stagedCollection, runs).map(
    ({ sourceId, staged }) => ({ source: labels.get(sourceId) ?? sourceId, staged }),
  );
  // The total is summed from the groups, so it agrees with the parts shown beside it. Records
  // without a source id are among them as "unknown".
  return { staged: stagedBySource.reduce((sum, { staged }) => sum + staged, 0), stagedBySource };
}

/**
 * Counts what still has the status "staged". The caller asks this of completed runs only, when
 * such records have not been taken further.
 */
const countRejected = (room: SpeakingRoom, runs: readonly ScanRun[]) =>
  getDb()
    .select({ rejected: count() })
    .from(stagedRecords)
    .where(
      and(stagedBy(room.workspaceId, room.copy.stagedCollection, runs), eq(stagedRecords.status, 'staged')),
    )
    .get()?.rejected ?? 0;

/** Leads to what the newest of the runs has written. */
function readDoor(runs: readonly ScanRun[]): MomentDoor[] {
  // Chooses by the time of the artifact over all the runs together, so a newest run that wrote
  // nothing does not hide what another wrote.
  const { id, createdByRunId, createdAt } = artifacts;
  const written = getDb()
    .select({ id })
    .from(artifacts)
    .where(inArray(createdByRunId, idsOf(runs)))
    .orderBy(desc(createdAt))
    .limit(1)
    .get();
  if (!written) return [];
  const href = `/artifacts/${encodeURIComponent(written.id)}`;
  return [{ id: 'read', label: 'Read it', kind: 'navigate', href, tone: 'primary' }];
}

/**
 * Each failed run gets its own moment with an id of its own. An empty error text falls back to "it
 * failed" just as a missing one does.
 */
const exceptionOf = (run: ScanRun): MomentFacts => ({
  id: `exception:${run.id}`,
  type: 'exception',
  at: endOf(run),
  payload: {
    ...(run.playbookName && { playbookName: run.playbookName }),
    error: run.error?.slice(0, MAX_ERROR) || 'it failed',
  },
  doors: [{ id: 'open_run', label: 'See the run', kind: 'navigate', href: '/jobs', tone: 'link' }],
});

/** `recentRuns` begins with the newest. */
export function scanMoments(room: SpeakingRoom, recentRuns: readonly ScanRun[]): MomentFacts[] {
  if (recentRuns.length === 0) return [];
  const { workspaceId, program, copy } = room;
  const scanShow = getProgramFlag(workspaceId, 'programs.scanShow');
  const showsStaged = scanShow && copy.stagedCollection !== undefined;
  const scans = groupIntoScans(recentRuns);
  // Read once for all scans. The functions below take their counts from this map, so they agree on
  // which run a record belongs to.
  const filed = recordsOfRuns(room, scans);
  const recordsOf = (runs: readonly ScanRun[]) => runs.flatMap(({ id }) => filed.get(id)?.records ?? []);
  const foundBy = (runs: readonly ScanRun[]) => recordsOf(runs).length;
  /** The Work of a room that keeps no list of its own shows only its cards; all else that was found is on Home. */
  const seeAll = (runs: readonly ScanRun[]): MomentDoor => {
    const found = foundBy(runs);
    // The way leads Home only if something was found, the room keeps no list, and none of these
    // runs filed a card. A single card is enough to lead to the room.
    const isOnHome =
      found > 0 && copy.stagedCollection === undefined && runs.every(({ id }) => !filed.get(id)?.hasCards);
    return {
      id: 'see_all',
      label: copy.seeAllLabel,
      kind: 'navigate',
      href: isOnHome ? '/' : program.route,
      tone: 'link',
    };
  };

  // The id comes from the earliest run, so the moment stays the same one while further runs join
  // the scan. Its time follows the newest.
  function progressOf({ runs, newest, earliest }: Scan): MomentFacts[] {
    // A scan that the owner has paused is not searching.
    if (!showsStaged || !runs.some(isActiveRun)) return [];
    const found = foundBy(runs);
    const payload = { ...stagedStats(room, runs), found, searchedRuns: runs.length };
    return [
      {
        id: `scanprog:${earliest.id}`,
        type: 'scan_progress',
        at: later(newest.startTime, 2),
        payload,
        doors: found > 0 ? [seeAll(runs)] : [],
      },
    ];
  }

  // Called only when each run of the scan is over. Failures get their own moments after the
  // result, and a scan in which nothing but failures or reviews ended tells no result at all.
  function outcomeOf({ runs, earliest }: Scan): MomentFacts[] {
    const exceptions = runs.filter(({ status }) => status === 'failed').map(exceptionOf);
    // A review has a moment of its own.
    const completed = runs.filter(
      ({ id, status }) => status.startsWith('completed') && !filed.get(id)?.isReview,
    );
    if (completed.length === 0) return exceptions;
    const found = foundBy(completed);
    // One completed run started by hand is enough to have the empty result told, since somebody is
    // waiting for the answer.
    if (copy.silentScheduledEmpty && found === 0 && completed.every(wasTriggered)) return [];
    // One search of several runs: the owner has stopped it before it could find anything.
    const wasStopped =
      copy.stagedCollection !== undefined && runs.some(({ status }) => status === 'cancelled');
    if (wasStopped && found === 0) return exceptions;
    const top = found > 0 ? topRecord(recordsOf(completed)) : undefined;
    const rejected = top && showsStaged ? countRejected(room, completed) : 0;
    // Rejected records are told only beside something found, and the bar only beside them. With 3
    // found, 12 left staged and a bar of 70 the payload holds found 3, rejected 12 and bar 70.
    // With nothing found it holds found 0 and the number of runs.
    const payload = {
      found,
      searchedRuns: completed.length,
      ...(top && { top }),
      ...(rejected > 0 && { rejected, ...(copy.scoreBar && { bar: copy.scoreBar }) }),
    };
    // The latest end over all runs of the scan, failed ones included. Sorting as text gives the
    // order of time for timestamps of one format.
    const at = runs.map(endOf).toSorted().at(-1) ?? earliest.startTime;
    const doors = [...readDoor(completed), seeAll(completed)];
    return [{ id: `scan:${earliest.id}`, type: 'scan_result', at, payload, doors }, ...exceptions];
  }

  function invitation(): MomentFacts[] {
    if (foundBy(recentRuns) > 0) return [];
    // The list begins with the newest, so findLast takes the oldest run that is at work. The
    // invitation thus keeps its id when another run starts. Without the scan show a run must have
    // reached scoring, with it any phase will do.
    const working = recentRuns.findLast((run) => {
      const phase = isActiveRun(run) ? coarseRunPhase(run.id) : null;
      return scanShow ? phase !== null : phase === 'scoring';
    });
    if (!working) return [];
    const doors = copy.inviteQuestions.map((text, place): MomentDoor => ({
      id: `q${place}`,
      label: text,
      kind: 'prefill',
      text,
      tone: 'ghost',
    }));
    return [
      { id: `invite:${working.id}`, type: 'invite', at: later(working.startTime, 1), payload: {}, doors },
    ];
  }

  // One run that is not yet over keeps the whole scan in progress, so a failure in it is told only
  // when the others have ended.
  return [
    ...scans.flatMap((scan) => (scan.runs.every(isOver) ? outcomeOf(scan) : progressOf(scan))),
    ...invitation(),
  ];
}
