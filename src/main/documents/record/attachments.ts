/** The pictures of a document. They stand in the database, and its content names them by an address of our own. */
import { and, eq } from 'drizzle-orm';
import { artifactAttachments, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { requireArtifact } from './readArtifacts.ts';

const MAX_MB = 10;

/** The connection, or an open transaction. */
export type Store = Pick<ReturnType<typeof getDb>, 'select' | 'insert' | 'delete' | 'transaction'>;

type Attachment = typeof artifactAttachments.$inferSelect;

/**
 * The closing slash is part of the prefix, so remapping document `a1` can't touch the addresses of
 * `a12`.
 */
const urlPrefix = (artifactId: string) => `tavrin-attachment://${encodeURIComponent(artifactId)}/`;

export const attachmentUrl = (artifactId: string, key: string): string =>
  urlPrefix(artifactId) + encodeURIComponent(key);

/**
 * Answers null for anything that isn't such an address, including one with broken percent escapes,
 * on which `decodeURIComponent` throws. The key ends at `?` or `#`, so a query or fragment is
 * dropped.
 */
export function parseAttachmentUrl(url: string): { artifactId: string; key: string } | null {
  const [, id, key] = /^tavrin-attachment:\/\/([^/?#]+)\/([^?#]+)/.exec(url) ?? [];
  if (!id || !key) return null;
  try {
    return { artifactId: decodeURIComponent(id), key: decodeURIComponent(key) };
  } catch {
    return null;
  }
}

/**
 * Swaps only the document part of the addresses. The keys stay, so this fits the rows of
 * `copyArtifactAttachments`, which keep their keys too.
 */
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
  // The offset and length matter: `bytes` may be a view into a larger buffer, and `bytes.buffer`
  // alone would store its neighbours as well. The Buffer shares that memory instead of copying it.
  const row = {
    id: generateId(),
    artifactId,
    key,
    mimeType,
    bytes: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength),
    byteSize: bytes.byteLength,
    createdAt: timestamp(),
  };
  // Deleting and inserting share one transaction, so if the insert fails, the picture held under
  // that key before is still there.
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
  // Changes the fetched rows in place, giving them a new id, owner and time, while key, type and
  // bytes carry over.
  for (const copy of copies) Object.assign(copy, { id: generateId(), artifactId: targetId, createdAt });
  // Drizzle throws on an insert with no values, so a document without pictures must skip it.
  if (copies.length > 0) db.insert(artifactAttachments).values(copies).run();
  return copies.length;
}

/**
 * Takes the caller's connection or transaction, so the pictures can go in the same step as the
 * document.
 */
export function deleteAttachmentsForArtifact(db: Store, artifactId: string): void {
  db.delete(artifactAttachments).where(belongsTo(artifactId)).run();
}

/**
 * Stores a picture that the owner put into a document, and answers the address by which the document names it.
 * Another document's picture is copied, since it would go with that document.
 */
export function attachImage(artifactId: string, dataUrl: string): string {
  requireArtifact(artifactId);
  // A data URL skips the address pattern. Any other string that isn't an attachment address gives
  // null here, and is refused below because it has no picture header.
  const source = dataUrl.startsWith('data:') ? null : parseAttachmentUrl(dataUrl);
  if (source) return source.artifactId === artifactId ? dataUrl : copyImage(artifactId, source);

  const [header, mimeType, extension] = /^data:(image\/(png|jpeg|gif|webp));base64,/.exec(dataUrl) ?? [];
  const bytes = Buffer.from(dataUrl.slice(header?.length), 'base64');
  // The limit is on the decoded bytes, 10 × 1,048,576 = 10,485,760, not on the base64 text, which
  // is about a third longer.
  if (!mimeType || bytes.length > MAX_MB * 2 ** 20) {
    throw new ServiceError('BAD_REQUEST', `Choose a PNG, JPEG, GIF or WebP picture of up to ${MAX_MB} MB.`);
  }
  const key = `${generateId()}.${extension}`;
  putAttachment(getDb(), { artifactId, key, mimeType, bytes });
  return attachmentUrl(artifactId, key);
}

/**
 * The bytes are stored again under this document, so the picture stays when the source document is
 * deleted.
 */
function copyImage(artifactId: string, source: { artifactId: string; key: string }): string {
  const picture = getAttachment(getDb(), source.artifactId, source.key);
  if (!picture)
    throw new ServiceError('NOT_FOUND', 'The copied picture has been deleted. Add it from its file.');
  // The end of the old key carries its extension, and the new id in front keeps it apart from
  // other pictures of this document.
  const key = `${generateId()}-${source.key.slice(-40)}`;
  putAttachment(getDb(), { artifactId, key, mimeType: picture.mimeType, bytes: picture.bytes });
  return attachmentUrl(artifactId, key);
}
