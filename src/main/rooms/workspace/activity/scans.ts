/** A scan is the runs of a program's workflows that started close together. */
import { and, desc, eq, gte, isNull, ne, or, sql, type SQL } from 'drizzle-orm';
import { getDb, workflowRuns as runs } from '#main/db/index.ts';
import type { HubStatus, ProgramDefinition, RecentScan } from '#shared/rooms/index.ts';
import { ACTIVE_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import { registeredProgramModule } from '../../definitions/programModules.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { coarseRunPhase, runInput } from '../../requests/requestRows.ts';
import { programPlaybooks, scheduleOf } from '../crew/machinery.ts';

/**
 * Both the grouping and the look-back in `lastScanOf` use this span, so they agree on which runs
 * belong together.
 */
export const SCAN_CYCLE_GAP_MS = 2 * 60_000;
/**
 * How many runs to read for each scan asked for: five scans read up to 30 runs. Larger scans use
 * that up sooner, and fewer scans may come back.
 */
const RUNS_PER_SCAN = 6;

export type ScanRun = ReturnType<typeof newestRuns>[number];

/** Newest first. Asked for each playbook by itself, so that its index gives the order and no other run is read. */
export function newestRuns(
  workspaceId: string,
  playbookIds: readonly string[],
  limit: number,
  condition?: SQL,
) {
  // The null test on the mode is needed because in SQL a comparison with null is never true: `ne`
  // alone would drop the runs that have no mode.
  const { id, playbookName, status, triggerKind, triggeredBy, startTime, endTime, cost, error, mode } = runs;
  // Drafting a proposal and answering a mail are among the program's workflows, but they look for nothing.
  const isReal = and(
    or(isNull(mode), ne(mode, 'rehearsal')),
    isNull(runInput('proposalRequestHash')),
    isNull(runInput('rfpConversationTurn')),
  );
  // Any run among the newest `limit` overall is also among the newest `limit` of its own playbook,
  // so cutting each list first loses nothing. With a limit of 1 and three playbooks, at most three
  // rows are read and the newest is kept. No playbooks means no query and an empty list.
  return playbookIds
    .flatMap((playbookId) =>
      getDb()
        .select({ id, playbookName, status, triggerKind, triggeredBy, startTime, endTime, cost, error })
        .from(runs)
        .where(
          and(eq(runs.playbookId, playbookId), sql`+${runs.workspaceId} = ${workspaceId}`, isReal, condition),
        )
        .orderBy(desc(startTime))
        .limit(limit)
        .all(),
    )
    .toSorted((one, other) => other.startTime.localeCompare(one.startTime) || other.id.localeCompare(one.id))
    .slice(0, limit);
}

export interface Scan {
  /** The newest comes first. */
  runs: ScanRun[];
  /**
   * Set when the scan is opened and fixed from then on, while `earliest` moves with each run that
   * joins.
   */
  newest: ScanRun;
  earliest: ScanRun;
}

/** Takes runs and gives scans, both newest first. */
export function groupIntoScans(newestFirst: readonly ScanRun[]): Scan[] {
  const scans: Scan[] = [];
  for (const run of newestFirst) {
    const open = scans.at(-1);
    // The distance is taken from the scan's newest run, not from its neighbour, so a scan never
    // spans more than two minutes. Runs at 10:05:00, 10:03:30 and 10:02:30 give two scans: the
    // second is 90 seconds from the first and joins, the third is 150 seconds away and opens its
    // own. The input must be newest first, or the difference turns negative and a run joins
    // whatever its distance.
    if (open && Date.parse(open.newest.startTime) - Date.parse(run.startTime) <= SCAN_CYCLE_GAP_MS) {
      open.runs.push(run);
      open.earliest = run;
    } else scans.push({ runs: [run], newest: run, earliest: run });
  }
  return scans;
}

export const isActiveRun = ({ status }: { status: RunStatus }): boolean => ACTIVE_RUN_STATUSES.has(status);

/**
 * One status for several runs: an active run decides first, then failure of all, then any error.
 * The fallback serves when none of these applies.
 */
export function scanStatusOf(scan: readonly { status: RunStatus }[], fallback: RunStatus): RunStatus {
  const active = scan.find(isActiveRun);
  if (active) return active.status;
  // `every` is true for an empty list, so without the length check no runs at all would read as
  // failed.
  if (scan.length > 0 && scan.every(({ status }) => status === 'failed')) return 'failed';
  const hasErrors = scan.some(({ status }) => status === 'failed' || status === 'completed_with_errors');
  // One failed run beside one completed run gives `completed_with_errors`.
  return hasErrors ? 'completed_with_errors' : fallback;
}

function describeScan(scan: Scan) {
  const running = scan.runs.some(isActiveRun);
  // A scan has no end while any of its runs is active, even if others have finished. After that
  // the latest recorded end counts, and runs without one are passed over.
  const ends = running ? [] : scan.runs.flatMap(({ endTime }) => endTime ?? []);
  return {
    status: scanStatusOf(scan.runs, scan.newest.status),
    startTime: scan.earliest.startTime,
    endTime: ends.toSorted().at(-1) ?? null,
    running,
  };
}

/**
 * A program with no registered module, or whose module counts nothing, gives 0. Without `before`
 * the count has no upper bound.
 */
const countNew = (workspaceId: string, programId: string, from: string, before?: string) =>
  registeredProgramModule(programId)?.countNew?.(workspaceId, from, before) ?? 0;

function lastScanOf(workspaceId: string, programId: string, playbookIds: string[]): HubStatus['lastRun'] {
  const [last] = newestRuns(workspaceId, playbookIds, 1);
  if (!last) return null;
  // A newest run at 12:10:00 gives 12:08:00 as the bound. The second read then covers the full
  // span that the grouping accepts, up to 100 runs, so its first group is the last scan.
  const since = new Date(Date.parse(last.startTime) - SCAN_CYCLE_GAP_MS).toISOString();
  const [scan] = groupIntoScans(newestRuns(workspaceId, playbookIds, 100, gte(runs.startTime, since)));
  if (!scan) return null;
  const active = scan.runs.find(isActiveRun);
  return {
    id: last.id,
    ...describeScan(scan),
    newCount: countNew(workspaceId, programId, scan.earliest.startTime),
    phase: active ? coarseRunPhase(active.id) : null,
  };
}

export function hubStatusOf(workspaceId: string, program: ProgramDefinition): HubStatus {
  const workflows = programPlaybooks(workspaceId, program);
  const scheduled = workflows.filter(({ trigger }) => trigger?.type === 'schedule');
  // An enabled schedule is preferred. If all are switched off, the first is still shown, with
  // `enabled` telling its state.
  const next = scheduled.find(({ trigger }) => trigger?.enabled) ?? scheduled[0];
  const schedule = next && scheduleOf(next);
  return {
    lastRun: lastScanOf(
      workspaceId,
      program.id,
      workflows.map(({ id }) => id),
    ),
    nextSchedule: schedule
      ? {
          enabled: schedule.scheduleEnabled,
          nextRunEstimate: schedule.nextRunEstimate,
          schedule: schedule.trigger?.schedule ?? null,
          playbookName: next.name,
        }
      : null,
  };
}

export function computeHubStatus(workspaceId: string, programId: string): HubStatus | null {
  const program = localProgramDefinition(workspaceId, programId);
  return program ? hubStatusOf(workspaceId, program) : null;
}

/** The newest comes first. */
export function computeRecentScans(workspaceId: string, programId: string, limit = 5): RecentScan[] {
  const program = localProgramDefinition(workspaceId, programId);
  const playbookIds = program ? programPlaybooks(workspaceId, program).map(({ id }) => id) : [];
  // The extra runs are grouped first and the scans are cut afterwards; cutting the runs to `limit`
  // would count runs instead of scans.
  const scans = groupIntoScans(newestRuns(workspaceId, playbookIds, limit * RUNS_PER_SCAN)).slice(0, limit);
  // The list is newest first, so the scan at `place - 1` is the next one in time, and its start
  // closes this scan's count. The newest scan has no such neighbour and counts up to now. `runId`
  // is the earliest run, whereas the hub status gives the id of the newest.
  return scans.map((scan, place) => ({
    runId: scan.earliest.id,
    ...describeScan(scan),
    newCount: countNew(workspaceId, programId, scan.earliest.startTime, scans[place - 1]?.earliest.startTime),
  }));
}
