/*
 * Lists, searches, creates, edits, copies and deletes knowledge documents, and manages the folders
 * of those that belong to no vault. An edit is reduced to the columns that differ, and the kind of
 * change decides how the row's times move, because sync and caches go by them. Deletions clear the
 * applicability records and withdraw lost documents in the same transaction. A new address or
 * schedule also makes the URL sync service reload.
 */
import { isDeepStrictEqual } from 'node:util';
import { and, count, eq, isNull, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs as docs } from '#main/db/index.ts';
import { markOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { KNOWLEDGE_FOLDERS, type KnowledgeDocFields } from '#shared/knowledge/index.ts';
import { listVaultFolderTree } from '../folders/vaults.ts';
import { withdrawLostDocuments } from '../refresh/withdrawal.ts';
import { deleteKnowledgeApplicability, listKnowledgeApplicabilityForTargets } from './applicability.ts';
import {
  addKnowledgeDoc,
  type DocColumns,
  duplicateDoc,
  getKnowledgeDoc,
  type KnowledgeDoc,
  requireKnowledgeDoc,
  setDocColumns,
  timeAfter,
  timesWithoutEdit,
} from './docStore.ts';
import { knowledgeDocText } from './docText.ts';
import { mergeTyped } from './mergeTyped.ts';
import { isSameContent, toStoredKnowledgeContent } from './storedContent.ts';
import { titleFromUrl, urlSyncService } from './urlSync.ts';

const log = createLogger('knowledge-docs');

/** The documents without their content. `query` is looked for in the title and in the text as it reads. */
export function listKnowledgeDocs(filter: {
  workspaceId: string;
  active?: boolean | undefined;
  folder?: string | undefined;
  query?: string | undefined;
}) {
  const { workspaceId, active, folder, query } = filter;
  // The content stays in the database and only its length is fetched; a search reads texts through
  // the cache. An undefined filter drops out of the condition, and `rowid` settles the order among
  // equal `sortOrder` values.
  const all = getDb()
    .select({
      id: docs.id,
      workspaceId: docs.workspaceId,
      title: docs.title,
      folder: docs.folder,
      active: docs.active,
      activationMode: docs.activationMode,
      appliesTo: docs.appliesTo,
      sortOrder: docs.sortOrder,
      sourceUrl: docs.sourceUrl,
      syncSchedule: docs.syncSchedule,
      lastSyncedAt: docs.lastSyncedAt,
      syncStatus: docs.syncStatus,
      ingestQuality: docs.ingestQuality,
      ingestStrategy: docs.ingestStrategy,
      domain: docs.domain,
      templateId: docs.templateId,
      usageCount: docs.usageCount,
      createdBySessionId: docs.createdBySessionId,
      createdByRunId: docs.createdByRunId,
      createdAt: docs.createdAt,
      updatedAt: docs.updatedAt,
      sourceVaultId: docs.sourceVaultId,
      sourcePath: docs.sourcePath,
      contentLength: sql<number>`length(${docs.content})`,
    })
    .from(docs)
    .where(
      and(
        eq(docs.workspaceId, workspaceId),
        active === undefined ? undefined : eq(docs.active, active),
        folder === undefined ? undefined : eq(docs.folder, folder),
      ),
    )
    .orderBy(docs.sortOrder, sql`rowid`)
    .all();
  // An empty query filters nothing. Escaping makes "c++" match literally, and without the `g` flag
  // `test` carries no position from one document to the next. The title goes first, so the text is
  // read only when the title does not match.
  const sought = query && new RegExp(RegExp.escape(query), 'iu');
  const found = sought
    ? all.filter((doc) => sought.test(doc.title) || sought.test(knowledgeDocText(doc)))
    : all;
  // One lookup serves all the documents found; those without a record get null.
  const records = listKnowledgeApplicabilityForTargets(
    workspaceId,
    'knowledge_doc',
    found.map(({ id }) => id),
  );
  return found.map((doc) => Object.assign(doc, { applicability: records.get(doc.id) ?? null }));
}

/** With an address, it waits for the page; a page that cannot be read leaves the document as it was given. */
export async function createKnowledgeDoc(
  input: KnowledgeDocFields & { workspaceId: string; fileMtime?: string | undefined },
): Promise<KnowledgeDoc> {
  const { title, sourceUrl, syncSchedule = 'manual' } = input;
  // The row must exist before the sync, which works by its id. Without a title, the address
  // supplies one.
  const doc = addKnowledgeDoc({
    ...input,
    title: title || (sourceUrl ? titleFromUrl(sourceUrl) : 'Untitled'),
  });
  // Whoever wrote the file, it was not typed here.
  if (input.fileMtime) markOutsideText(input.workspaceId, { type: 'context_file', id: doc.id });
  if (!sourceUrl) return doc;
  // Awaited but not passed on: a failure is logged and the caller still gets the document.
  await urlSyncService.syncOne(doc.id).catch((err: unknown) => {
    log.warn({ err, docId: doc.id }, 'Initial URL sync failed');
  });
  if (syncSchedule !== 'manual') urlSyncService.reload();
  // Read again because the sync may have changed the row; the first version serves if it was
  // deleted during the wait.
  return getKnowledgeDoc(doc.id) ?? doc;
}

/**
 * Writes nothing when nothing differs. With `typedOver`, the text that the owner began to type in, the content is
 * joined with what somebody else has stored since.
 */
export function updateKnowledgeDoc(
  id: string,
  { content: given, ...fields }: KnowledgeDocFields,
  typedOver?: string,
): KnowledgeDoc & { isMerged?: true } {
  const doc = requireKnowledgeDoc(id);
  // Joining needs both the new content and the text it was typed over. When there is no merged
  // result, the given content replaces the stored one.
  const merged =
    given === undefined || typedOver === undefined ? undefined : mergeTyped(typedOver, given, doc.content);
  const content = merged ?? given;
  // A given mode also decides `active`: "never" switches the document off, another mode switches
  // it on.
  const wanted = { ...fields, ...(fields.activationMode && { active: fields.activationMode !== 'never' }) };
  // Undefined means the field was not given, while null is a value and can clear a column. The
  // deep comparison lets arrays and objects with equal contents count as unchanged.
  const changes: DocColumns = Object.fromEntries(
    Object.entries(wanted).filter(
      ([field, value]) => value !== undefined && !isDeepStrictEqual(value, doc[field as keyof typeof wanted]),
    ),
  );
  if (content !== undefined) {
    // Compared in stored form, so that markdown which converts to what is already there does not
    // count as an edit.
    const stored = { content: toStoredKnowledgeContent(content), contentFormat: 'blocknote' };
    if (!isSameContent(doc, stored)) Object.assign(changes, stored, { contentMigrationError: null });
  }
  const note = merged && { isMerged: true as const };
  // A merge is reported even when it ends at the stored text, since the caller's typed version may
  // differ from it.
  if (Object.keys(changes).length === 0) return { ...doc, ...note };

  // A synced note with both times at 10:00 and renamed at 11:00 gets 11:00 for both and goes on
  // following its file. If its text changes, only `updatedAt` moves, and it counts as edited since
  // the sync. The reset for a new address comes last in the object so that its null replaces the
  // `lastSyncedAt` set before it.
  setDocColumns(id, {
    ...changes,
    ...('content' in changes ? { updatedAt: timeAfter(doc.updatedAt) } : timesWithoutEdit(doc)),
    // What was learnt of the old page says nothing about the new one, which is due at once.
    ...('sourceUrl' in changes && doc.sourcePath === null && { lastSyncedAt: null, syncStatus: 'idle' }),
  });
  if ('sourceUrl' in changes || 'syncSchedule' in changes) urlSyncService.reload();
  // Read again so that the caller receives the new times, which its next check may depend on.
  return { ...requireKnowledgeDoc(id), ...note };
}

/**
 * Only the columns named in `duplicateDoc` carry over. The copy has its own id and times, and no
 * applicability record is written for it here.
 */
export function duplicateKnowledgeDoc(id: string): KnowledgeDoc {
  const doc = requireKnowledgeDoc(id);
  return duplicateDoc(doc, { title: `${doc.title} (copy)` });
}

export function deleteKnowledgeDoc(id: string): void {
  getDb().transaction((db) => {
    // The deletion hands back the workspace that the cleanup needs. An unknown id returns nothing
    // and the call ends quietly.
    const deleted = db.delete(docs).where(eq(docs.id, id)).returning({ workspaceId: docs.workspaceId }).get();
    if (!deleted) return;
    deleteKnowledgeApplicability(deleted.workspaceId, 'knowledge_doc', [id]);
    withdrawLostDocuments(deleted.workspaceId);
  });
}

/** A connected folder has a tree of its own, also where its sub-folders carry the names of the owner's. */
const isManual = (workspaceId: string) => and(eq(docs.workspaceId, workspaceId), isNull(docs.sourceVaultId));

export function listKnowledgeFolders(workspaceId: string) {
  const { general } = KNOWLEDGE_FOLDERS;
  const counted = getDb()
    .select({ folder: docs.folder, count: count() })
    .from(docs)
    .where(isManual(workspaceId))
    .groupBy(docs.folder)
    .all();
  // Named folders are sorted by name and the general one comes last, with a count of zero when it
  // holds no documents.
  const folders = [
    ...counted
      .filter(({ folder }) => folder !== general)
      .toSorted((a, b) => a.folder.localeCompare(b.folder)),
    counted.find(({ folder }) => folder === general) ?? { folder: general, count: 0 },
  ];
  // A failure in the vault tree costs only that part; the manual folders are still returned.
  try {
    return { folders, vaults: listVaultFolderTree(workspaceId) };
  } catch (err) {
    log.warn({ err }, 'listVaultFolderTree failed; returning manual folders only');
    return { folders, vaults: [] };
  }
}

export function renameKnowledgeFolder(
  workspaceId: string,
  oldName: string,
  newName: string,
): { affected: number } {
  // A folder is just a value on its documents, so renaming to a name already in use joins the two.
  // Vault documents in a folder of the same name stay as they are.
  return getDb().transaction((db) => {
    const { id, updatedAt, lastSyncedAt, sourcePath } = docs;
    const inFolder = db
      .select({ id, updatedAt, lastSyncedAt, sourcePath })
      .from(docs)
      .where(and(isManual(workspaceId), eq(docs.folder, oldName)))
      .all();
    // With equal names nothing is written, though `affected` still counts the documents. Moving a
    // document is no edit of its text, hence the times from `timesWithoutEdit`.
    for (const doc of oldName === newName ? [] : inFolder) {
      setDocColumns(doc.id, { folder: newName, ...timesWithoutEdit(doc) });
    }
    return { affected: inFolder.length };
  });
}

export function deleteKnowledgeFolder(workspaceId: string, folder: string): { deleted: number } {
  // The ids come from the deletion itself, so the records cleared are those of exactly the rows
  // removed. A folder without documents gives `deleted: 0`.
  return getDb().transaction((db) => {
    const ids = db
      .delete(docs)
      .where(and(isManual(workspaceId), eq(docs.folder, folder)))
      .returning({ id: docs.id })
      .all()
      .map(({ id }) => id);
    deleteKnowledgeApplicability(workspaceId, 'knowledge_doc', ids);
    withdrawLostDocuments(workspaceId);
    return { deleted: ids.length };
  });
}
