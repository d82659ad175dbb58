import { documentToPlainText, parseDocumentJson } from '#shared/documents/index.ts';

/**
 * The SQL function `blocknote_to_text(content, format)`, which triggers and queries call to search
 * in stored documents. It never throws: a text that does not parse is searched as it stands.
 */
export function blocknoteToText(content: unknown, format: unknown): string {
  if (typeof content !== 'string') return '';
  if (format !== 'blocknote') return content;
  try {
    return documentToPlainText(parseDocumentJson(content));
  } catch {
    return content;
  }
}
