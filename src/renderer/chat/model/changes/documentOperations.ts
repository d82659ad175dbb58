import { isRecord } from '#shared/isRecord.ts';

/** A change that an agent proposes to a document's blocks, as it was written by a model. */
export type DocumentOperation = Record<string, unknown> & { op: string };

/** The plain text of a block's inline content, which a model may also write as mere text. */
export function inlineText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((item: unknown) => {
      if (typeof item === 'string') return item;
      if (!isRecord(item)) return '';
      return typeof item.text === 'string' ? item.text : inlineText(item.content);
    })
    .join('');
}

const idsOf = ({ ids }: DocumentOperation): unknown[] => (Array.isArray(ids) ? ids : []);

/** The first block that the operations address. */
export const firstAnchorId = (operations: DocumentOperation[]): string | null =>
  operations
    .map((operation) =>
      operation.op === 'insert_blocks' ? operation.referenceId : (operation.id ?? idsOf(operation)[0]),
    )
    .find((id): id is string => typeof id === 'string' && id !== '') ?? null;
