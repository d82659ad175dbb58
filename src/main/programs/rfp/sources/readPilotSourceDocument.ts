/** Reads the page or the file behind a stranger's link. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { extractText } from '#main/files/index.ts';
import {
  discardBody,
  extractWebContent,
  fetchWithTimeout,
  mediaType,
  readText,
  type FetchOptions,
} from '#main/web/index.ts';
import { sourceOfText, type SolicitationSource } from './segments.ts';

/**
 * Defaults for one document, in bytes and in milliseconds; a caller may set others.
 */
const MAX_BYTES = 15_000_000;
const TIMEOUT_MS = 30_000;

const FILE_FORMATS: ReadonlyMap<string, string> = new Map([
  ['application/pdf', 'pdf'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
]);

/** Portals often send a download without saying what it is. */
function formatByName(response: Response): string | undefined {
  // The name in the header stands before the path, so it wins where both have an ending.
  // `filename="Bid.PDF"` gives `pdf`, whatever the address ends in.
  const names = `${response.headers.get('content-disposition') ?? ''} ${new URL(response.url).pathname}`;
  return /\.(pdf|docx)\b/i.exec(names)?.[1]?.toLowerCase();
}

/**
 * The extractor wants a path, so the bytes go to disk for a moment. Each call gets a folder of its
 * own, since the file in it has the same name for every document of a format.
 */
async function fileText(response: Response, format: string): Promise<string> {
  const bytes = Buffer.from(await response.arrayBuffer());
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-link-'));
  try {
    const path = join(folder, `document.${format}`);
    await writeFile(path, bytes);
    // The `await` matters: without it the folder would be removed while the file is still being
    // read.
    return (await extractText(path, format)).content;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * The declared type decides first, and the name only when the type is not a known file format. A
 * `.docx` sent as `application/octet-stream` is thus still read.
 */
export async function bodyText(response: Response, signal: AbortSignal | undefined): Promise<string> {
  const type = mediaType(response);
  if (type.includes('html')) {
    // A link from a private mail is not handed to a reading service.
    const page = await extractWebContent(response.url, await readText(response), {
      allowRemoteFallback: false,
      signal,
    });
    return page.markdownClean;
  }
  // Comes after the check for HTML, because `text/html` begins the same way and would otherwise be
  // returned with its tags.
  if (type.startsWith('text/')) return readText(response);
  const format = FILE_FORMATS.get(type) ?? formatByName(response);
  if (format) return fileText(response, format);
  // The unread body is let go before the error is thrown, as it is for an error status.
  await discardBody(response);
  throw new Error(`Unsupported kind of file (${type || 'unnamed'})`);
}

/** Public hosts only. Fails when there is nothing to read. */
export async function readPilotSourceDocument(
  url: string,
  options: Pick<FetchOptions, 'maxBytes' | 'timeoutMs' | 'signal'> = {},
): Promise<SolicitationSource> {
  // The caller's options are spread last and replace the defaults. A key passed as undefined
  // replaces them as well, so leave it out to keep a default.
  const response = await fetchWithTimeout(url, { maxBytes: MAX_BYTES, timeoutMs: TIMEOUT_MS, ...options });
  if (!response.ok) {
    await discardBody(response);
    throw new Error(`HTTP ${response.status}`);
  }
  const text = (await bodyText(response, options.signal)).trim();
  // The text is trimmed by now, so a file of nothing but blanks fails here too.
  if (!text) throw new Error('The document has no readable text');
  return sourceOfText(url, text);
}
