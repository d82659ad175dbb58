/*
 * Fills a temporary workspace database with 5,000 knowledge documents in Markdown and times their
 * conversion by `runBlocknoteContentMigration`. The same migration then runs a second time on the
 * converted rows, which gives the cost that each later start would still pay. The two runs depend
 * on this order, and the first must report every document as migrated.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  closeDb,
  getDb,
  getSqlite,
  knowledgeDocs,
  openWorkspaceDatabase,
  timestamp,
} from '#main/db/index.ts';
import { runBlocknoteContentMigration } from '#main/lib/index.ts';
import type { Figure } from './measuring.ts';

const ROWS = 5000;

/**
 * One sample of each common form: heading, bold, link, italics, nested list, table and plain
 * paragraph. The blank lines between the parts make them separate Markdown blocks.
 */
const content = [
  '# Supplier notes',
  'We buy from **two suppliers**: [the mill](https://mill.test) and a *wholesaler*.',
  '- Flour comes on Tuesday\n- Sugar comes on Thursday\n  - not in August',
  '| Item | Price |\n| --- | --- |\n| Flour | 0.80 |\n| Sugar | 1.10 |',
  'Ask for the invoice when the van arrives, and check the weight against it.',
].join('\n\n');

/** How long old texts keep the first start of a new version waiting, and what is left of that later. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const createdAt = timestamp();
    const row = { workspaceId: 'default', title: 'Notes', content, createdAt, updatedAt: createdAt };
    // One transaction for all rows, since a commit for each of 5,000 inserts would make the
    // preparation slow.
    getDb().transaction((db) => {
      for (let i = 0; i < ROWS; i++)
        db.insert(knowledgeDocs)
          .values({ ...row, id: `doc-${i}` })
          .run();
    });
    const measure = () => {
      const start = performance.now();
      const { migrated } = runBlocknoteContentMigration(getSqlite()).knowledgeDocs;
      return { migrated, ms: performance.now() - start };
    };
    const first = measure();
    if (first.migrated !== ROWS) throw new Error(`Only ${first.migrated} documents were converted`);
    // The second `measure()` runs here, after the check on the first, when no document is left to
    // convert.
    return [
      { name: 'content migration: 5,000 documents', value: first.ms, unit: 'ms', limit: 30_000 },
      { name: 'content migration: nothing to convert', value: measure().ms, unit: 'ms', limit: 5 },
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
