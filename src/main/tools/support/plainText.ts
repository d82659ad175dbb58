import { documentToMarkdownLossy, documentToPlainText, type BlockDocument } from '#shared/documents/index.ts';

/**
 * A stored text as it reads, whether it is kept as a block document or as markdown. Searches read thousands
 * of these, so a document is not checked against its schema; a broken one is read as it stands.
 */
const read =
  (toText: (document: BlockDocument) => string) =>
  (content: string, format: string | null): string => {
    if (format !== 'blocknote') return content;
    try {
      return toText(JSON.parse(content) as BlockDocument);
    } catch {
      return content;
    }
  };

export const plainTextOf = read(documentToPlainText);
export const markdownOf = read(documentToMarkdownLossy);

export const isGuideline = ({ folder }: { folder: string }): boolean => folder === 'Guidelines';
