import { isRecord } from '#shared/isRecord.ts';
import { inlineText, type DocumentOperation } from '../../model/changes/documentOperations.ts';
import { isSlideEditArgs } from './slideOperations.ts';

type Args = Record<string, unknown>;

/** A request's changes to the blocks of a document. */
export interface DocumentEdit {
  operations: DocumentOperation[];
  summary?: string;
  artifactId?: string;
}

const isOperation = (value: unknown): value is DocumentOperation =>
  isRecord(value) && typeof value.op === 'string';

/** Undefined for a request that changes no document's blocks. */
export function documentEditOf(toolName: string, args: Args): DocumentEdit | undefined {
  if (toolName !== 'edit' || !isRecord(args.patch) || isSlideEditArgs(toolName, args)) return undefined;
  const { operations, summary, artifactId } = args.patch;
  // A card must not leave out what it can't read.
  if (!Array.isArray(operations) || !operations.every(isOperation)) return undefined;
  return {
    operations,
    ...(typeof summary === 'string' && { summary }),
    ...(typeof artifactId === 'string' && { artifactId }),
  };
}

/** The text that each block of a stored document has now, by id. Empty for content that can't be read. */
export function oldTextMapFromContent(content: string): Map<string, string> {
  const texts = new Map<string, string>();
  const visit = (blocks: unknown): void => {
    if (!Array.isArray(blocks)) return;
    for (const block of blocks.filter(isRecord)) {
      if (typeof block.id === 'string') texts.set(block.id, inlineText(block.content));
      visit(block.children);
    }
  };
  try {
    const parsed: unknown = JSON.parse(content);
    visit(isRecord(parsed) ? parsed.blocks : parsed);
  } catch {
    // Then every change shows only its new text.
  }
  return texts;
}
