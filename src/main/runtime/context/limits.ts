import { GET_ENTITY_TYPES } from '#main/tools/index.ts';

/** All in characters; about four make a token. */
export const TOTAL_CONTEXT_CHARS = 160_000;
export const CHARS_PER_TOKEN = 4;

export const LAYER_CAPS = {
  principles: 16_000,
  context_files: 48_000,
  guidelines: 24_000,
  artifacts: 24_000,
  skills: 32_000,
  tasks: 16_000,
  memory: 12_000,
  room: 40_000,
} as const;

/** One guideline, one skill, one memory. */
const MAX_CONTENT_CHARS = 12_000;
/** One document. */
export const MAX_ARTIFACT_CHARS = 3000;
export const MAX_SPREADSHEET_ROWS = 20;
/** So long a paper costs less in a prompt than the question with which an agent opens it. */
export const SHORT_PAPER_CHARS = 2000;
/** Rules and skills tell how the work is to be done, so more of them is given unasked. */
export const SHORT_RULE_CHARS = 4000;

/** A text cut to the length that one item may have, with a word on how to read the rest. */
export function truncate(text: string, entityType?: string, entityId?: string): string {
  if (text.length <= MAX_CONTENT_CHARS) return text;
  const isReadable = entityId && GET_ENTITY_TYPES.some((type) => type === entityType);
  return `${text.slice(0, MAX_CONTENT_CHARS)}\n${isReadable ? readOn(entityType, entityId) : '… (truncated)'}`;
}

export const readOn = (entityType: string | undefined, id: string): string =>
  `… (truncated — use get_entity with entityType="${entityType}" and id="${id}" to read the full content)`;
