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

/** Gmail's base64url as text. Bytes that are no UTF-8 become replacement characters. */
export const decodeBody = (data: string | null | undefined): string =>
  Buffer.from(data ?? '', 'base64url').toString('utf8');
