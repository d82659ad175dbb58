/*
 * Measures two lists of jobs that are read for 30 rooms in a row. Each room is added with a plan
 * of ten jobs, given a setup and then activated, after which one query gives each job 200
 * completed runs. The hooks are started before the rooms are activated and stopped before the
 * database closes.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { startHooks } from '#main/engine/index.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { activateProgramRoomResponsibilities } from '#main/rooms/jobs/activateJobs.ts';
import { listProgramRoomResponsibilities } from '#main/rooms/jobs/jobStatus.ts';
import { listRoomWorkflows } from '#main/rooms/jobs/webAccessProposals.ts';
import { addSetup, planOf } from '#main/rooms/setup/setup.fixture.ts';
import { timed, type Figure } from './measuring.ts';

const CLAIMS_PER_JOB = 200;

/** What the index of rooms reads again and again. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
  const stopHooks = startHooks();
  try {
    const cadence = { mode: 'interval', description: 'Every weekday' } as const;
    // The same plan goes into the room's definition and into its setup, so the two agree when the
    // room is activated.
    const operationalPlan = planOf(...Array.from({ length: 10 }, () => ({ cadence })));
    const programIds = Array.from({ length: 30 }, (_, place) => `room-${place}`);
    for (const programId of programIds) {
      addRoom({ programId, definition: { operationalPlan } });
      addSetup(operationalPlan, programId);
      activateProgramRoomResponsibilities('default', programId);
    }
    // Joins the numbers 1 to 200 with each stored job: 300 jobs make 60,000 runs. The rooms must
    // be activated first, because an empty table of jobs would yield no rows. The number also
    // serves as trigger key, so no two runs of a job share one.
    getSqlite().exec(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${CLAIMS_PER_JOB})
       INSERT INTO program_room_responsibility_runs
         (id, workspace_id, responsibility_id, trigger_key, trigger_kind, plan_revision, run_id, status, claimed_at)
       SELECT id || i, 'default', id, i, 'schedule', 1, id || i, 'completed', i FROM n, program_room_responsibilities`,
    );
    // Turns a list for one room into work over all 30, so a figure is the cost of all rooms
    // together.
    const read = (list: (workspaceId: string, programId: string) => unknown) => () =>
      programIds.map((programId) => list('default', programId));
    return [
      await timed('jobs of 30 rooms with 10 jobs each', 30, read(listProgramRoomResponsibilities), 21),
      await timed('plans of 30 rooms with 10 jobs each', 30, read(listRoomWorkflows), 21),
    ];
  } finally {
    stopHooks();
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
