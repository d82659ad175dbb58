/** From a stored text to the blocks in the editor. */
import { BlockNoteEditor, blockToNode, HTMLToBlocks, markdownToHTML } from '@blocknote/core';
import {
  type Block,
  convertMarkdown,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import type { Editor } from './editorSchema.ts';
import { isAiBlockType } from './storedBlocks.ts';

type EditorBlock = Parameters<Editor['insertBlocks']>[0][number];
type Node = Editor['prosemirrorState']['doc'];

export function markdownToBlocks(markdown: string): Block[] {
  const { pmSchema } = BlockNoteEditor.create();
  return convertMarkdown(markdown, {
    markdownToHtml: markdownToHTML,
    htmlToBlocks: (html) => HTMLToBlocks(html, pmSchema),
  }).blocks;
}

/** Never none, since the cursor needs a place. Throws for a damaged document. */
export function readBlocks(content: string): EditorBlock[] {
  const blocks = isBlockNoteDocumentJson(content)
    ? parseDocumentJson(content).blocks
    : markdownToBlocks(content);
  return blocks.length > 0 ? (blocks as EditorBlock[]) : [{ type: 'paragraph' }];
}

/**
 * Shows what somebody else wrote. Only the blocks that differ are replaced, so the cursor, the scroll position
 * and the undo steps elsewhere stay, and so do proposals. Throws, before any change, for blocks it cannot show.
 */
export function showOutsideContent(editor: Editor, content: string): void {
  const stored = readBlocks(content).map((block) => blockToNode(block, editor.pmSchema));
  const { doc, selection } = editor.prosemirrorState;
  const shown = doc.firstChild?.content.content ?? [];
  const wanted = withProposals(stored, shown);
  for (const node of wanted) node.check();

  const shortest = Math.min(shown.length, wanted.length);
  const isSame = (a: Node | undefined, b: Node | undefined) => a !== undefined && b !== undefined && a.eq(b);
  let [head, tail] = [0, 0];
  while (head < shortest && isSame(shown[head], wanted[head])) head++;
  while (head + tail < shortest && isSame(shown.at(-1 - tail), wanted.at(-1 - tail))) tail++;
  if (head === shown.length && head === wanted.length) return;

  const endOf = (count: number) => shown.slice(0, count).reduce((sum, node) => sum + node.nodeSize, 1);
  const [from, to] = [endOf(head), endOf(shown.length - tail)];
  editor.transact((tr) => {
    tr.replaceWith(from, to, wanted.slice(head, wanted.length - tail));
    if (selection.to <= from || selection.from >= to) return;
    const [anchor, end] = [selection.anchor, selection.head].map((place) => samePlace(doc, place, tr.doc));
    if (anchor === undefined || end === undefined) return;
    // The editor does not export its selection classes.
    const selections = Object.getPrototypeOf(selection.constructor) as SelectionReader<typeof selection>;
    tr.setSelection(selections.fromJSON(tr.doc, { type: 'text', anchor, head: end }));
  });
}

interface SelectionReader<Selection> {
  fromJSON: (doc: Node, json: object) => Selection;
}

/** Each proposal stays before the first block behind it that is still there. */
function withProposals(stored: Node[], shown: readonly Node[]): Node[] {
  const wanted = [...stored];
  let place = wanted.length;
  for (const node of shown.toReversed()) {
    if (isAiBlockType(node.firstChild?.type.name ?? '')) {
      wanted.splice(place, 0, node);
    } else {
      const index = wanted.findIndex(({ attrs }) => attrs.id === node.attrs.id);
      if (index >= 0) place = index;
    }
  }
  return wanted;
}

/** As far into the same block as before, or at its end. */
function samePlace(before: Node, position: number, after: Node): number | undefined {
  const at = before.resolve(position);
  if (!at.parent.isTextblock) return undefined;
  const blockId: unknown = at.node(-1).attrs.id;
  let place: number | undefined;
  after.descendants((node, start) => {
    if (blockId !== undefined && node.attrs.id === blockId && node.firstChild?.isTextblock) {
      place = start + 2 + Math.min(at.parentOffset, node.firstChild.content.size);
    }
    return place === undefined;
  });
  return place;
}
