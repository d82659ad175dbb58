import { and, desc, eq, gte, inArray, sql } from 'drizzle-orm';
import { getDb, rfpScans, workflowRuns as runs, timestamp } from '#main/db/index.ts';
import { RfpScanReportSchema, type RfpScanReport } from '#shared/rfp/index.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { installedScouts } from '../scouts.ts';

/** Runs of the scouts that start so close together are one search. */
const SCAN_CYCLE_GAP_MS = 2 * 60_000;

const scoutPlaybookIds = (workspaceId: string) =>
  installedScouts(workspaceId).flatMap(({ playbookIds }) => playbookIds);

/** Playbook by playbook: each is then one step in an index, however many runs there are. */
const newestRunOf = (playbookIds: readonly string[]) =>
  playbookIds
    .flatMap((playbookId) =>
      getDb()
        .select({ startTime: runs.startTime, scanId: sql<string | null>`${runs.inputs} ->> '$.rfpScanId'` })
        .from(runs)
        .where(eq(runs.playbookId, playbookId))
        .orderBy(desc(runs.startTime))
        .limit(1)
        .all(),
    )
    .toSorted((a, b) => Date.parse(b.startTime) - Date.parse(a.startTime))[0];

export function lastRfpScan(workspaceId: string): { runIds: string[]; finished: boolean } | null {
  const playbookIds = scoutPlaybookIds(workspaceId);
  const newest = newestRunOf(playbookIds);
  if (!newest) return null;
  const since = timestamp(Date.parse(newest.startTime) - SCAN_CYCLE_GAP_MS);
  const cycle = getDb()
    .select({ id: runs.id, status: runs.status })
    .from(runs)
    .where(and(inArray(runs.playbookId, playbookIds), gte(runs.startTime, since)))
    .all();
  return {
    runIds: cycle.map(({ id }) => id),
    finished: !cycle.some(({ status }) => ACTIVE_RUN_STATUSES.has(status)),
  };
}

/** Null as well once a scout has run on its own since the scan, unless that is still under way. */
export function latestRfpScanReport(workspaceId: string): RfpScanReport | null {
  const scan = getDb()
    .select({ report: rfpScans.report })
    .from(rfpScans)
    .where(eq(rfpScans.workspaceId, workspaceId))
    .orderBy(desc(rfpScans.createdAt), desc(rfpScans.id))
    .limit(1)
    .get();
  if (!scan?.report) return null;
  const report = RfpScanReportSchema.parse(scan.report);
  if (!report.finishedAt) return report;
  const newest = newestRunOf(scoutPlaybookIds(workspaceId));
  return newest && newest.startTime > report.createdAt && newest.scanId !== report.scanId ? null : report;
}
