/*
 * Finds the attachment that an agent asks for, and describes attachments in the text that the
 * agent reads. The list printed under a message shows name, type, size and id and tells the agent
 * to ask by name; pickAttachment resolves such a request against the list that it is given.
 */
import type { Attachment } from './extractMessage.ts';

/** The most text that is read out of one attachment. */
export const MAX_ATTACHMENT_TEXT = 50_000;

/** By its name first: Gmail's ids change between reads. */
export function pickAttachment(
  attachments: Attachment[],
  { filename, attachmentId }: { filename?: string; attachmentId?: string },
): Attachment | null {
  // The first match by name wins, then the id. If neither fits, a sole attachment is taken
  // whatever was asked for, while several give null, since picking one would be a guess.
  return (
    attachments.find((attachment) => attachment.filename === filename) ??
    attachments.find((attachment) => attachment.attachmentId === attachmentId) ??
    (attachments.length === 1 ? (attachments[0] ?? null) : null)
  );
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  // Rounding comes after the choice of unit: 1536 bytes give 2 KB, and 1048575 bytes give 1024 KB,
  // not 1.0 MB.
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

export const isTextExtractable = (mimeType: string): boolean =>
  mimeType === 'application/pdf' || mimeType === 'application/json' || mimeType.startsWith('text/');

function hintFor(mimeType: string): string {
  if (isTextExtractable(mimeType)) return 'text-extractable';
  if (!mimeType.startsWith('image/')) return 'not text-extractable';
  return 'IMAGE — not text-extractable (no OCR); if a figure lives only here, ask the user';
}

/** What a message ends with when an agent reads it. */
export function renderAttachments(attachments: Attachment[]): string {
  if (attachments.length === 0) return '';
  const lines = attachments.map(
    ({ filename, mimeType, size, attachmentId }, index) =>
      `  [${index + 1}] ${filename} (${mimeType}, ${formatSize(size)}) — attachmentId: ${attachmentId} — ${hintFor(mimeType)}`,
  );
  return `\n\nAttachments (${attachments.length}):\n${lines.join('\n')}\nTo read a text-extractable attachment (PDF, text, CSV, HTML), call gmail_read_attachment with { messageId, filename } — pass the filename shown above (Gmail's attachmentId changes between reads, so filename is the reliable key).`;
}
