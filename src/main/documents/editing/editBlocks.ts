/*
 * Runs a mixed list of operations by cutting it into stretches of one sort and handing each
 * stretch to the engine for that sort. The content travels between them as a JSON string, so each
 * stretch works on the result of the one before, while errors and counts add up in one total.
 */
import { type BlockDocument, parseDocumentJson } from '#shared/documents/index.ts';
import { type EditResult, unedited } from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { applyEditDocumentOperations, NO_OPERATIONS } from './blockOperations.ts';
import { INVALID_RESULT } from './newBlocks.ts';
import { applyTextEditOperations, TEXT_OPS } from './textOperations.ts';

const quotesText = (operation: unknown): boolean =>
  isRecord(operation) && TEXT_OPS.some((op) => op === operation.op);

/** A list that mixes operations by id with operations by quoted text, in the order in which it was written. */
export function editBlocks(doc: BlockDocument, operations: unknown): EditResult {
  const content = JSON.stringify(doc);
  if (!Array.isArray(operations) || operations.length === 0) return unedited(content, NO_OPERATIONS);

  // Only neighbours are joined, which keeps the written order: delete, insert_blocks,
  // remove_blocks, replace gives three stretches of 1, 2 and 1.
  const stretches: unknown[][] = [];
  for (const operation of operations) {
    const last = stretches.at(-1);
    if (last && quotesText(last[0]) === quotesText(operation)) last.push(operation);
    else stretches.push([operation]);
  }

  const total = unedited(content);
  for (const stretch of stretches) {
    const { newContent, applied, errors } = quotesText(stretch[0])
      ? applyQuoted(total.newContent, stretch)
      : applyEditDocumentOperations(total.newContent, stretch, TEXT_OPS);
    total.errors.push(...errors);
    // A result that fails the schema voids the earlier stretches too, so the original content is
    // returned.
    if (errors.at(-1)?.startsWith(INVALID_RESULT)) return unedited(content, ...total.errors);
    total.newContent = newContent;
    total.applied += applied;
  }
  return { ...total, changed: total.applied > 0 && total.newContent !== content };
}

function applyQuoted(content: string, operations: unknown[]): EditResult {
  const { doc, ...result } = applyTextEditOperations(parseDocumentJson(content), operations);
  return { ...result, newContent: JSON.stringify(doc) };
}
