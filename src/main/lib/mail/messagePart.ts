import { decodeMailText } from '#shared/email/charsets.ts';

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
