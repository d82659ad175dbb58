import { isDeepStrictEqual } from 'node:util';
import { normalizeKnowledgeContent, ServiceError } from '#main/lib/index.ts';
import {
  type Block,
  type BlockDocument,
  DocumentSchema,
  parseDocumentJson,
} from '#shared/documents/index.ts';

/** Content that cannot be stored as a knowledge document. Nothing was written. */
export class InvalidKnowledgeContentError extends ServiceError {
  constructor(message: string, options?: ErrorOptions) {
    super('BAD_REQUEST', message, options);
  }
}

export interface StoredContent {
  content: string;
  contentFormat: string | null;
}

/** By its first key, since a damaged document does not parse. */
const intendsToBeDocumentJson = (text: string): boolean =>
  /^\s*\{\s*["']?(?:schemaVersion|blocks)\b/.test(text) ||
  (/^\s*\{\s*"/.test(text) && /"schemaVersion"\s*:/.test(text) && /"blocks"\s*:/.test(text));

/** The JSON that is stored for a document, its JSON or markdown. Broken JSON is never kept as prose. */
export function toStoredKnowledgeContent(content: BlockDocument | string): string {
  if (typeof content !== 'string') {
    const parsed = DocumentSchema.safeParse(content);
    if (parsed.success) return JSON.stringify(parsed.data);
    const issues = parsed.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
    throw new InvalidKnowledgeContentError(`Document failed schema validation: ${issues.join('; ')}`);
  }
  const isJson = intendsToBeDocumentJson(content);
  const json = isJson ? content : normalizeKnowledgeContent(content);
  try {
    return JSON.stringify(parseDocumentJson(json));
  } catch (cause) {
    const problem = cause instanceof Error ? cause.message : String(cause);
    throw new InvalidKnowledgeContentError(
      isJson
        ? `The content looks like block-document JSON but is not valid (${problem}). It is refused rather than stored as prose. Edit the document through id-addressed block operations rather than by editing the stored JSON as a string.`
        : `normalizeKnowledgeContent produced invalid document JSON: ${problem}`,
      { cause },
    );
  }
}

export const EMPTY_CONTENT: StoredContent = { content: '', contentFormat: 'markdown' };

/** The content columns of a new document. */
export const contentColumns = (content: BlockDocument | string = ''): StoredContent =>
  content === '' ? EMPTY_CONTENT : { content: toStoredKnowledgeContent(content), contentFormat: 'blocknote' };

/** The blocks of any stored content. What is no valid document is read as markdown. */
export const storedBlocks = ({ content }: StoredContent): Block[] =>
  content === '' ? [] : parseDocumentJson(normalizeKnowledgeContent(content)).blocks;

/**
 * Whether two contents have the same text, styles and structure. Every conversion gives blocks new ids, and
 * the editor adds an empty paragraph at the end: neither is a change.
 */
export function isSameContent(a: StoredContent, b: StoredContent): boolean {
  const withoutIds = (block: Block): object => ({
    ...block,
    id: '',
    children: block.children.map(withoutIds),
  });
  const shape = (stored: StoredContent) => {
    const blocks = storedBlocks(stored);
    return blocks.slice(0, blocks.findLastIndex((block) => !isBlank(block)) + 1).map(withoutIds);
  };
  return a.content === b.content || isDeepStrictEqual(shape(a), shape(b));
}

export const isBlank = ({ type, content = [], children }: Block): boolean =>
  type === 'paragraph' && Array.isArray(content) && content.length === 0 && children.length === 0;
