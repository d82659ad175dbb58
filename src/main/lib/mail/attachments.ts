import type { Attachment } from './extractMessage.ts';

/** The most text that is read out of one attachment. */
export const MAX_ATTACHMENT_TEXT = 50_000;

/** Tells files of one name apart: the first of each name is 1, the next 2. */
export function withOccurrences<File extends { filename: string }>(
  files: readonly File[],
): (File & { occurrence: number })[] {
  const seen = new Map<string, number>();
  return files.map((file) => {
    const occurrence = (seen.get(file.filename) ?? 0) + 1;
    seen.set(file.filename, occurrence);
    return { ...file, occurrence };
  });
}

/** By its name first: Gmail's ids change between reads. */
export function pickAttachment(
  attachments: Attachment[],
  selector: { filename?: string; occurrence?: number; attachmentId?: string },
): Attachment | null {
  const { filename, occurrence = 1, attachmentId } = selector;
  const named = attachments.filter((attachment) => attachment.filename === filename)[occurrence - 1];
  if (named || occurrence > 1) return named ?? null;
  return (
    attachments.find((attachment) => attachment.attachmentId === attachmentId) ??
    (attachments.length === 1 ? (attachments[0] ?? null) : null)
  );
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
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
  const lines = withOccurrences(attachments).map(
    ({ filename, mimeType, size, attachmentId, occurrence }, index) =>
      `  [${index + 1}] ${filename} (${mimeType}, ${formatSize(size)}) — attachmentId: ${attachmentId} — ${hintFor(mimeType)}${occurrence > 1 ? ` — same name as an earlier one: pass occurrence: ${occurrence}` : ''}`,
  );
  return `\n\nAttachments (${attachments.length}):\n${lines.join('\n')}\nTo read a text-extractable attachment (PDF, text, CSV, HTML), call gmail_read_attachment with { messageId, filename } — pass the filename shown above (Gmail's attachmentId changes between reads, so filename is the reliable key).`;
}
