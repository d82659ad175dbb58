/** Changes to a block document that name their blocks by id. */
import type { EditOperationName } from '#main/tools/index.ts';
import { type Block, type BlockDocument, DocumentSchema } from '#shared/documents/index.ts';
import {
  applyEach,
  DONE,
  type EditOperation,
  type EditResult,
  fieldText,
  type OperationOutcome,
  refused,
  unedited,
  unknownOperation,
} from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { childrenOf, coerceContent, materialize, validateEdited } from './newBlocks.ts';

/**
 * A handler changes `doc` in place and reports whether it did so. It must refuse before its first
 * change, as nothing undoes a half-done operation.
 */
type Handler = (doc: BlockDocument, operation: EditOperation) => OperationOutcome;

/**
 * `satisfies` makes the compiler ask for a handler for each block operation name. The Map keeps a
 * name such as "constructor" from finding something inherited from Object.
 */
const HANDLERS = new Map<string, Handler>(
  Object.entries({
    update_block: applyUpdate,
    insert_blocks: applyInsert,
    remove_blocks: applyRemove,
    replace_blocks: applyReplace,
    move_block: applyMove,
  } satisfies Record<EditOperationName<'blocks'>, Handler>),
);

export const NO_OPERATIONS = 'operations is required and must be a non-empty array';

/** Never throws. One invalid block voids the whole list. `others` are the operations that the caller takes as well. */
export function applyEditDocumentOperations(
  content: string,
  operations: unknown,
  others: readonly string[] = [],
): EditResult {
  if (!Array.isArray(operations) || operations.length === 0) return unedited(content, NO_OPERATIONS);
  const parsed = parseDocument(content);
  // Content that cannot be read goes back as it came, with the reason; no operation is tried on
  // it.
  if (parsed.errors.length > 0) return unedited(content, ...parsed.errors);

  // Handlers work on a copy because validateEdited is given the untouched document as well.
  const doc = structuredClone(parsed.doc);
  // Operations run in their order on the same copy, so a later one sees what the earlier ones did.
  // A refusal becomes an error and the rest still run.
  const { applied, errors } = applyEach(
    operations,
    (operation) =>
      HANDLERS.get(fieldText(operation.op))?.(doc, operation) ??
      unknownOperation(operation.op, [...HANDLERS.keys(), ...others]),
  );
  // Checked once after the whole list, not after each operation. A string is the reason why the
  // result is invalid, and it is put last among the errors, where editBlocks looks for it.
  const valid = validateEdited(doc, parsed.doc);
  if (typeof valid === 'string') return unedited(content, ...errors, valid);
  const newContent = JSON.stringify(valid);
  // The texts are compared as strings, so content that was stored with other spacing counts as
  // changed as soon as one operation applied.
  return { newContent, applied, errors, changed: applied > 0 && newContent !== content };
}

function parseDocument(content: string): { doc: BlockDocument; errors: string[] } {
  const empty: BlockDocument = { schemaVersion: 1, warnings: [], blocks: [] };
  if (content.trim() === '') return { doc: empty, errors: [] };
  try {
    // safeParse leaves `data` undefined where the shape is wrong, while JSON.parse throws on bad
    // syntax; the two cases give different messages.
    const doc = DocumentSchema.safeParse(JSON.parse(content)).data;
    if (doc) return { doc, errors: [] };
    return {
      doc: empty,
      errors: ['Document content does not conform to DocumentSchema. Top-level edits aborted.'],
    };
  } catch (error) {
    return { doc: empty, errors: [`Document content is not valid JSON: ${(error as Error).message}`] };
  }
}

/**
 * Searches depth first and returns the list that holds the block, so that callers can splice
 * nested blocks like top-level ones. The index holds only until that list changes.
 */
function findBlock(list: Block[], id: unknown): { block: Block; list: Block[]; index: number } | undefined {
  for (const [index, block] of list.entries()) {
    // The record check is needed because an earlier update may have put unchecked children such as
    // null into the tree.
    const found =
      isRecord(block) && block.id === id ? { block, list, index } : findBlock(childrenOf(block), id);
    if (found) return found;
  }
  return undefined;
}

/**
 * The block's children go with it, so their ids can no longer be found afterwards.
 */
function removeBlock(doc: BlockDocument, id: unknown): boolean {
  const found = findBlock(doc.blocks, id);
  found?.list.splice(found.index, 1);
  return found !== undefined;
}

/**
 * A missing or wrongly typed list counts as empty, which the handlers answer with a refusal
 * instead of an exception.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const noBlock = (op: string, id: unknown) => refused(`${op}: no block with id "${fieldText(id)}"`);
/**
 * Added to the reference's index: 0 puts the blocks in front of it, 1 behind it. Anything other
 * than "before", even nothing, means after.
 */
const offsetOf = ({ placement }: EditOperation): number => (placement === 'before' ? 0 : 1);

function applyUpdate(doc: BlockDocument, operation: EditOperation): OperationOutcome {
  const found = findBlock(doc.blocks, operation.id);
  if (!found) return noBlock('update_block', operation.id);
  const nested = isRecord(operation.block) ? operation.block : {};
  // Only these four fields are taken over, so an update cannot change the block's id.
  const changes = ['type', 'props', 'content', 'children'].flatMap((field) => {
    // A field may stand on the operation or inside its `block`, and the operation's own wins. Null
    // counts as not given, but an empty string is a value and does replace the content.
    const value = operation[field] ?? nested[field];
    if (value === undefined || value === null) return [];
    // A copy, since later operations change children in place.
    const copy =
      field === 'content' ? withTableLook(coerceContent(value), found.block) : structuredClone(value);
    return [[field, copy] as const];
  });
  if (changes.length === 0) {
    return refused(
      `update_block: op for "${found.block.id}" carried no changes. Provide at least one of type / props / content / children ` +
        '(top-level, e.g. `{ "op":"update_block", "id":"…", "content":[{ "type":"text", "text":"…", "styles":{} }] }`).',
    );
  }
  Object.assign(found.block, Object.fromEntries(changes));
  return DONE;
}

/** Whoever changes a table's cells gives only its rows: its header stays one, and its columns as wide as they were. */
function withTableLook(content: unknown, { content: before }: Block): unknown {
  // Only a table has content that is neither missing nor a list, so other blocks keep what was
  // given.
  if (!isRecord(content) || !before || Array.isArray(before)) return content;
  const { rows, ...look } = before;
  const [row] = listOf(content.rows);
  // Column settings fit only the same number of columns, judged by the first row. Three cells in
  // place of three keep the old look; two in place of three leave the content as given.
  if (!isRecord(row) || listOf(row.cells).length !== rows[0]?.cells.length) return content;
  // What was given comes last, so a header or width that the operation names itself wins over the
  // old one.
  return { ...look, ...content };
}

function applyInsert(doc: BlockDocument, operation: EditOperation): OperationOutcome {
  const blocks = materialize(listOf(operation.blocks), doc);
  if (blocks.length === 0) return refused('insert_blocks: blocks[] is required and non-empty');
  // Without a reference the blocks go to the top, whatever the placement says.
  if (!operation.referenceId) {
    doc.blocks.unshift(...blocks);
    return DONE;
  }
  const reference = findBlock(doc.blocks, operation.referenceId);
  if (!reference) return noBlock('insert_blocks', operation.referenceId);
  // The new blocks go into the reference's own list, so next to a nested block they become its
  // siblings.
  reference.list.splice(reference.index + offsetOf(operation), 0, ...blocks);
  return DONE;
}

function applyRemove(doc: BlockDocument, operation: EditOperation): OperationOutcome {
  const ids = listOf(operation.ids);
  if (ids.length === 0) return refused('remove_blocks: ids[] is required and non-empty');
  // The filter removes as it goes. For a block and then its child, the first removal takes both
  // and the second id is not found, yet the operation counts as done because one id was.
  const removed = ids.filter((id) => removeBlock(doc, id));
  return removed.length > 0
    ? DONE
    : refused(`remove_blocks: none of [${ids.map(fieldText).join(', ')}] were found`);
}

function applyReplace(doc: BlockDocument, operation: EditOperation): OperationOutcome {
  const [ids, blocks] = [listOf(operation.ids), listOf(operation.blocks)];
  if (ids.length === 0) return refused('replace_blocks: ids[] is required and non-empty');
  if (blocks.length === 0) return refused('replace_blocks: blocks[] is required and non-empty');
  // The first id decides where the new blocks go, even if it stands later in the document than the
  // others.
  let anchor = findBlock(doc.blocks, ids[0]);
  if (!anchor) return refused(`replace_blocks: anchor id "${fieldText(ids[0])}" not found`);

  for (const id of ids.slice(1)) {
    // An id that is already gone is skipped. The anchor's own id, if repeated, finds itself here
    // and so is not removed too early.
    const further = findBlock(doc.blocks, id);
    // A block that holds the anchor would take the new blocks with it, so it gives them its own place.
    if (further && findBlock([further.block], anchor.block.id)) anchor = further;
    else removeBlock(doc, id);
  }
  // Looked up again, since removing the others may have shifted it. With blocks a, b, d and the
  // ids d, a, the anchor d moves from 2 to 1 once a is out.
  const index = anchor.list.indexOf(anchor.block);
  anchor.list.splice(index, 1);
  anchor.list.splice(index, 0, ...materialize(blocks, doc));
  return DONE;
}

function applyMove(doc: BlockDocument, operation: EditOperation): OperationOutcome {
  const { id, referenceId } = operation;
  if (id === referenceId) return refused('move_block: id and referenceId cannot be the same');
  const moved = findBlock(doc.blocks, id);
  if (!moved) return noBlock('move_block', id);
  const reference = findBlock(doc.blocks, referenceId);
  if (!reference) return noBlock('move_block', referenceId);
  // Such a move would cut the branch out of the document together with its own target.
  if (findBlock(childrenOf(moved.block), referenceId)) {
    return refused('move_block: cannot move a block under its own descendant');
  }
  moved.list.splice(moved.index, 1);
  // The reference's index is read after the removal. Moving a behind d in a, b, d: d slides from 2
  // to 1, the offset adds 1, and a goes in at 2, the end.
  reference.list.splice(reference.list.indexOf(reference.block) + offsetOf(operation), 0, moved.block);
  return DONE;
}

/**
 * One line for each operation, in their order, told from the request alone: it does not know
 * whether an operation applied.
 */
export const describeOperations = (operations: readonly unknown[]): string =>
  operations.map((operation) => `• ${describe(isRecord(operation) ? operation : {})}`).join('\n');

function describe({ op, id, ids, blocks, referenceId, placement }: EditOperation): string {
  // Falls back to "after" just as offsetOf does, so the line tells what the handler does.
  const place = `${fieldText(placement) || 'after'} ${fieldText(referenceId)}`;
  switch (fieldText(op)) {
    case 'update_block':
      return `Update block ${fieldText(id)}`;
    case 'insert_blocks':
      return `Insert ${listOf(blocks).length} block(s) ${referenceId ? place : 'at top'}`;
    case 'remove_blocks':
      return `Remove ${listOf(ids).length} block(s)`;
    case 'replace_blocks':
      return `Replace ${listOf(ids).length} block(s) with ${listOf(blocks).length} new block(s)`;
    case 'move_block':
      return `Move block ${fieldText(id)} ${place}`;
    default:
      // Operations by quoted text have no case of their own and are shown by their bare name.
      return fieldText(op);
  }
}
