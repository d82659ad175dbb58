/** Putting proposals into the editor and taking them out, without a trace in the text or in its undo steps. */
import type { Editor } from '../editor/editorSchema.ts';
import { isAiBlockType } from '../editor/storedBlocks.ts';

export type LiveBlock = Editor['document'][number];
export type NewBlock = Parameters<Editor['insertBlocks']>[0][number];

export const flatten = (blocks: LiveBlock[]): LiveBlock[] =>
  blocks.flatMap((block) => [block, ...flatten(block.children)]);

/** The top-level block that is this one or holds it. */
export const outermost = (editor: Editor, id: string | null): LiveBlock | undefined =>
  editor.document.find((block) => flatten([block]).some((inner) => inner.id === id));

export function withoutUndo(editor: Editor, change: () => void): void {
  editor.transact((tr) => {
    tr.setMeta('addToHistory', false);
    change();
  });
}

export function removeTransient(editor: Editor, isUnwanted: (block: LiveBlock) => boolean): void {
  const unwanted = flatten(editor.document).filter(isUnwanted);
  if (unwanted.length === 0) return;
  withoutUndo(editor, () => {
    // The cursor needs a place.
    const isAll = editor.document.every((block) => unwanted.includes(block));
    editor.replaceBlocks(unwanted, isAll ? [{ type: 'paragraph' }] : []);
  });
}

/** Refuses an edit that would hang a block under a proposal: it would be left out of the text along with it. */
export const keepProposalsChildless = (editor: Editor): (() => void) =>
  editor.onBeforeChange(({ tr }) => {
    let isFine = true;
    if (!tr.docChanged) return true;
    tr.doc.descendants((node) => {
      if (node.childCount > 1 && isAiBlockType(node.firstChild?.type.name ?? '')) isFine = false;
      return isFine && !node.isTextblock;
    });
    return isFine;
  });

const SCROLL_DELAY_MS = 50;

const elementOf = (editor: Editor, id: string) =>
  editor.domElement?.querySelector(`[data-id="${CSS.escape(id)}"]`);

export function scrollToBlock(editor: Editor, id: string, block: ScrollLogicalPosition = 'center'): void {
  setTimeout(() => elementOf(editor, id)?.scrollIntoView({ behavior: 'smooth', block }), SCROLL_DELAY_MS);
}
