import { isBlockNoteDocumentJson, numberedTextOf } from '#shared/documents/index.ts';

/** A stored text as it reads, whether it is kept as a block document or as markdown. */
export const storedText = (text: string | null | undefined): string =>
  text ? numberedTextOf(text, isBlockNoteDocumentJson(text) ? 'blocknote' : null) : '';

/** One line of a text, for a list. */
export const excerpt = (text: string, length: number): string =>
  text
    .slice(0, length)
    .replaceAll(/\s*\n\s*/g, ' ')
    .trim();
