import { GET_ENTITY_TYPES } from '#main/tools/index.ts';
import { MAX_CONTENT_CHARS } from './limits.ts';

/** A text cut to the length that one item may have, with a word on how to read the rest. */
export function truncate(text: string, entityType?: string, entityId?: string): string {
  if (text.length <= MAX_CONTENT_CHARS) return text;
  const isReadable = entityId && GET_ENTITY_TYPES.some((type) => type === entityType);
  return `${text.slice(0, MAX_CONTENT_CHARS)}\n${isReadable ? readOn(entityType, entityId) : '… (truncated)'}`;
}

export const readOn = (entityType: string | undefined, id: string): string =>
  `… (truncated — use get_entity with entityType="${entityType}" and id="${id}" to read the full content)`;
