/*
 * Lets the owner's Drive be searched and single files be read as text. A search answers with file
 * ids, and such an id is what the reading tool takes. Reading first fetches the file's details,
 * refuses what has no text or is too large, then exports or downloads the content and passes it to
 * `readFileText`.
 */
import { z } from 'zod';
import { formatSize, isTextExtractable } from '#main/lib/mail/attachments.ts';
import { googleTool } from '../google.ts';
import { readFileText, withCutNote } from '../readableText.ts';

/**
 * Drive leaves out `size` and `modifiedTime` unless they are named. The reading tool needs `size`
 * and `mimeType` for its decisions.
 */
const FIELDS = 'id, name, mimeType, modifiedTime, size, webViewLink';

/** Otherwise the service hides what lies in a company's shared drives. */
const SHARED_TOO = { supportsAllDrives: true };

/** Within a term of a search the quotation mark ends the text, unless it is escaped. */
const quoted = (text: string): string => `'${text.replace(/['\\]/g, '\\$&')}'`;

const search = googleTool({
  name: 'drive_search',
  description: "Find files in the owner's Google Drive by words in their names and texts.",
  input: z.object({
    query: z.string().min(1),
    maxResults: z.int().min(1).max(100).default(20),
    pageToken: z.string().optional(),
  }),
  isReadOnly: true,
  async run({ query, maxResults, pageToken }, { drive }) {
    // The same words are tried in names and in texts. `Bob's plan` is sent as `'Bob\'s plan'`, so
    // its quotation mark does not end the term.
    const { data } = await drive.files.list({
      q: `trashed = false and (name contains ${quoted(query)} or fullText contains ${quoted(query)})`,
      pageSize: maxResults,
      pageToken,
      ...SHARED_TOO,
      corpora: 'allDrives',
      includeItemsFromAllDrives: true,
      fields: `nextPageToken, incompleteSearch, files(${FIELDS})`,
    });
    return {
      files: data.files ?? [],
      nextPageToken: data.nextPageToken ?? undefined,
      note: data.incompleteSearch
        ? 'Not every shared drive could be searched. Try more exact words.'
        : undefined,
    };
  },
});

/** Google's own documents have no bytes; they are written out in one of these forms. */
const EXPORTS: Readonly<Record<string, string>> = {
  'application/vnd.google-apps.document': 'text/plain',
  'application/vnd.google-apps.presentation': 'text/plain',
  'application/vnd.google-apps.spreadsheet': 'text/csv',
};

const MAX_FILE_BYTES = 25_000_000;

const readFile = googleTool({
  name: 'drive_read_file',
  description:
    "Read a file of Google Drive: Google's own documents, PDF, Word, Excel, PowerPoint, text, CSV and HTML.",
  input: z.object({ fileId: z.string().min(1) }),
  isReadOnly: true,
  async run({ fileId }, { drive }) {
    // The details come before the content, so an unsuitable file is refused without being
    // transferred.
    const { data: file } = await drive.files.get({ fileId, ...SHARED_TOO, fields: FIELDS });
    const mimeType = file.mimeType ?? '';
    // The size arrives as text. If it is absent it counts as 0 and passes the limit below.
    const size = Number(file.size ?? 0);
    // Undefined for any type not in the table, which means that the file has bytes of its own to
    // download.
    const exported = EXPORTS[mimeType];
    const named = { filename: file.name ?? '', mimeType };
    if (!exported && !isTextExtractable(named)) {
      throw new Error(`"${file.name}" (${mimeType}) has no text to read.`);
    }
    if (size > MAX_FILE_BYTES) throw new Error(`"${file.name}" is too large to read (${formatSize(size)}).`);
    const asBytes = { responseType: 'arraybuffer' } as const;
    // `alt: 'media'` makes `get` return the content itself; without it the same call would answer
    // with the file's details again.
    const { data } = exported
      ? await drive.files.export({ fileId, mimeType: exported }, asBytes)
      : await drive.files.get({ fileId, ...SHARED_TOO, alt: 'media' }, asBytes);
    // An exported file is read by the type it was exported to: a Google spreadsheet is treated as
    // `text/csv`, not under its own type, which names no readable format.
    const text = await readFileText(
      exported ? { mimeType: exported } : named,
      new Uint8Array(data as ArrayBuffer),
    );
    return `File "${file.name}" (${mimeType}):\n\n${withCutNote(text)}`;
  },
});

export const driveTools = [search, readFile];
