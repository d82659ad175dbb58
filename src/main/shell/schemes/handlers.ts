/*
 * Answers the window's requests for managed files, document attachments and HTML previews, each
 * from the full URL. Files come from disk after a path check, attachments from the database by
 * document and key, previews by the token in their address. A successful answer carries no status;
 * only refusals and failures set one.
 */
import type { WindowResponse } from '#main/contracts/desktop.ts';
import { getDb } from '#main/db/index.ts';
import {
  getAttachment,
  parseAttachmentUrl,
  PREVIEW_CONTENT_SECURITY_POLICY,
  previewTokenFromUrl,
  readPreview,
} from '#main/documents/index.ts';
import { getFilesDir, resolveSafeFilePath } from '#main/files/index.ts';
import { createLogger } from '#main/log/index.ts';
import { fileResponse } from './fileResponse.ts';

const log = createLogger('url-schemes');

const plain = (status: number, body: string): WindowResponse => ({
  status,
  headers: { 'Content-Type': 'text/plain; charset=utf-8' },
  body,
});

/** Serves `tavrin-file://<path>`: a file of the managed files folder, and nothing else. */
export async function managedFileResponse(url: string): Promise<WindowResponse> {
  const raw = url.slice('tavrin-file://'.length);
  let path: string;
  try {
    path = decodeURIComponent(raw);
  } catch {
    return plain(400, 'Bad Request');
  }
  const file = resolveSafeFilePath(path, getFilesDir());
  if (!file.ok) {
    log.warn({ request: raw, reason: file.reason }, 'Protocol handler: rejected file path');
    return file.status === 404 ? plain(404, 'Not Found') : plain(403, 'Forbidden');
  }
  // Reads the path that the check resolved, not the one that was asked for. A file that vanished
  // since the check still ends as 404.
  return (await fileResponse(file.realFilePath)) ?? plain(404, 'Not Found');
}

/** Serves `tavrin-attachment://<document id>/<key>`: one binary attachment of a document. */
export function attachmentResponse(url: string): WindowResponse {
  // The lookup stands inside the try as well, so a failing database gives a 500 instead of an
  // exception in the caller.
  try {
    const address = parseAttachmentUrl(url);
    if (!address) return plain(400, 'Bad Request');
    const attachment = getAttachment(getDb(), address.artifactId, address.key);
    if (!attachment) return plain(404, 'Not Found');
    return {
      headers: {
        'Content-Type': attachment.mimeType,
        'Content-Length': String(attachment.byteSize),
        'Cache-Control': 'private, max-age=3600',
      },
      body: attachment.bytes,
    };
  } catch (err) {
    log.warn({ err, url }, 'tavrin-attachment handler failed');
    return plain(500, 'Internal Server Error');
  }
}

/** Serves `tavrin-preview:`, a stored HTML preview under a policy of its own. */
export function previewResponse(url: string): WindowResponse {
  const token = previewTokenFromUrl(url);
  const html = token === null ? null : readPreview(token);
  // An address without a token and a token without a preview get the same answer. The comparison
  // with null lets an empty page through.
  if (html === null) return plain(404, 'Not Found');
  return {
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': PREVIEW_CONTENT_SECURITY_POLICY,
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'no-store',
    },
    body: html,
  };
}
