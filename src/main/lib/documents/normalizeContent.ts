import { createLogger } from '#main/log/index.ts';
import { type BlockDocument, isBlockNoteDocumentJson, parseDocumentJson } from '#shared/documents/index.ts';
import { markdownToDocument } from './markdownToDocument.ts';

const log = createLogger('documents');

/** A text as memory items store it, from markdown or from the JSON of a document. */
export function normalizeMemoryContent(content: string): { json: string; document: BlockDocument } {
  if (isBlockNoteDocumentJson(content)) {
    try {
      return { json: content, document: parseDocumentJson(content) };
    } catch (err) {
      log.warn({ err }, 'A stored document does not match the document schema; it is read as markdown');
    }
  }
  const document = markdownToDocument(content);
  return { json: JSON.stringify(document), document };
}

/** A text as knowledge documents store it, from markdown or from the JSON of a document. */
export const normalizeKnowledgeContent = (raw: string): string => normalizeMemoryContent(raw).json;
