/*
 * Measures three reads around scans in a test database with 50,000 runs and 1,000 scans. The
 * filling makes one workflow, records it as the installed scout, and then adds the runs and the
 * scans that refer to it or its workspace. It all happens in one transaction before the first
 * figure is taken. Each figure is the mean of 20 calls after one call that is not counted.
 */
import { sql } from 'drizzle-orm';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, INSTALLED_PACKS_KEY, rfpScans, timestamp, upsertSetting } from '#main/db/index.ts';
import { latestRfpScanReport, rfpScanGroup } from '#main/programs/rfp/index.ts';
import { reconcileRfpScanForRun } from '#main/programs/rfp/scans/dispatch.ts';
import { reconcileRfpScan } from '#main/programs/rfp/scans/reconcile.ts';
import { installedScouts } from '#main/programs/rfp/scans/scouts.ts';
import { WORKSPACE as workspaceId } from '#main/rooms/definitions/room.fixture.ts';
import { addRun, addWorkflow } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const RUNS = 50_000;
const SCANS = 1000;
const TIMES = 20;

function fill(): void {
  const playbookId = addWorkflow('scout', 'rfp');
  const record = {
    packId: 'federal-rfp',
    installedAt: timestamp(),
    landingPlaybookId: playbookId,
    createdEntityIds: {
      agentIds: [],
      playbookIds: [playbookId],
      guidelineIds: [],
      connectionIds: [],
      sourceIds: [],
    },
  };
  // The record names the workflow just made both as landing playbook and among the created
  // playbooks. Without a record that installedScouts accepts, the figures would describe a
  // workspace with no scout, so the next line stops the filling.
  upsertSetting(workspaceId, INSTALLED_PACKS_KEY, JSON.stringify({ 'federal-rfp': record }));
  if (installedScouts(workspaceId).length === 0) throw new Error('The scout is not installed');
  for (let age = 0; age < RUNS; age++) addRun(`run-${age}`, playbookId, -age - 1);
  // Replaces the inputs of all runs at once. The division is between integers and drops the
  // remainder, so rowids 14 and 15 both land in 'group-7', the group that is looked up later.
  getDb().run(sql`UPDATE workflow_runs SET inputs = json_object('rfpScanGroupId', 'group-' || (rowid / 2))`);
  for (let age = 0; age < SCANS; age++) {
    const id = `scan-${age}`;
    getDb()
      .insert(rfpScans)
      .values({ id, workspaceId, requestKey: id, profile: {}, lifecycle: 'queued', createdAt: timestamp() })
      .run();
    // Reconciled while still inside the filling's transaction, so this work is not part of a
    // figure.
    reconcileRfpScan(workspaceId, id);
  }
}

/** What the window polls, and what every change of a run's status costs. */
export async function run(): Promise<Figure[]> {
  setConnection(createTestDatabase(), true);
  getDb().transaction(fill);
  const measure = (name: string, limit: number, work: () => unknown): Figure => {
    // The first call pays for whatever is prepared once, and stays outside the clock.
    work();
    const start = computed();
    for (let left = TIMES; left > 0; left--) work();
    return { name, value: (computed() - start) / TIMES, unit: 'ms', limit };
  };
  return [
    measure(`a group of scouts among ${RUNS} runs`, 5, () => rfpScanGroup(workspaceId, 'group-7')),
    measure(`the latest of ${SCANS} scans, among ${RUNS} runs`, 10, () => latestRfpScanReport(workspaceId)),
    measure('finding that a run belongs to no scan', 1, () => reconcileRfpScanForRun(workspaceId, 'run-7')),
  ];
}
