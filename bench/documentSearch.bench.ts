/*
 * Times the text search that agents use over 2,000 block documents in a temporary workspace. All
 * documents share one content, except that the oldest has a word found nowhere else. One query
 * looks for a word that each document contains, the other for the unique one, and both check the
 * number of matches so that a search that finds the wrong thing gives no figure.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { closeDb, getSqlite, openWorkspaceDatabase } from '#main/db/index.ts';
import { searchArtifactContent } from '#main/tools/search/searchArtifactContent.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import type { Figure } from './measuring.ts';

const DOCUMENTS = 2000;
const WORDS =
  'the owner of a small business writes letters about invoices and rooms while customers wait'.split(' ');

/** Block documents of 50 KB each, of which one says something that no other does. */
function addDocuments(): void {
  // There are 15 words and the step is 3, so a paragraph repeats five of them twelve times.
  // Paragraph 0 has `the`, `a`, `writes`, `invoices` and `while`; `customers` first appears in
  // paragraph 1.
  const paragraph = (index: number) => ({
    id: `${index}`,
    type: 'paragraph',
    props: {},
    content: [
      {
        type: 'text',
        text: Array.from({ length: 60 }, (_, word) => WORDS[(index * 7 + word * 3) % WORDS.length]).join(' '),
        styles: {},
      },
    ],
    children: [],
  });
  const blocks = Array.from({ length: 105 }, (_, index) => paragraph(index));
  const content = JSON.stringify({ schemaVersion: 1, blocks });
  const sqlite = getSqlite();
  const insert = sqlite.prepare(
    `INSERT INTO artifacts (id, workspace_id, name, type, content, content_format, created_at, last_modified)
     VALUES (?, 'w', 'Letter', 'document', ?, 'blocknote', ?, ?)`,
  );
  // The transaction is a function that `better-sqlite3` returns, hence the call at the end. One
  // commit covers all inserts.
  sqlite.transaction(() => {
    for (let index = 0; index < DOCUMENTS; index++) {
      // `replace` with a string changes just the first occurrence, so `pelicans` stands once in
      // `d0` and the rest of its text is like the others.
      const text = index === 0 ? content.replace('customers', 'pelicans') : content;
      // One second apart, with `d0` at the very start: a search that goes from new to old reaches
      // it last.
      const time = new Date(index * 1000).toISOString();
      insert.run(`d${index}`, text, time, time);
    }
  })();
}

async function timeOf(query: string, expected: number): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 7; round++) {
    const start = performance.now();
    const found = (await searchArtifactContent.execute({ query }, toolContext())) as { totalMatches: number };
    times.push(performance.now() - start);
    if (found.totalMatches !== expected) throw new Error(`"${query}" was found ${found.totalMatches} times`);
  }
  // The fourth of seven sorted times is the middle one, so a slow first round does not decide the
  // figure.
  return times.toSorted((a, b) => a - b)[3] ?? 0;
}

/** How long an agent waits for a text in the documents of its workspace. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    addDocuments();
    const size = '2,000 documents of 50 KB';
    // `invoices` is in all 2,000 documents, yet the search is expected to report 5 matches when
    // the query sets no limit. `pelicans` must give exactly 1.
    return [
      { name: `a word in many of ${size}`, value: await timeOf('invoices', 5), unit: 'ms', limit: 300 },
      { name: `a word in the oldest of ${size}`, value: await timeOf('pelicans', 1), unit: 'ms', limit: 300 },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
