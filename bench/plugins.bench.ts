/*
 * Measures two jobs on a workspace of 5,000 documents: previewing one agent and exporting
 * everything. The run function builds a database in a temporary folder, fillWorkspace writes the
 * rows straight into its tables, and the figures come back as one list, the preview first. The
 * database must be open before it is filled, and the dialog must be provided before the export.
 * The finally block takes the setup down again, also when a step throws.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { agents, closeDb, getDb, knowledgeDocs, openWorkspaceDatabase, timestamp } from '#main/db/index.ts';
import { exportWorkspace, previewEntity } from '#main/sharing/index.ts';
import { computed, measureBlocks, type Figure } from './measuring.ts';

const workspaceId = 'default';
const DOCUMENTS = 5_000;

function fillWorkspace(): void {
  const words = Array.from({ length: 2_000 }, () => randomBytes(3).toString('hex'));
  const sentence = () =>
    Array.from({ length: 55 }, () => words[Math.floor(Math.random() * words.length)]).join(' ');
  // A sentence of 55 words with six hex digits each is 384 characters long, so 40 blocks with
  // their JSON come to about 20 KB. The string is built once and shared by every document.
  const blocks = Array.from({ length: 40 }, (_, index) => ({
    id: `block-${index}`,
    type: 'paragraph',
    props: {},
    content: [{ type: 'text', text: sentence(), styles: {} }],
    children: [],
  }));
  const content = JSON.stringify({ schemaVersion: 1, warnings: [], blocks });
  const createdAt = timestamp();
  const ids = Array.from({ length: DOCUMENTS }, (_, index) => `doc-${index}`);
  // One transaction means one commit instead of 5,001.
  getDb().transaction((tx) => {
    const doc = { workspaceId, content, contentFormat: 'blocknote', createdAt, updatedAt: createdAt };
    for (const id of ids)
      tx.insert(knowledgeDocs)
        .values({ ...doc, id, title: id })
        .run();
    // The agent links doc-0 to doc-19, the 20 documents that the preview's figure names.
    tx.insert(agents)
      .values({ id: 'agent', workspaceId, name: 'Odile', linkedGuidelines: ids.slice(0, 20), createdAt })
      .run();
  });
}

/** A workspace with 5,000 documents of 20 KB: a look at one agent's plugin, and the export of everything. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  // Answers with a path in the temporary folder, so that no window has to open. The cast hides
  // that the other methods of Desktop are undefined here.
  const dialogs: Partial<Desktop> = { pickSavePath: async () => join(folder, 'setup.plugin') };
  const withdraw = provide(desktop, dialogs as Desktop);
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    fillWorkspace();
    const start = computed();
    await previewEntity({ workspaceId, type: 'agent', id: 'agent' }, {});
    const preview = {
      name: 'preview of an agent with 20 documents',
      value: computed() - start,
      unit: 'ms',
      limit: 200,
    };
    return [
      preview,
      ...(await measureBlocks('exporting the workspace', () => exportWorkspace(workspaceId, {}), 50)),
    ];
  } finally {
    withdraw();
    // The database goes before its folder, because Windows does not delete a file that is still
    // open.
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
