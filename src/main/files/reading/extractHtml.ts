import { decodeText } from '#shared/decodeText.ts';
import type { Extraction } from '../formats.ts';

const ENTITIES: Record<string, string> = { nbsp: ' ', lt: '<', gt: '>', quot: '"', amp: '&' };

/** What is never closed runs to the end, as in a browser; no pattern has to look at a text twice. */
export function extractHtml(bytes: Buffer): Extraction {
  const content = decodeText(bytes)
    .replace(/<!--[^]*?(?:-->|$)|<(script|style)(?=[\s/>])[^]*?(?:<\/\1\s*>|$)/gi, ' ')
    .replace(/<[a-z/!?][^<>]*>/gi, ' ')
    .replace(/&(nbsp|lt|gt|quot|amp);/g, (entity, name: string) => ENTITIES[name] ?? entity)
    .replace(/\s+/g, ' ')
    .trim();
  return { content };
}
