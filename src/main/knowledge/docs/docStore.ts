import { eq } from 'drizzle-orm';
import { getDb, knowledgeDocs, type QueryBuilder, timestamp } from '#main/db/index.ts';
import { passOnOutsideText, ServiceError } from '#main/lib/index.ts';
import type { BlockDocument } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { contentColumns, toStoredKnowledgeContent } from './storedContent.ts';

export type KnowledgeDoc = typeof knowledgeDocs.$inferSelect;
export type DocColumns = Partial<Omit<KnowledgeDoc, 'id' | 'workspaceId'>>;

type NewRow = Omit<typeof knowledgeDocs.$inferInsert, 'id' | 'createdAt' | 'updatedAt'> & { id?: string };

export const getKnowledgeDoc = (id: string): KnowledgeDoc | undefined =>
  getDb().select().from(knowledgeDocs).where(eq(knowledgeDocs.id, id)).get();

export function requireKnowledgeDoc(id: string): KnowledgeDoc {
  const doc = getKnowledgeDoc(id);
  if (!doc) throw new ServiceError('NOT_FOUND', `Knowledge doc ${id} not found`);
  return doc;
}

/** Adds a document from markdown, a block document or its JSON. What is left out gets the table's default. */
export const addKnowledgeDoc = ({
  content,
  ...fields
}: Omit<NewRow, 'content' | 'contentFormat'> & { content?: BlockDocument | string }): KnowledgeDoc =>
  insertDocRow({ ...fields, ...contentColumns(content) });

/** For content that has its stored form already. */
export const insertDocRow = (row: NewRow, now = timestamp()): KnowledgeDoc =>
  getDb()
    .insert(knowledgeDocs)
    .values({ ...row, id: row.id ?? generateId(), createdAt: now, updatedAt: now })
    .returning()
    .get();

/** A manual document with the same content and settings, which follows no page and no file. */
export function duplicateDoc(doc: KnowledgeDoc, changes: DocColumns & { id?: string }): KnowledgeDoc {
  const copy = insertDocRow({
    workspaceId: doc.workspaceId,
    title: doc.title,
    content: doc.content,
    contentFormat: doc.contentFormat ?? 'blocknote',
    contentOriginal: doc.contentOriginal,
    folder: doc.folder,
    active: doc.active,
    activationMode: doc.activationMode,
    appliesTo: doc.appliesTo,
    sortOrder: doc.sortOrder,
    domain: doc.domain,
    templateId: doc.templateId,
    ingestQuality: doc.ingestQuality,
    ingestQualityReasons: doc.ingestQualityReasons,
    ...changes,
  });
  passOnOutsideText(doc.workspaceId, [doc.id], { type: 'context_file', id: copy.id });
  return copy;
}

/** Before another text takes the place of the owner's: theirs stays beside it, switched off. */
export const keepOwnersText = (doc: KnowledgeDoc, id = generateId()): KnowledgeDoc =>
  duplicateDoc(doc, {
    title: `${doc.title} (your edits)`,
    active: false,
    activationMode: 'never',
    id,
  });

export function setDocColumns(id: string, columns: DocColumns): void {
  getDb().update(knowledgeDocs).set(columns).where(eq(knowledgeDocs.id, id)).run();
}

/** Now, and later than a row's last write in any case: caches and optimistic checks go by it. */
export const timeAfter = (previous: string | undefined): string =>
  timestamp(Math.max(Date.now(), (Date.parse(previous ?? '') || 0) + 1));

/** Replaces a document's content. That it exists and may be written is the caller's concern. */
export function writeKnowledgeDocContent(
  db: Pick<QueryBuilder, 'select' | 'update'>,
  id: string,
  change: { content: BlockDocument | string; title?: string | undefined },
): { content: string; updatedAt: string } {
  const content = toStoredKnowledgeContent(change.content);
  const isDoc = eq(knowledgeDocs.id, id);
  const before = db.select({ at: knowledgeDocs.updatedAt }).from(knowledgeDocs).where(isDoc).get();
  const updatedAt = timeAfter(before?.at);
  db.update(knowledgeDocs)
    .set({ content, contentFormat: 'blocknote', contentMigrationError: null, updatedAt, title: change.title })
    .where(isDoc)
    .run();
  return { content, updatedAt };
}

type SyncTimes = Pick<KnowledgeDoc, 'updatedAt' | 'lastSyncedAt'>;

/** The changes of its file no longer come in for such a document. */
export const isEditedSinceSync = ({ updatedAt, lastSyncedAt }: SyncTimes): boolean =>
  lastSyncedAt !== null && updatedAt > lastSyncedAt;

/** The times of a write that leaves the text alone, after which a note still follows its file. */
export function timesWithoutEdit(doc: SyncTimes & Pick<KnowledgeDoc, 'sourcePath'>): SyncTimes {
  const updatedAt = timeAfter(doc.updatedAt);
  const followsFile = doc.sourcePath !== null && !isEditedSinceSync(doc);
  return { updatedAt, lastSyncedAt: followsFile ? updatedAt : doc.lastSyncedAt };
}
