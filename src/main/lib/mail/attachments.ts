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

const TYPES_BY_ENDING: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  csv: 'text/csv',
  tsv: 'text/tab-separated-values',
  txt: 'text/plain',
  md: 'text/markdown',
  htm: 'text/html',
  html: 'text/html',
  xml: 'text/xml',
  json: 'application/json',
  ics: 'text/calendar',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  heic: 'image/heic',
  zip: 'application/zip',
};
const OFFICE_TYPES = new Set(['docx', 'xlsx', 'pptx'].map((ending) => TYPES_BY_ENDING[ending]));

/** What a file is by its name. Programs send a PDF as "octet-stream" and a CSV as Excel, so their word counts second. */
export function fileTypeOf({
  filename = '',
  mimeType = '',
}: {
  filename?: string;
  mimeType?: string;
}): string {
  const ending = /\.(\w+)\s*$/.exec(filename)?.[1]?.toLowerCase() ?? '';
  const declared = mimeType.toLowerCase();
  return declared.startsWith('image/') ? declared : (TYPES_BY_ENDING[ending] ?? declared);
}

/** Those that a reader of their own opens. */
export const isReaderType = (type: string): boolean => type === 'application/pdf' || OFFICE_TYPES.has(type);

export function isTextExtractable(file: { filename?: string; mimeType?: string }): boolean {
  const type = fileTypeOf(file);
  // Nothing is known of it, so its first bytes have to tell. "Invoice No. 4471" and "Offer 12.2026" have no ending.
  const isUnnamed = type === 'application/octet-stream' && !/\.[a-z]\w*\s*$/i.test(file.filename ?? '');
  return isReaderType(type) || type === 'application/json' || type.startsWith('text/') || isUnnamed;
}

function hintFor(file: Attachment): string {
  const mimeType = fileTypeOf(file);
  if (isTextExtractable(file)) return 'text-extractable';
  if (!mimeType.startsWith('image/')) return 'not text-extractable';
  return 'IMAGE — not text-extractable (no OCR); if a figure lives only here, ask the user';
}

/** What a message ends with when an agent reads it. */
export function renderAttachments(attachments: Attachment[]): string {
  if (attachments.length === 0) return '';
  const lines = withOccurrences(attachments).map((file, index) => {
    const { filename, mimeType, size, attachmentId, occurrence } = file;
    const again = occurrence > 1 ? ` — same name as an earlier one: pass occurrence: ${occurrence}` : '';
    return `  [${index + 1}] ${filename} (${mimeType}, ${formatSize(size)}) — attachmentId: ${attachmentId} — ${hintFor(file)}${again}`;
  });
  return `\n\nAttachments (${attachments.length}):\n${lines.join('\n')}\nTo read a text-extractable attachment (PDF, Word, Excel, text, CSV, HTML), call gmail_read_attachment with { messageId, filename } — pass the filename shown above (Gmail's attachmentId changes between reads, so filename is the reliable key).`;
}
