import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { costByRun, costBySession, costByTaskKind, spendByDay, spendSummary } from '#main/models/index.ts';
import { groupByDate, truncate2 } from '#renderer/settings/memory/memoryTexts.ts';
import { fill } from './usage.bench.ts';
import type { Figure } from './measuring.ts';

const ROUNDS = 8;
const ROWS_IN_VIEW = 30;

const paragraph = { type: 'paragraph', content: [{ type: 'text', text: 'Invoices are due in 30 days.' }] };

/** The list groups all memories, and reads a preview only for the rows that it draws. Without the drawing. */
function prepareMemoryList(): () => unknown {
  const content = JSON.stringify({ blocks: Array.from({ length: 20 }, () => paragraph) });
  const memories = Array.from({ length: 5000 }, (_, index) => ({
    content,
    createdAt: new Date(Date.now() - index * 2 * 3_600_000).toISOString(),
  }));
  return () =>
    groupByDate(memories)
      .flatMap(({ items }) => items)
      .slice(0, ROWS_IN_VIEW)
      .map((memory) => truncate2(memory.content, 80));
}

/** What the cost page and the memory page wait for. */
export function run(): Figure[] {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    fill(500_000);
    return Object.entries({
      'cost summary, 500,000 calls': () => spendSummary('default'),
      'cost of 30 days': () => spendByDay('default', 30),
      'cost of runs': () => costByRun('default', 20),
      'cost of chats': () => costBySession('default', 20),
      'cost of task kinds': () => costByTaskKind('default', 30),
      'list of 5,000 memories': prepareMemoryList(),
    }).map(([name, work]) => {
      const times = Array.from({ length: ROUNDS }, () => {
        const start = performance.now();
        work();
        return performance.now() - start;
      });
      return { name, value: Math.min(...times), unit: 'ms', limit: 50 };
    });
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
