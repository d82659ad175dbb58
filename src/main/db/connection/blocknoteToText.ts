import { projectStoredContent } from '#shared/documents/index.ts';

/**
 * The SQL function `blocknote_to_text(content, format)`, which triggers and queries call to search
 * in stored documents. It never throws: a text that does not parse is searched as it stands.
 */
export const blocknoteToText = (content: unknown, format: unknown): string =>
  typeof content === 'string' ? projectStoredContent({ content, format }) : '';
