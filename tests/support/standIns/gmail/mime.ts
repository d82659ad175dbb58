/** Messages in the form in which Gmail describes them: made from a few fields, or read from what was sent. */
import { decodeEncodedWords } from '#shared/email/encodedWords.ts';

export interface Header {
  name: string;
  value: string;
}

export interface Part {
  mimeType: string;
  filename: string;
  headers: Header[];
  bytes: Buffer;
  parts: Part[];
}

export interface MailFile {
  filename: string;
  mimeType: string;
  content: string | Buffer;
  /** Makes it an image that the HTML shows. */
  contentId?: string;
}

export interface MailContent {
  text?: string | Buffer;
  html?: string;
  /** What the text part declares; give its text as bytes then. */
  charset?: string;
  attachments?: MailFile[];
}

/**
 * Names compare without regard to case, and the first of several headers with one name wins. A
 * missing header reads as an empty string, so callers can fall back with `||`.
 */
export const header = ({ headers }: { headers: Header[] }, name: string): string =>
  headers.find((candidate) => candidate.name.toLowerCase() === name.toLowerCase())?.value ?? '';

export const allParts = (part: Part): Part[] => [part, ...part.parts.flatMap(allParts)];

/**
 * A part with a filename is passed over, so an attached text file is not taken for the body. Bytes
 * are decoded as UTF-8 whatever charset the part declares.
 */
export const textOf = (payload: Part, mimeType: string): string =>
  allParts(payload)
    .find((part) => part.mimeType === mimeType && !part.filename)
    ?.bytes.toString() ?? '';

function leaf({ mimeType, filename, content, contentId }: MailFile, charset?: string): Part {
  const headers = [
    { name: 'Content-Type', value: charset ? `${mimeType}; charset="${charset}"` : mimeType },
    ...(contentId ? [{ name: 'Content-ID', value: `<${contentId}>` }] : []),
  ];
  return { mimeType, filename, headers, bytes: Buffer.from(content), parts: [] };
}

function group(mimeType: string, parts: Part[]): Part {
  // A lone part is returned bare, so a mail with text alone becomes a plain text/plain leaf with
  // no multipart around it.
  return parts.length === 1 ? parts[0]! : { ...leaf({ mimeType, filename: '', content: '' }), parts };
}

export function composeParts({ text, html, charset = 'UTF-8', attachments = [] }: MailContent): Part {
  const plain = leaf({ mimeType: 'text/plain', filename: '', content: text ?? '' }, charset);
  // The plain part is dropped only when there is HTML and no text. With neither, an empty plain
  // part stays, so the inner group has at least one part to return.
  const bodies = [
    ...(html === undefined || text !== undefined ? [plain] : []),
    ...(html === undefined ? [] : [leaf({ mimeType: 'text/html', filename: '', content: html }, 'UTF-8')]),
  ];
  const files = attachments.map((file) => leaf(file));
  return group('multipart/mixed', [group('multipart/alternative', bodies), ...files]);
}

/** Like Gmail, it hands headers on decoded. */
export function parseMime(source: string): Part {
  const end = source.indexOf('\r\n\r\n');
  if (end === -1) throw new Error('A part has no empty line after its headers');
  // A line that begins with a space or tab continues the header before it, so the split leaves it
  // attached.
  const headers = source
    .slice(0, end)
    .split(/\r\n(?![ \t])/)
    .map((line) => {
      const [, name, value = ''] = /^([!-9;-~]+):(.*)$/s.exec(line) ?? [];
      if (!name) throw new Error(`Not a header: ${line}`);
      return { name, value: decodeEncodedWords(value.replaceAll('\r\n', '').trim()) };
    });
  const body = source.slice(end + 4);
  const type = header({ headers }, 'Content-Type') || 'text/plain';
  const mimeType = type.split(';')[0]!.trim().toLowerCase();
  const filename = /filename="([^"]*)"/.exec(header({ headers }, 'Content-Disposition'))?.[1] ?? '';
  const boundary = /boundary="([^"]+)"/.exec(type)?.[1];
  if (!boundary) {
    const isBase64 = header({ headers }, 'Content-Transfer-Encoding') === 'base64';
    return { mimeType, filename, headers, bytes: Buffer.from(body, isBase64 ? 'base64' : 'utf8'), parts: [] };
  }
  // The added line break lets a boundary on the very first line of the body match like the later
  // ones.
  const pieces = `\r\n${body}`.split(`\r\n--${boundary}`);
  if (!pieces.at(-1)?.startsWith('--')) throw new Error('A multipart is never closed');
  // The first piece is what stands before the first boundary, and the last is the closing `--`.
  // Each piece between still begins with the line break that ended its boundary line, hence the
  // slice by two.
  const parts = pieces.slice(1, -1).map((piece) => parseMime(piece.slice(2)));
  return { mimeType, filename, headers, bytes: Buffer.alloc(0), parts };
}
