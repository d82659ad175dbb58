import { decodeHTMLStrict } from 'entities';
import { decodeText } from '#shared/decodeText.ts';
import type { Extraction } from '../formats.ts';

/** What is never closed runs to the end, as in a browser; no pattern has to look at a text twice. */
export function extractHtml(bytes: Buffer): Extraction {
  const text = decodeText(bytes)
    .replace(/<!--[^]*?(?:-->|$)|<(script|style)(?=[\s/>])[^]*?(?:<\/\1\s*>|$)/gi, ' ')
    .replace(/<[a-z/!?][^<>]*>/gi, ' ');
  return { content: decodeHTMLStrict(text).replace(/\s+/g, ' ').trim() };
}
