import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { provide } from '#main/contracts/service.ts';
import { roomUsageSource } from '#main/contracts/usageSources.ts';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { buildArmReport, buildRoomSummaryLine } from '#main/models/index.ts';
import type { Figure } from './measuring.ts';

const CARDS = 10_000;
const CALLS = 100_000;
const PROGRAMS = 5;

/** A year of cards with whole drafts, opportunities, runs and model calls in a workspace with some rooms. */
function fill(): void {
  const year = (count: number) =>
    `strftime('%Y-%m-%dT%H:%M:%fZ', julianday('now') - 365.0 * (${count} - i) / ${count})`;
  const numbers = (count: number) =>
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})`;
  getSqlite().exec(`
    ${numbers(CARDS)}
    INSERT INTO feed_items (id, workspace_id, item_key, topic, headline, teaser, record_type, dedup_key, payload, created_at)
    SELECT 'card' || i, 'default', 'card' || i, 't', 'h', '', 'room_result', 'card' || i,
      json_object('programId', 'p' || (i % ${PROGRAMS}), 'draft', hex(randomblob(1500)), 'status', 'ready',
        'actionReceipts', json_array(json_object('action', 'send_source_reply', 'status', 'completed', 'at', ${year(CARDS)}))),
      ${year(CARDS)} FROM n;
    ${numbers(CARDS)}
    INSERT INTO rfp_opportunities (id, workspace_id, dedup_key, title, stage_history, payload, created_at, updated_at)
    SELECT 'rfp' || i, 'default', 'rfp' || i, 't',
      json_array(json_object('from', 'discovered', 'to', 'qualified', 'at', ${year(CARDS)})),
      json_object('text', hex(randomblob(1500))), ${year(CARDS)}, ${year(CARDS)} FROM n;
    ${numbers(CARDS)}
    INSERT INTO workflow_runs (id, workspace_id, agent_id, status, room_id, start_time)
    SELECT 'run' || i, 'default', 'agent' || (i % 10), 'completed', 'r' || (i % ${PROGRAMS}), ${year(CARDS)} FROM n;
    ${numbers(CALLS)}
    INSERT INTO llm_usage (id, workspace_id, model, input_tokens, output_tokens, cost, created_at, run_id, agent_id, room_id)
    SELECT 'call' || i, 'default', 'm', 1, 1, 0.01, ${year(CALLS)}, 'run' || (i / 10), 'agent' || (i % 10),
      'r' || (i % ${PROGRAMS}) FROM n`);
}

/** How long the window waits for what its rooms cost and got done. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const rooms = Array.from({ length: PROGRAMS }, (_, index) => ({
    id: `r${index}`,
    programId: `p${index}`,
    executorAgentId: `agent${index}`,
    name: `Room ${index}`,
    limitCredits: 100,
    outcomeSources: ['rfp_pipeline'],
  }));
  provide(roomUsageSource, { listRooms: () => rooms });
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    fill();
    const questions: [name: string, ask: () => unknown][] = [
      ['usage report of 90 days', () => buildArmReport('default', '90d')],
      ['usage line of a room', () => buildRoomSummaryLine('default', 'p1')],
    ];
    const figures = [];
    for (const [name, ask] of questions) {
      const times = [];
      for (let round = 0; round < 3; round++) {
        const start = performance.now();
        await ask();
        times.push(performance.now() - start);
      }
      figures.push({ name: `${name}, 10,000 cards`, value: Math.min(...times), unit: 'ms', limit: 300 });
    }
    return figures;
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
