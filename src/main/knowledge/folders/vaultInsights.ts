/*
 * Sums up the active notes of one vault: their links, largest folders and newest titles. One
 * query, newest first, feeds all of it, so past the cap every figure covers the newest notes
 * alone.
 */
import { and, desc, eq } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { knowledgeDocText } from '../docs/docText.ts';
import { folderOf, resolveNoteLinks } from './noteLinks.ts';

const log = createLogger('vaults');

const MAX_DOCS = 2000;
const SHOWN = 5;

/** What a connected folder holds, judged by its newest notes. */
export function vaultInsights(workspaceId: string, vaultId: string, cap = MAX_DOCS) {
  const { id, title, folder, sourcePath, updatedAt, contentOriginal, sourceVaultId, active } = knowledgeDocs;
  const found = getDb()
    .select({ id, title, folder, sourcePath, updatedAt, content: contentOriginal })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), eq(sourceVaultId, vaultId), eq(active, true)))
    .orderBy(desc(updatedAt))
    .limit(cap + 1)
    .all();
  // The query asks for one note more than the cap. With a cap of 3 and five notes it finds 4,
  // which proves there are more without counting them.
  const truncated = found.length > cap;
  if (truncated)
    log.info({ cap, count: found.length }, 'vaultInsights: doc cap hit — stats cover the newest docs only');
  const docs = found.slice(0, cap);
  // Notes without an original text get their document text, so that their links can be found too.
  for (const doc of docs) doc.content ??= knowledgeDocText(doc);

  const folders = Array.from(Map.groupBy(docs, folderOf), ([name, group]) => ({
    folder: name,
    count: group.length,
  }));
  return {
    ...resolveNoteLinks(docs),
    topFolders: folders
      .toSorted((a, b) => b.count - a.count || a.folder.localeCompare(b.folder))
      .slice(0, SHOWN),
    sampleNotes: docs.slice(0, SHOWN).map((doc) => ({ id: doc.id, title: doc.title })),
    truncated,
  };
}
