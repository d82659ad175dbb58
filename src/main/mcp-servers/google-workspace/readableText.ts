import { z } from 'zod';
import type { FileJob } from '#main/files/fileWorker.ts';
import type { FileFormat } from '#main/files/formats.ts';
import { READ_HEAP_MB } from '#main/files/limits.ts';
import { REFUSALS, type RefusalReason } from '#main/files/refusals.ts';
import { fileTypeOf, isReaderType, MAX_ATTACHMENT_TEXT } from '#main/lib/mail/attachments.ts';
import { runWorkerOnce } from '#main/lib/runWorkerOnce.ts';
import { decodeText } from '#shared/decodeText.ts';
import { decodeMailText } from '#shared/email/charsets.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';

/** Whoever calls this program gives up after a minute. */
const READ_TIMEOUT_MS = 45_000;

const answerSchema = z.union([
  z.object({ result: z.object({ content: z.string(), indexText: z.string().optional() }) }),
  z.object({ refused: z.enum(Object.keys(REFUSALS) as RefusalReason[]) }),
]);

const OFFICE = ['docx', 'xlsx', 'pptx'] as const;
const PARTS = { docx: 'word/', xlsx: 'xl/', pptx: 'ppt/' } as const;
const OFFICE_FORMATS = { docx: 'wordprocessingml', xlsx: 'spreadsheetml', pptx: 'presentationml' } as const;

const isUtf16 = ([first, second]: Uint8Array): boolean =>
  (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff);

/** What the first bytes say, whatever the file is called. Nothing for a text. */
function formatOf(type: string, bytes: Uint8Array): FileFormat | undefined {
  const head = Buffer.from(bytes.subarray(0, 1024)).toString('latin1');
  if (head.includes('%PDF-')) return 'pdf';
  if (!head.startsWith('PK\u0003\u0004')) return undefined;
  const named = OFFICE.find((format) => type.includes(OFFICE_FORMATS[format]));
  if (named) return named;
  // An archive lists its parts at its end.
  const parts = Buffer.from(bytes.subarray(-100_000)).toString('latin1');
  return OFFICE.find((format) => parts.includes(PARTS[format]));
}

/** The text of a file, by its name and its first bytes; empty when it has none. */
export async function readFileText(
  file: { filename?: string; mimeType: string },
  bytes: Uint8Array,
  charset = '',
): Promise<string> {
  const type = fileTypeOf(file);
  const format = formatOf(type, bytes);
  if (format) {
    // `runFileJob` would bring the application's store along, which this program has no use for.
    const answer = await runWorkerOnce(
      new URL('../../files/fileWorker.ts', import.meta.url),
      {
        bytes,
        extract: format,
      } satisfies FileJob,
      { timeoutMs: READ_TIMEOUT_MS, maxHeapMb: READ_HEAP_MB },
    );
    const read = answerSchema.parse(answer);
    if ('refused' in read) throw new Error(REFUSALS[read.refused]);
    const { result } = read;
    return result.indexText ?? result.content;
  }
  if (isReaderType(type)) throw new Error('The file is damaged or not what its name says.');
  // Bytes that no text has.
  if (bytes.subarray(0, 1024).includes(0) && !isUtf16(bytes)) return '';
  // Mail programs write these two on files whose charset they do not know.
  const isDeclared = !/^(?:|utf-?8|us-ascii)$/i.test(charset);
  const text = isDeclared ? decodeMailText(bytes, charset) : decodeText(bytes);
  return type === 'text/html' ? htmlToText(text) : text;
}

/** A text up to a length. */
export const cutText = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).toWellFormed() : text;

/** A file's or a message's text with a note where it was cut. */
export const withCutNote = (text: string): string =>
  text.length > MAX_ATTACHMENT_TEXT
    ? `${cutText(text, MAX_ATTACHMENT_TEXT)}\n\n[truncated at ${MAX_ATTACHMENT_TEXT} characters]`
    : text;
