/*
 * Measures knowledge documents at scale: syncing a folder of 5,000 notes twice, then coverage,
 * search and reading over a library of large documents. Everything lives in a temporary folder,
 * with the database beside the notes, and is removed at the end. `syncNotes` runs first, and the
 * library is only filled after it, so the folder figures are taken without those documents.
 * Repeated calls show what a first call costs compared with the next.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { closeDb, getDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { insertDocRow } from '#main/knowledge/docs/docStore.ts';
import { connectVault } from '#main/knowledge/folders/vaults.ts';
import {
  domainCoverage,
  listKnowledgeDocs,
  readKnowledgeDoc,
  syncVault,
  vaultInsights,
} from '#main/knowledge/index.ts';

type Figure = { name: string; value: number; unit: string; limit?: number };

const SENTENCE = 'Ask for the invoice when the van arrives, and check the weight against it. ';

/**
 * For synchronous work only: a promise returned by `work` would not be awaited, and just its start
 * would be timed.
 */
function timed(name: string, work: () => unknown, limit?: number): Figure {
  const start = performance.now();
  work();
  // Without a limit the key is left out altogether.
  return { name, value: performance.now() - start, unit: 'ms', ...(limit && { limit }) };
}

/** A stored document with about this much text, in paragraphs of 500 characters under headings. */
function storedDocument(chars: number) {
  // For 50,000 characters this gives 100 blocks: 13 short headings (0, 8, up to 96) and 87
  // paragraphs of 8 × 75 = 600 characters, 52,200 in all.
  const blocks = Array.from({ length: chars / 500 }, (_, i) => ({
    id: `b${i}`,
    type: i % 8 === 0 ? 'heading' : 'paragraph',
    props: {},
    content: [{ type: 'text', text: i % 8 === 0 ? `Chapter ${i}` : SENTENCE.repeat(8), styles: {} }],
    children: [],
  }));
  return { content: JSON.stringify({ schemaVersion: 1, warnings: [], blocks }), contentFormat: 'blocknote' };
}

async function syncNotes(root: string): Promise<Figure[]> {
  for (let i = 0; i < 5000; i++) {
    // `recursive` also creates the root and accepts a folder that already exists, which is the
    // case from note 50 on.
    mkdirSync(join(root, `${i % 50}`), { recursive: true });
    // Each note links to the next, which lies in another folder. Note 4999 points to a note that
    // does not exist.
    const note = `# Note ${i}\n\n${SENTENCE.repeat(12)}\n\n- See [[note ${i + 1}]]\n- **Flour** on Tuesday\n\n${SENTENCE.repeat(12)}`;
    writeFileSync(join(root, `${i % 50}`, `note ${i}.md`), note);
  }
  const { vaultId } = connectVault('notes', root);
  const figures: Figure[] = [];
  // Both rounds run the same code; the second finds every file as the first left it.
  for (const name of ['5,000 new notes', '5,000 unchanged notes']) {
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const start = performance.now();
    const { docIds } = await syncVault(vaultId);
    delay.disable();
    // Unchanged notes must be reported as well, so 5,000 ids are expected in both rounds.
    if (docIds.length !== 5000) throw new Error(`Only ${docIds.length} notes were read`);
    figures.push(
      { name: `folder sync: ${name}`, value: performance.now() - start, unit: 'ms', limit: 60_000 },
      { name: `folder sync: ${name}, longest stall`, value: delay.max / 1e6, unit: 'ms', limit: 50 },
    );
  }
  return [...figures, timed('folder insights: 5,000 notes', () => vaultInsights('notes', vaultId))];
}

/** A large folder of notes, a large library and one long document. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const synced = await syncNotes(join(folder, 'notes'));
    // All 2,000 library documents share this content, over 100 MB in total.
    const row = { workspaceId: 'library', title: 'Notes', ...storedDocument(50_000) };
    getDb().transaction(() => Array.from({ length: 2000 }, () => insertDocRow(row).id));
    const long = { id: 'long', title: 'Handbook', ...storedDocument(1_000_000) };
    // As from the database: equal, but not the same string.
    const again = structuredClone(long);
    const query = { entityType: 'context_file', query: 'weight of the invoices' } as const;
    // The entries are evaluated from top to bottom, so each first call comes before its
    // repetition. The word "heron" appears in none of the documents written here.
    return [
      ...synced,
      timed('coverage: 2,000 documents of 50 KB, first time', () => domainCoverage('library')),
      timed('coverage: 2,000 documents of 50 KB', () => domainCoverage('library'), 300),
      timed('search: 2,000 documents of 50 KB', () =>
        listKnowledgeDocs({ workspaceId: 'library', query: 'heron' }),
      ),
      timed('reading 1 MB: first query', () => readKnowledgeDoc(long, query)),
      timed('reading 1 MB: next query', () => readKnowledgeDoc(again, query), 20),
    ];
  } finally {
    // The database must be closed first, as Windows does not delete files that are open.
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
