import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase, upsertSetting } from '#main/db/index.ts';
import {
  costByRun,
  costBySession,
  costByTaskKind,
  lastTurnCost,
  spendByDay,
  spendSummary,
  withinBudget,
} from '#main/models/index.ts';
import type { Figure } from './measuring.ts';

const MESSAGES = 50_000;

/** A year of model calls and chats in one workspace, up to now. */
export function fill(calls: number): void {
  const year = (count: number) =>
    `strftime('%Y-%m-%dT%H:%M:%fZ', julianday('now') - 365.0 * (${count} - i) / ${count})`;
  getSqlite().exec(`
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${calls})
    INSERT INTO llm_usage (id, workspace_id, model, input_tokens, output_tokens, cost, created_at,
      run_id, session_id, usage_type, agent_id)
    SELECT lower(hex(randomblob(16))), 'default', 'claude-sonnet-5', 1000 + i % 977, 500, 0.01, ${year(calls)},
      iif(i % 3, 'run-' || (i / 40), NULL), iif(i % 3, NULL, 'chat-' || (i / 100)), 'type-' || (i % 20),
      'agent-' || (i % 10)
    FROM n;
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${MESSAGES / 50} - 1)
    INSERT INTO chat_sessions (id, workspace_id, created_at, updated_at)
    SELECT 'chat-' || i, 'default', '2026-01-01', '2026-01-01' FROM n;
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${MESSAGES})
    INSERT INTO chat_messages (id, session_id, role, content, execution_trace, created_at)
    SELECT 'm' || i, 'chat-' || (i / 50 % ${MESSAGES / 50}), 'assistant', hex(randomblob(500)),
      '[{"type":"cost_update","costUsd":0.02}]', ${year(MESSAGES)} FROM n`);
}

/** What the cost page and every auxiliary model call wait for. */
export function run(): Figure[] {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    fill(1_000_000);
    upsertSetting('default', 'monthly_budget_usd', '100');

    const questions: [name: string, limit: number, ask: () => unknown][] = [
      ['budget check', 10, () => withinBudget('default')],
      ['cost summary', 100, () => spendSummary('default')],
      ['cost of 30 days', 100, () => spendByDay('default', 30)],
      ['cost of runs', 100, () => costByRun('default', 20)],
      ['cost of chats', 100, () => costBySession('default', 20)],
      ['cost of task kinds', 100, () => costByTaskKind('default', 30)],
      ['cost of the last turn', 100, () => lastTurnCost('default')],
    ];
    return questions.map(([name, limit, ask]) => {
      const times = [1, 2, 3, 4].map(() => {
        const start = performance.now();
        ask();
        return performance.now() - start;
      });
      return { name: `${name}, a million calls`, value: Math.min(...times), unit: 'ms', limit };
    });
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
