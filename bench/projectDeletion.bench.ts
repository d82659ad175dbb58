/*
 * Measures the deletion of a workspace with 10,000 runs, 50,000 steps and 100,000 model calls, and
 * the longest time the event loop was blocked meanwhile. addRuns lets SQLite generate the rows,
 * then a timer keeps ticking while deleteProject works. Two projects are created, so that one
 * remains when the other goes.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { createProject, deleteProject } from '#main/services/index.ts';
import type { Figure } from './measuring.ts';

const RUNS = 10_000;

/** Each run with five steps and ten model calls. */
function addRuns(workspaceId: string): void {
  // Writes RUNS * each rows, numbered from 0. The integer division i / each gives neighbours the
  // same run: with five to a run, rows 0 to 4 belong to run 0 and row 5 starts run 1. The divisor
  // ending in .0 makes the date a fraction, at 50 runs a day, so 10,000 runs span 200 days.
  const insert = (each: number, statement: string) =>
    getSqlite()
      .prepare(
        `WITH RECURSIVE
           n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${RUNS * each} - 1),
           rows(workspace, run, at) AS (
             SELECT @workspaceId, @workspaceId || (i / ${each}),
               strftime('%Y-%m-%dT%H:%M:%fZ', 2460000 + i / ${each * 50}.0)
             FROM n)
         ${statement} FROM rows`,
      )
      .run({ workspaceId });
  // The runs go in first, because the steps and model calls below refer to their ids. The hex of
  // 1,500 zero bytes is a text of 3,000 characters.
  insert(
    1,
    `INSERT INTO workflow_runs (id, workspace_id, agent_id, status, start_time, playbook_snapshot)
     SELECT run, workspace, 'a', 'completed', at, hex(zeroblob(1500))`,
  );
  insert(
    5,
    `INSERT INTO run_steps (id, run_id, name, type, event_log)
     SELECT hex(randomblob(16)), run, 'Step', 'action', hex(zeroblob(2000))`,
  );
  insert(
    10,
    `INSERT INTO llm_usage (id, workspace_id, model, input_tokens, output_tokens, cost, created_at, run_id)
     SELECT hex(randomblob(16)), workspace, 'm', 1, 1, 0.01, at, run`,
  );
}

/** How long the owner waits for a large workspace to go, and how long everything else stands still for it. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  process.env.TAVRIN_USER_DATA = folder;
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    createProject({ name: 'Stays' });
    const { id } = createProject({ name: 'Goes' });
    addRuns(id);

    let longestPause = 0;
    let lastTurn = performance.now();
    // The timer is due every millisecond but cannot fire while synchronous work holds the loop. A
    // statement that blocks for 80 ms shows up as a gap of about 80 ms between two ticks.
    const turns = setInterval(() => {
      longestPause = Math.max(longestPause, performance.now() - lastTurn);
      lastTurn = performance.now();
    }, 1);
    const start = performance.now();
    await deleteProject(id);
    const took = performance.now() - start;
    clearInterval(turns);
    return [
      { name: 'deletion of a workspace with 10,000 runs', value: took, unit: 'ms', limit: 3000 },
      { name: 'longest pause of the application meanwhile', value: longestPause, unit: 'ms', limit: 250 },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
