import { parseDocumentJson } from './json.ts';
import { separatedMarkdown } from './markdown.ts';
import { documentToNumberedText, documentToPlainText } from './plainText.ts';
import type { BlockDocument } from './schema.ts';

/** Searches read thousands of documents, so the schema is asked only for one that lacks its defaults. */
const PARSERS = [(json: string) => JSON.parse(json) as BlockDocument, parseDocumentJson];

/** A stored text as it reads, whether it is kept as a block document or as markdown. */
const read =
  (toText: (document: BlockDocument) => string) =>
  (content: string, format: string | null): string => {
    for (const parse of format === 'blocknote' ? PARSERS : []) {
      try {
        return toText(parse(content));
      } catch {
        // A broken document is read as it stands.
      }
    }
    return content;
  };

export const plainTextOf = read(documentToPlainText);
export const numberedTextOf = read(documentToNumberedText);
/** Paragraph by paragraph, so that it can be saved back as it was read. */
export const markdownOf = read((document) => separatedMarkdown(document).trim());

/** The same for a value from anywhere, whose format may be missing. */
export const projectStoredContent = ({ content, format }: { content: string; format?: unknown }): string =>
  plainTextOf(content, typeof format === 'string' ? format : null);
