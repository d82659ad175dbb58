/** The pictures of a document. They stand in the database, and its content names them by an address of our own. */
import { and, eq } from 'drizzle-orm';
import { artifactAttachments, type getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

/** The connection, or an open transaction. */
export type Store = Pick<ReturnType<typeof getDb>, 'select' | 'insert' | 'delete' | 'transaction'>;

type Attachment = typeof artifactAttachments.$inferSelect;

const urlPrefix = (artifactId: string) => `tavrin-attachment://${encodeURIComponent(artifactId)}/`;

export const attachmentUrl = (artifactId: string, key: string): string =>
  urlPrefix(artifactId) + encodeURIComponent(key);

export function parseAttachmentUrl(url: string): { artifactId: string; key: string } | null {
  const [, id, key] = /^tavrin-attachment:\/\/([^/?#]+)\/([^?#]+)/.exec(url) ?? [];
  if (!id || !key) return null;
  try {
    return { artifactId: decodeURIComponent(id), key: decodeURIComponent(key) };
  } catch {
    return null;
  }
}

export const remapAttachmentUrls = (content: string, sourceId: string, targetId: string): string =>
  content.replaceAll(urlPrefix(sourceId), urlPrefix(targetId));

const belongsTo = (artifactId: string) => eq(artifactAttachments.artifactId, artifactId);
const isAttachment = (artifactId: string, key: string) =>
  and(belongsTo(artifactId), eq(artifactAttachments.key, key));

/** Replaces what the document held under that key. */
export function putAttachment(
  db: Store,
  {
    artifactId,
    key,
    mimeType,
    bytes,
  }: { artifactId: string; key: string; mimeType: string; bytes: Uint8Array },
): Attachment {
  const row = {
    id: generateId(),
    artifactId,
    key,
    mimeType,
    bytes: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength),
    byteSize: bytes.byteLength,
    createdAt: timestamp(),
  };
  db.transaction((tx) => {
    tx.delete(artifactAttachments).where(isAttachment(artifactId, key)).run();
    tx.insert(artifactAttachments).values(row).run();
  });
  return row;
}

export function getAttachment(db: Store, artifactId: string, key: string): Attachment | null {
  return db.select().from(artifactAttachments).where(isAttachment(artifactId, key)).get() ?? null;
}

/** Answers how many were copied. */
export function copyArtifactAttachments(db: Store, sourceId: string, targetId: string): number {
  const createdAt = timestamp();
  const copies = db.select().from(artifactAttachments).where(belongsTo(sourceId)).all();
  for (const copy of copies) Object.assign(copy, { id: generateId(), artifactId: targetId, createdAt });
  if (copies.length > 0) db.insert(artifactAttachments).values(copies).run();
  return copies.length;
}

export function deleteAttachmentsForArtifact(db: Store, artifactId: string): void {
  db.delete(artifactAttachments).where(belongsTo(artifactId)).run();
}
