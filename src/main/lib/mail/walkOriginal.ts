import { headerOf, partsOf, textsOf, type MessagePart } from './messagePart.ts';

export interface InlineImage {
  contentId: string;
  mimeType: string;
  size: number;
  /** In base64url; null when the bytes must be fetched. */
  data: string | null;
  attachmentId: string | null;
}

export interface Original {
  html: string;
  plain: string;
  inline: InlineImage[];
}

/** A message as its sender laid it out, with the images that its HTML shows. */
export function walkOriginal(payload: MessagePart | undefined): Original {
  const original: Original = { html: '', plain: '', inline: [], ...(payload && textsOf(payload)) };
  for (const part of payload ? partsOf(payload) : []) {
    const mimeType = part.mimeType?.toLowerCase() ?? '';
    const { data = null, attachmentId = null, size } = part.body ?? {};
    const contentId = headerOf(part, 'Content-ID').trim().replace(/^</, '').replace(/>$/, '');
    if (mimeType.startsWith('image/') && contentId && (data || attachmentId)) {
      original.inline.push({ contentId, mimeType, size: size ?? 0, data, attachmentId });
    }
  }
  return original;
}
