/** Changes that quote the passage that they mean, and alter as little around it as they can. */
import { markdownToDocument } from '#main/lib/index.ts';
import { EDIT_OPERATIONS, type EditOperationName } from '#main/tools/index.ts';
import { type Block, type BlockDocument, blockSelfText } from '#shared/documents/index.ts';
import {
  applyEach,
  DONE,
  type EditOperation,
  type EditResult,
  type OperationOutcome,
  refused,
  unknownOperation,
} from '#shared/editResult.ts';
import { ambiguous, fuzzyFind, locate, notFound, type Span } from './locate.ts';
import { validateEdited } from './newBlocks.ts';
import { replaceInlineRange } from './replaceInlineRange.ts';

export const TEXT_OPS = Object.keys(EDIT_OPERATIONS.passages) as EditOperationName<'passages'>[];

/**
 * An operation after the checks: the passage is not empty, and the content is a text, empty for a
 * deletion.
 */
interface TextOperation {
  op: (typeof TEXT_OPS)[number];
  find: string;
  content: string;
}

/** A block that has text, and where that stands in the document's flat text. */
interface Entry extends Span {
  block: Block;
  /**
   * The very list that holds the block, so splicing it changes the document. The index is good
   * only until that list changes.
   */
  list: Block[];
  index: number;
  text: string;
}

/**
 * Wraps the work of one operation in the checks that blocks and plain text share, so what it wraps
 * needn't test the fields again.
 */
const checked =
  (apply: (operation: TextOperation) => OperationOutcome) =>
  ({ op: name, find, content }: EditOperation): OperationOutcome => {
    const op = TEXT_OPS.find((known) => known === name);
    if (!op) return unknownOperation(name, TEXT_OPS);
    if (typeof find !== 'string' || find === '') return refused(`${op}: "find" is required`);
    const text = typeof content === 'string' ? content : undefined;
    if (op === 'replace' && text === undefined) {
      return refused('replace: "content" is required (use "" to delete the matched text)');
    }
    if (op.startsWith('insert') && !text)
      return refused(`${op}: "content" is required and must be non-empty`);
    return apply({ op, find, content: text ?? '' });
  };

/** Works on a copy, and never throws. */
export function applyTextEditOperations(
  given: BlockDocument,
  operations: readonly unknown[],
): Omit<EditResult, 'newContent'> & { doc: BlockDocument } {
  // Serves as the source of the copy and, at the end, as the measure of whether anything changed.
  const before = JSON.stringify(given);
  const doc = JSON.parse(before) as BlockDocument;
  const { applied, errors } = applyEach(
    operations,
    checked((operation) => {
      try {
        return applyOne(doc, operation);
      } catch (error) {
        // Only the conversion of markdown throws, and it does so before anything is changed.
        return refused(`${operation.op}: the new text could not be read as markdown (${String(error)})`);
      }
    }),
  );
  // The document is checked as a whole after all operations. If it fails, the given one comes back
  // and none counts as applied, even those that had succeeded.
  const valid = validateEdited(doc, given);
  if (typeof valid === 'string')
    return { doc: given, applied: 0, errors: [...errors, valid], changed: false };
  return { doc: valid, applied, errors, changed: applied > 0 && JSON.stringify(valid) !== before };
}

/** The same operations on a text without blocks, such as the source of a web page. */
export function applyPlainTextOperations(given: string, operations: readonly unknown[]): EditResult {
  let text = given;
  const { applied, errors } = applyEach(
    operations,
    checked(({ op, find, content }) => {
      // Two parts mean that the exact passage occurs once. None or several go to the looser
      // search, whose count decides below.
      const found = text.split(find).length === 2 ? { match: find, count: 1 } : fuzzyFind(text, find);
      if (!found) return refused(notFound(find));
      const { match, count } = found;
      if (count > 1) return refused(`${ambiguous(find, count)}.`);
      // An insertion puts the matched passage back beside the new text; for a replacement or
      // deletion both stay empty and the passage goes.
      const [head, tail] = [op === 'insert_after' ? match : '', op === 'insert_before' ? match : ''];
      // A function, because in a replacement string signs such as "$&" in the content would be
      // read as patterns.
      text = text.replace(match, () => head + content + tail);
      return DONE;
    }),
  );
  return { newContent: text, applied, errors, changed: text !== given };
}

function indexProjection(doc: BlockDocument): { entries: Entry[]; text: string } {
  const entries: Entry[] = [];
  const walk = (list: Block[]) => {
    for (const [index, block] of list.entries()) {
      const text = blockSelfText(block);
      // Leaves one place for the line break between blocks. "ab" and "cde" stand at 0 to 2 and 3
      // to 6 in "ab\ncde".
      const start = (entries.at(-1)?.end ?? -1) + 1;
      // A block without text gets no entry and no line break, but its children are still walked.
      if (text !== '') entries.push({ block, list, index, text, start, end: start + text.length });
      walk(block.children);
    }
  };
  walk(doc.blocks);
  return { entries, text: entries.map(({ text }) => text).join('\n') };
}

const markdownToBlocks = (markdown: string): Block[] =>
  markdown.trim() === '' ? [] : markdownToDocument(markdown).blocks;

function applyOne(doc: BlockDocument, { op, find, content }: TextOperation): OperationOutcome {
  // Built anew for each operation, since the one before may have moved blocks and shifted places.
  const { entries, text } = indexProjection(doc);
  if (entries.length === 0)
    return refused(`Document is empty — nothing to match "${find.slice(0, 60)}" against.`);
  const match = locate(text, find);
  if (typeof match === 'string') return refused(match);
  // The end is exclusive, so a block that the match only touches isn't covered.
  const covered = entries.filter(({ start, end }) => start < match.end && end > match.start);
  const [first, last] = [covered[0], covered.at(-1)];
  if (!first || !last) return refused(notFound(find));

  // A match may take in the line break that joins two blocks.
  const from = Math.max(0, match.start - first.start);
  // For "ab\ncde" and a match from 1 to 4, from is 1 and to is 1: "a" and "de" remain.
  const to = Math.min(last.text.length, match.end - last.start);
  // In code a line break is text like any other, and markdown would make prose of it.
  const staysInline = first === last && (!content.includes('\n') || first.block.type === 'codeBlock');
  // Tries the change within the first block's runs, and tells whether it was made. It is not when
  // the content needs blocks of its own, the block holds no list of runs, or the range would cut a
  // link. An empty list of runs still counts as made.
  const splice = (start: number, end: number): boolean => {
    const { block } = first;
    const runs =
      staysInline && Array.isArray(block.content) && replaceInlineRange(block.content, start, end, content);
    if (runs) block.content = runs;
    return Boolean(runs);
  };

  if (op === 'insert_after' || op === 'insert_before') {
    // New text goes after the end of the last covered block's part of the match, or before the
    // start of the first's. If it can't go inline, it becomes blocks beside that block.
    const [anchor, point, offset] = op === 'insert_after' ? [last, to, 1] : [first, from, 0];
    if (splice(point, point)) return DONE;
    const blocks = markdownToBlocks(content);
    if (blocks.length === 0) return refused(`${op}: content is required`);
    anchor.list.splice(anchor.index + offset, 0, ...blocks);
    return DONE;
  }

  // Deleting all of a block's text takes the block away too, rather than leaving it empty, and its
  // children move up into its place.
  if (staysInline && op === 'delete' && to - from === first.text.length) {
    first.list.splice(first.index, 1, ...first.block.children);
    return DONE;
  }
  if (splice(from, to)) return DONE;

  // The replacement below cuts one stretch out of a single list, so blocks from different levels
  // can't go together.
  if (covered.some(({ list }) => list !== first.list)) {
    return refused(
      `${op}: the match spans nested blocks. Target a single block, or use id-addressed operations (replace_blocks) instead.`,
    );
  }
  // What the match left of the first and last block is joined to the new content and read as
  // markdown together.
  const blocks = markdownToBlocks(first.text.slice(0, from) + content + last.text.slice(to));
  const count = last.index - first.index + 1;
  // Whoever quotes a block has not quoted what hangs below it.
  const children = first.list.slice(first.index, first.index + count).flatMap((block) => block.children);
  // The children go under the last new block. If there is none, they take the place of the removed
  // blocks themselves.
  (blocks.at(-1)?.children ?? blocks).push(...children);
  first.list.splice(first.index, count, ...blocks);
  return DONE;
}
