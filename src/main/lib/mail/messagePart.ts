import { decodeMailText } from '#shared/email/charsets.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';

/** One MIME part of a message, as Gmail describes it. */
export interface MessagePart {
  mimeType?: string | null;
  filename?: string | null;
  headers?: { name?: string | null; value?: string | null }[];
  body?: { data?: string | null; attachmentId?: string | null; size?: number | null };
  parts?: MessagePart[];
}

/** A header's value, whatever the case of its name; empty without one. */
export const headerOf = (part: MessagePart | undefined, name: string): string =>
  part?.headers?.find((header) => header.name?.toLowerCase() === name.toLowerCase())?.value ?? '';

/** A part before its children, in the order in which a reader meets them. */
export function* partsOf(part: MessagePart): Generator<MessagePart> {
  yield part;
  for (const child of part.parts ?? []) yield* partsOf(child);
}

/** The charset that a part declares; empty without one. */
export const charsetOf = (part: MessagePart): string =>
  /;\s*charset\s*=\s*["']?([\w.:-]+)/i.exec(headerOf(part, 'Content-Type'))?.[1] ?? '';

/** Gmail's base64url as text: UTF-8, else the declared charset. What is neither gets replacement characters. */
export const decodeBody = (data: string | null | undefined, charset = ''): string =>
  decodeMailText(Buffer.from(data ?? '', 'base64url'), charset);

const isAlternative = ({ mimeType }: MessagePart): boolean =>
  mimeType?.toLowerCase() === 'multipart/alternative';

/**
 * What the writer wrote, as text and as HTML. A mail program that places a file inside the text sends what follows it
 * as a part of its own; the parts of an alternative say the same thing twice.
 */
export function textsOf(part: MessagePart): { plain: string; html: string } {
  const { filename, body, parts = [] } = part;
  const type = part.mimeType?.toLowerCase() ?? '';
  if (parts.length === 0) {
    const text = !filename && body?.data ? decodeBody(body.data, charsetOf(part)) : '';
    return { plain: type === 'text/plain' ? text : '', html: type === 'text/html' ? text : '' };
  }
  // A mail that is attached is somebody else's, unless it is all there is.
  const own = parts.filter(({ mimeType }) => !mimeType?.toLowerCase().startsWith('message/'));
  const written = own.map(textsOf);
  const found = written.some((it) => it.plain || it.html) ? written : parts.map(textsOf);
  const html = found.map((it) => it.html).filter(Boolean);
  if (isAlternative(part)) return { plain: found.find((it) => it.plain)?.plain ?? '', html: html[0] ?? '' };
  // A mailing list puts its plain footer below a mail that is HTML alone: the footer is not the mail.
  const lastPlain = found.findLastIndex((it) => it.plain);
  const plain = found.map((it, at) => it.plain || (at < lastPlain ? htmlToText(it.html) : ''));
  return { plain: plain.filter(Boolean).join('\n\n'), html: html.join('\n') };
}
