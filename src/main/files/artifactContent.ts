import { normalizeKnowledgeContent } from '#main/lib/index.ts';

const PROSE_TYPES = new Set(['document', 'report', 'note', 'draft', 'email_draft']);

interface DocumentKind {
  type: string;
  fileFormat?: string | null | undefined;
  docxMode?: string | null | undefined;
}

/**
 * Whether a document is stored as a block document; agrees with the content migration at start-up. A Word file
 * without a mode keeps its markdown, as in file mode: the file is what counts.
 */
export function isBlockNoteArtifact({ type, fileFormat, docxMode }: DocumentKind): boolean {
  if (fileFormat === 'docx' && docxMode === 'tiptap') return true;
  return PROSE_TYPES.has(type) && (!fileFormat || (fileFormat === 'docx' && docxMode === 'markdown'));
}

/** The JSON of a block document, from such JSON or from markdown. */
export const normalizeArtifactContent = (content: string): string => normalizeKnowledgeContent(content);

/** The stored form of a new document's text. */
export function prepareArtifactContent(document: DocumentKind & { content: string }): {
  content: string;
  contentFormat: 'blocknote' | 'markdown';
} {
  return isBlockNoteArtifact(document)
    ? { content: normalizeArtifactContent(document.content), contentFormat: 'blocknote' }
    : { content: document.content, contentFormat: 'markdown' };
}
