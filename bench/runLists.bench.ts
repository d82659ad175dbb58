/*
 * Measures the lists of runs that the window shows, over 50,000 runs spread across 100 days. The
 * runs are written with prepared statements into a throwaway workspace, and the 200 newest carry
 * about 1 MB each. Five reads report the quickest of nine rounds, while the jobs are measured by
 * how long they block.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase, timestamp } from '#main/db/index.ts';
import { countRunsByStatus, listBriefNotifications, listRuns } from '#main/engine/index.ts';
import { runsWithMessages } from '#main/engine/checks/heldMessages.ts';
import { computeJobs } from '#main/home/index.ts';
import { measureBlocks, type Figure } from './measuring.ts';

const RUNS = 50_000;
const RUNS_A_DAY = 500;
const PLAYBOOKS = 20;
const PAGE = 100;
const ROUNDS = 9;

/** The newest runs are large. All of them would fill the disk, and the lists read no others. */
const LARGE_RUNS = 200;

/** How long the window's lists of runs hold the main loop in a workspace with a long history. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    addRuns();
    const workspaceId = 'default';
    const measure = (name: string, limit: number, read: () => unknown[]) => {
      const times = Array.from({ length: ROUNDS }, () => {
        const start = performance.now();
        // An empty result would be quick and prove nothing, so each list must find at least one of
        // the runs that addRuns prepared for it.
        if (read().length === 0) throw new Error(`Nothing was found: ${name}`);
        return performance.now() - start;
      });
      return { name: `50,000 runs: ${name}`, value: Math.min(...times), unit: 'ms', limit };
    };
    return [
      measure('a page of 100, of 1 MB each', 50, () => listRuns({ workspaceId, limit: PAGE })),
      measure('a page of failed ones', 50, () => listRuns({ workspaceId, limit: PAGE, status: 'failed' })),
      measure('the notifications of the brief', 10, () => listBriefNotifications(workspaceId)),
      measure('those that wait for a yes', 10, () => runsWithMessages(workspaceId)),
      measure('the counts by status', 10, () => countRunsByStatus(workspaceId)),
      ...(await measureBlocks('50,000 runs: the jobs with their trust', () => computeJobs(workspaceId), 50)),
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

function addRuns(): void {
  const insert = getSqlite().prepare(
    `INSERT INTO workflow_runs
       (id, playbook_id, workspace_id, agent_id, status, start_time, end_time, playbook_snapshot, inputs, outputs, run_summary)
     VALUES (?, ?, 'default', 'agent', ?, ?, ?, ?, ?, ?, '{"headline":"Done","teaser":"All is in order."}')`,
  );
  const addPlaybook = getSqlite().prepare(
    `INSERT INTO playbooks (id, workspace_id, name, created_at, last_modified) VALUES (?, 'default', 'Job', '', '')`,
  );
  // Snapshot and outputs each take about half of the size: 1,000 means 1,000 steps of 500
  // characters and one output of 500,000. Both sizes are built once and reused for all rows.
  const jsonOf = (kilobytes: number) => ({
    snapshot: JSON.stringify({ steps: Array.from({ length: kilobytes }, () => ({ goal: 'g'.repeat(500) })) }),
    outputs: JSON.stringify({ _quality: 1, items: ['o'.repeat(500 * kilobytes)] }),
  });
  const [small, large] = [jsonOf(1), jsonOf(1000)];
  // The transaction is returned as a function, and nothing is written until the call at its end.
  // One commit then covers all rows.
  getSqlite().transaction(() => {
    for (let index = 0; index < PLAYBOOKS; index++) addPlaybook.run(`playbook-${index}`);
    // Counts down, so the oldest run is inserted first and 'run-1' is the newest. With 500 runs a
    // day, 'run-500' lies one day back.
    for (let age = RUNS; age > 0; age--) {
      const at = timestamp(Date.now() - (age * 86_400_000) / RUNS_A_DAY);
      const { snapshot, outputs } = age <= LARGE_RUNS ? large : small;
      // Ages 1, 101, 201 and so on ask for a notification. Ages 502, 1502 and so on are held back,
      // and for the others the undefined value is left out of the JSON altogether.
      const inputs = JSON.stringify({
        notifyOnBrief: age % 100 === 1,
        _heldBack: age % 1000 === 502 || undefined,
      });
      // Ages 2, 22, 42 and so on end with errors, which includes all that are held back, such as
      // 502. Multiples of 50 become 'failed' below and never overlap with these. That leaves 1,000
      // failed, 2,500 with errors and 46,500 completed.
      const ended = age % 20 === 2 ? 'completed_with_errors' : 'completed';
      insert.run(
        `run-${age}`,
        `playbook-${age % PLAYBOOKS}`,
        age % 50 ? ended : 'failed',
        at,
        at,
        snapshot,
        inputs,
        outputs,
      );
    }
  })();
}
