import type { EntityType } from '../graph/entities.ts';

export const MAX_BODY_CHARS = 6000;
const MAX_NAME_CHARS = 200;

/** Tools, and the kinds of company facts, are not for a model's page to create. */
export const WIKI_TYPES = [
  'person',
  'organization',
  'project',
  'product',
  'decision',
  'concept',
  'topic',
  'other',
] as const;

const SYNONYMS = new Map<string, EntityType>([
  ['organisation', 'organization'],
  ['company', 'organization'],
  ['customer', 'organization'],
  ['supplier', 'organization'],
  ['people', 'person'],
  ['service', 'product'],
]);

export interface ParsedPage {
  name: string;
  type: EntityType;
  body: string;
}

function coerceWikiType(text: string): EntityType {
  const word = text.toLowerCase();
  return WIKI_TYPES.find((type) => type === word) ?? SYNONYMS.get(word) ?? 'other';
}

/** The well-formed blocks of a model's answer, in their order. */
export function parsePages(answer: string): ParsedPage[] {
  return answer
    .split(/^---ENTITY---[ \t]*$/m)
    .slice(1)
    .flatMap((block) => {
      const headerEnd = block.indexOf('\n---');
      // A block that ends with its header has no body.
      if (headerEnd === -1 || block.startsWith('\n---END---', headerEnd)) return [];
      const header = block.slice(0, headerEnd);
      const name = /name:(.*)/i.exec(header)?.[1]?.trim().slice(0, MAX_NAME_CHARS);
      const type = coerceWikiType(/type:(.*)/i.exec(header)?.[1]?.trim() ?? '');
      const [body = ''] = block.slice(headerEnd + '\n---'.length).split('---END---');
      return name && body.trim() ? [{ name, type, body: body.trim().slice(0, MAX_BODY_CHARS) }] : [];
    });
}
