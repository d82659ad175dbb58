/*
 * Resolves the picture that an owner adds to an address within the given document. An address that
 * already names this document's picture comes back as it is, one of another document leads to a
 * copy, and anything else must be a base64 data URL of an accepted type. New pictures are stored
 * before their address is returned.
 */
import { getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { attachmentUrl, getAttachment, parseAttachmentUrl, putAttachment } from './attachments.ts';
import { requireArtifact } from './readArtifacts.ts';

const MAX_MB = 10;

/**
 * Stores a picture that the owner put into a document, and answers the address by which the document names it.
 * Another document's picture is copied, since it would go with that document.
 */
export function attachImage(artifactId: string, dataUrl: string): string {
  requireArtifact(artifactId);
  const source = dataUrl.startsWith('data:') ? null : parseAttachmentUrl(dataUrl);
  if (source) return source.artifactId === artifactId ? dataUrl : copyImage(artifactId, source);

  const [header, mimeType, extension] = /^data:(image\/(png|jpeg|gif|webp));base64,/.exec(dataUrl) ?? [];
  // Without a match `header` is undefined and the whole string is decoded, but the missing type
  // then leads to the error below.
  const bytes = Buffer.from(dataUrl.slice(header?.length), 'base64');
  if (!mimeType || bytes.length > MAX_MB * 2 ** 20) {
    throw new ServiceError('BAD_REQUEST', `Choose a PNG, JPEG, GIF or WebP picture of up to ${MAX_MB} MB.`);
  }
  const key = `${generateId()}.${extension}`;
  putAttachment(getDb(), { artifactId, key, mimeType, bytes });
  return attachmentUrl(artifactId, key);
}

function copyImage(artifactId: string, source: { artifactId: string; key: string }): string {
  const picture = getAttachment(getDb(), source.artifactId, source.key);
  if (!picture)
    throw new ServiceError('NOT_FOUND', 'The copied picture has been deleted. Add it from its file.');
  // Only the last 40 characters of the old key are kept, so copies of copies don't grow longer
  // keys each time.
  const key = `${generateId()}-${source.key.slice(-40)}`;
  putAttachment(getDb(), { artifactId, key, mimeType: picture.mimeType, bytes: picture.bytes });
  return attachmentUrl(artifactId, key);
}
