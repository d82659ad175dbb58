/** Watching a search, stopping it, and starting one on a scout's schedule. */
import { and, count, eq, gte, inArray, sql } from 'drizzle-orm';
import {
  getDb,
  rfpOpportunities,
  rfpScans,
  runSteps,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { type ScheduleFiring } from '#main/engine/index.ts';
import { getProgramFlag, parseSchedule, prevFireAt } from '#main/lib/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { isActiveRfpState, PUBLIC_WEB_SOURCE, type RfpScanReport } from '#shared/rfp/index.ts';
import { rfpSourceMeta } from '#shared/rfpSources.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import { startRfpScan, type RfpScanAdmission } from './admission.ts';
import { answerOf, isApiSearch, sourceErrorsOf } from './collecting/answers.ts';
import { cancelRuns, clearRfpDiscoveryDeadline } from './dispatch.ts';
import { reconcileRfpScan } from './reconcile.ts';
import {
  endReduction,
  getRfpScanReport,
  isReductionLive,
  isScanActive,
  reductionOfScan,
  scanRow,
  tasksOfScan,
  writeTask,
} from './scanRows.ts';
import { installedScouts, RFP_SCOUT_PACKS, rfpScoutPackForPlaybook } from './scouts.ts';
import { abandonPlannedCalls } from './sourceCalls.ts';

/**
 * Two keys below share this wording, so a rate limit and an exhausted quota read the same to the
 * owner.
 */
const USED_UP = 'its allowance is used up for now';

/** What the owner can put right, by the kind of a source's error and by the reason on a receipt. */
export const FIXABLE_REASONS: ReadonlyMap<string, string> = new Map([
  ['missing_key', 'its API key is missing'],
  ['auth', 'its API key was refused'],
  ['plan', 'your plan there does not include this search'],
  ['rate_limit', USED_UP],
  ['source_quota_exhausted', USED_UP],
]);

/**
 * One shape for two kinds of search. A managed scan fills `managedReport` and leaves
 * `sourceProblems` empty; a loose group of scout runs has no report and may list source problems.
 */
interface ScanGroup {
  groupId: string;
  startTime: string | null;
  finished: boolean;
  found: number;
  runs: { id: string; packId: string | null; label: string | null; status: string; error: string | null }[];
  sourceProblems: { sourceId: string; label: string; kind: string; reason: string }[];
  managedReport?: RfpScanReport;
}

/**
 * The ID is tried as a scan's first. Without a stored report it is taken for the tag that loose
 * runs carry in their inputs, so an unknown ID gives an empty, unfinished group and not an error.
 */
export function rfpScanGroup(workspaceId: string, groupId: string): ScanGroup {
  const report = getRfpScanReport(workspaceId, groupId);
  if (!report) return groupOfScouts(workspaceId, groupId);
  return {
    groupId,
    startTime: report.createdAt,
    finished: !isActiveRfpState(report.lifecycle),
    found: report.counts.published_new + report.counts.published_updated,
    runs: report.tasks.flatMap(({ runId: id, channel, expectedSources, status, error }) => {
      // The position in RFP_SCOUT_PACKS matters: the first entry serves the federal channel and
      // the second serves every other one.
      const { packId, label } = RFP_SCOUT_PACKS[channel === 'federal' ? 0 : 1];
      const isWeb = expectedSources.includes(PUBLIC_WEB_SOURCE);
      // A task that has no run yet is left out, because flatMap drops the empty array. A web task
      // keeps the pack ID chosen above and changes only its label.
      return id ? { id, packId, label: isWeb ? 'public web' : label, status, error } : [];
    }),
    sourceProblems: [],
    managedReport: report,
  };
}

/** As its index has it. */
const GROUP_OF_RUN = sql`CASE WHEN json_valid(inputs) THEN inputs ->> '$.rfpScanGroupId' END`;

function groupOfScouts(workspaceId: string, groupId: string): ScanGroup {
  const { id, playbookId, status, error, startTime: start } = runs;
  const members = getDb()
    .select({ id, playbookId, status, error, start })
    .from(runs)
    // The plus keeps SQLite from going through all runs of the workspace.
    .where(and(eq(GROUP_OF_RUN, groupId), sql`+${runs.workspaceId} = ${workspaceId}`))
    .orderBy(start)
    .all();
  // The query orders by start time, so the first member gives the start of the whole group.
  const startTime = members[0]?.start ?? null;
  // `every` is true of an empty array, so without the length check a group with no runs would
  // count as finished.
  const finished = members.length > 0 && members.every((run) => isFinalRunStatus(run.status));
  return {
    groupId,
    startTime,
    finished,
    found: startTime ? opportunitiesSince(workspaceId, startTime) : 0,
    runs: members.map((run) => {
      const packId = rfpScoutPackForPlaybook(workspaceId, run.playbookId);
      const label = RFP_SCOUT_PACKS.find((pack) => pack.packId === packId)?.label ?? null;
      return { id: run.id, packId, label, status: run.status, error: run.error };
    }),
    sourceProblems: finished ? sourceProblemsForRuns(members.map((run) => run.id)) : [],
  };
}

/**
 * Counts by creation time within the workspace, whichever run stored the opportunity. One created
 * exactly at `since` is included.
 */
const opportunitiesSince = (workspaceId: string, since: string): number =>
  getDb()
    .select({ n: count() })
    .from(rfpOpportunities)
    .where(and(eq(rfpOpportunities.workspaceId, workspaceId), gte(rfpOpportunities.createdAt, since)))
    .get()?.n ?? 0;

/**
 * Reads the event logs of the runs, keeps the results of API searches and takes the source errors
 * out of their answers. A log that is not an array counts as empty.
 */
function sourceProblemsForRuns(runIds: readonly string[]): ScanGroup['sourceProblems'] {
  const errors = getDb()
    .select({ events: runSteps.eventLog })
    .from(runSteps)
    .where(inArray(runSteps.runId, runIds))
    .all()
    .flatMap(({ events }): unknown[] => (Array.isArray(events) ? events : []))
    .filter(isRecord)
    .filter(({ type, tool }) => type === 'tool_result' && isApiSearch(textOf(tool) ?? ''))
    .flatMap(({ output }) => sourceErrorsOf(answerOf(output)));
  const problems = new Map<string, ScanGroup['sourceProblems'][number]>();
  for (const { source: sourceId, kind } of errors) {
    const reason = FIXABLE_REASONS.get(kind);
    // The first fixable error read for a source wins: after `auth`, a later `rate_limit` from the
    // same source is skipped. A kind that the owner cannot put right is passed over and does not
    // take the source's place.
    if (!reason || problems.has(sourceId)) continue;
    problems.set(sourceId, { sourceId, label: rfpSourceMeta(sourceId).label, kind, reason });
  }
  return [...problems.values()];
}

/** Answers the runs that were still under way. */
function stopRfpScanAdmission(workspaceId: string, scanId: string): string[] {
  // One transaction, so that the scan, its tasks and its reduction are not left half cancelled if
  // a step throws.
  return getDb().transaction((tx) => {
    const scan = scanRow(workspaceId, scanId);
    // A scan that is unknown or no longer active yields no runs, which makes a second stop
    // harmless.
    if (!scan || !isScanActive(scan)) return [];
    tx.update(rfpScans).set({ lifecycle: 'cancelled' }).where(eq(rfpScans.id, scanId)).run();
    const runIds: (string | null)[] = [];
    for (const task of tasksOfScan(scanId)) {
      const message = 'RFP search was stopped before this planned source page completed.';
      // Comes before the status check, so that calls still planned under a task that has already
      // ended are closed too.
      abandonPlannedCalls(task, { status: 'cancelled', reasonCode: 'cancelled_by_user', message });
      if (['completed', 'failed', 'cancelled'].includes(task.status)) continue;
      writeTask(task.id, { status: 'cancelled', error: 'Search stopped by the user.' });
      // This is null for a task that never got a run; the filter at the end takes those out.
      runIds.push(task.runId);
    }
    // Only the latest attempt is looked at, and one that has already ended keeps its own result.
    const reduction = reductionOfScan(workspaceId, scanId);
    if (reduction && isReductionLive(reduction)) {
      endReduction(reduction.id, { status: 'cancelled', stopReason: 'cancelled_by_user' });
      runIds.push(reduction.runId);
    }
    // Comes after the writes above, so that it works from the cancelled rows.
    reconcileRfpScan(workspaceId, scanId);
    return runIds.filter((runId) => runId !== null);
  });
}

/**
 * The rows are settled before the runs are cancelled, so a run whose status changes finds its task
 * already closed. The report is read last, to show the state after the stop, and is null if the
 * workspace has no such scan.
 */
export function stopRfpScan(workspaceId: string, scanId: string): RfpScanReport | null {
  cancelRuns(stopRfpScanAdmission(workspaceId, scanId));
  clearRfpDiscoveryDeadline(workspaceId, scanId);
  return getRfpScanReport(workspaceId, scanId);
}

/** A pack's own daily search is a scan, at whatever hour it was put: one for each time that it is due. */
export async function startDefaultScheduledRfp(
  { workspaceId, playbook, cron, timezone = 'UTC', hookId }: ScheduleFiring,
  now = new Date(),
): Promise<RfpScanAdmission | null> {
  // Null tells the caller that no scan was asked for: the flag is off, the playbook is not a
  // scout's scheduled one, or no due time can be worked out.
  if (!getProgramFlag(workspaceId, 'programs.unifiedRfpScan')) return null;
  const scout = installedScouts(workspaceId).find(({ playbookIds }) =>
    playbookIds.includes(playbook?.id ?? ''),
  );
  // The installed playbook is matched to the catalog by its name, so one that has been renamed has
  // no trigger here and starts nothing.
  const trigger = getSolutionPack(scout?.packId ?? '')?.playbooks.find(
    ({ name }) => name === playbook?.name,
  )?.trigger;
  if (trigger?.type !== 'schedule') return null;
  const schedule = parseSchedule({ cron, timezone });
  // The time it was due goes into the request key, not the time now. With `0 7 * * 1-5` in
  // Chicago, a firing at 18:30 UTC on a winter Monday goes back to 07:00 there, which is 13:00
  // UTC. A later firing that day gives the same key, and so does not ask for a second scan.
  const due = schedule && prevFireAt(schedule, now.getTime());
  if (!due) return null;
  return startRfpScan(workspaceId, { requestKey: `scheduled-rfp:${timestamp(due)}`, scheduledBy: hookId });
}
