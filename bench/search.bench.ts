import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { globalSearch } from '#main/services/index.ts';
import type { Figure } from './measuring.ts';

const DOCUMENTS = 100_000;
const VOCABULARY = 8000;
const SYLLABLES = 'ba re mi to ku la fe no si da ru pe vo ha ci zu'.split(' ');

/** From the most frequent to the rarest. */
const words = Array.from({ length: VOCABULARY }, (_, i) =>
  [i, i >> 4, i >> 8, i >> 12].map((part) => SYLLABLES[part % SYLLABLES.length]).join(''),
);

/** The same texts every time, in which some words are frequent and most are rare, as in any language. */
function* randomWords(): Generator<string, never> {
  let state = 1;
  for (;;) {
    state = (state * 48_271) % 2_147_483_647;
    yield words[Math.floor(VOCABULARY ** (state / 2_147_483_647))] ?? '';
  }
}

/** In two workspaces, which share the index. */
function fill(): void {
  const insert = getSqlite().prepare(
    `INSERT INTO artifacts (id, workspace_id, name, type, content, content_format, created_at, last_modified)
     VALUES (?, ?, ?, 'document', ?, 'markdown', '2026-01-01', '2026-01-01')`,
  );
  const source = randomWords();
  const text = (length: number) => Array.from({ length }, () => source.next().value).join(' ');
  getSqlite().transaction(() => {
    for (let i = 0; i < DOCUMENTS; i++) insert.run(`d${i}`, i % 2 ? 'default' : 'other', text(3), text(60));
  })();
}

/** What the owner waits for after each key in the command palette. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    fill();
    const queries = ['r', 're', 'rem', words[40], words[2000], `${words[40]} ${words[90]?.slice(0, 3)}`];
    return queries.map((query = '') => {
      const times = Array.from({ length: 7 }, () => {
        const start = performance.now();
        globalSearch({ query, workspaceId: 'default', limitPerType: 5 });
        return performance.now() - start;
      }).toSorted((a, b) => a - b);
      return { name: `palette search for "${query}"`, value: times[3] ?? 0, unit: 'ms', limit: 50 };
    });
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
