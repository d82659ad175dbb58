/** The life of a ghost block: asking, waiting, filled or failed, accepting. */
import { toast } from 'sonner';
import { type Block, BlockSchema, blockSelfText, inlineContentToMarkdown } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ProcedureClient } from '#renderer/shell/procedures/index.ts';
import type { Editor } from '../editor/editorSchema.ts';
import { markdownToBlocks } from '../editor/loadBlocks.ts';
import { serializeBlocks, stripGhostBlocks } from '../editor/storedBlocks.ts';
import { applyExternalUpdate } from '../session/artifactSessionStore.ts';
import { addsText, buildAiAssistInput } from './aiRequests.ts';
import type { GhostActions, ProposalHost } from './ghostActions.ts';
import {
  flatten,
  type LiveBlock,
  outermost,
  removeTransient,
  scrollToBlock,
  withoutUndo,
} from './transientBlocks.ts';

/**
 * Counted back from the end of the text, so the words nearest to the target are the ones kept.
 */
const LEAD_CHARS = 1500;

type GhostProps = Extract<LiveBlock, { type: 'aiGhost' }>['props'];

/** Sourced values travel as shortcodes, which become values again when the text is stored. */
const markdownOfBlock = ({ content }: Block): string =>
  Array.isArray(content)
    ? inlineContentToMarkdown(
        content.map((item) =>
          item.type === 'sourcedClaimInline'
            ? { type: 'text', text: `{{claim:${item.props.id}}}`, styles: {} }
            : item,
        ),
      ).trim()
    : '';

/**
 * An Error with an empty message also ends up as unknown error, as does anything thrown that is
 * not an Error.
 */
const messageOf = (error: unknown) => (error instanceof Error && error.message) || 'unknown error';

/** What takes the target's place. Its kind and the blocks under it are never lost. */
function textToParagraphBlocks(text: string, target: Block, action: string): Block[] {
  if (addsText(action)) {
    // An empty paragraph gives way to the new text. Any other target stays, and the text follows
    // it.
    const isBlank = target.type === 'paragraph' && !markdownOfBlock(target) && target.children.length === 0;
    return [...(isBlank ? [] : [target]), ...markdownToBlocks(text)];
  }
  const [first, ...rest] = markdownToBlocks(text);
  // The target keeps its id, type and children and takes only the new content: a heading rewritten
  // as two paragraphs stays a heading, followed by one paragraph. If the result starts with
  // another kind of block, that block replaces the target, and the children follow after the new
  // text.
  if (first?.type === 'paragraph') return [{ ...target, content: first.content }, ...rest];
  return [...(first ? [first] : []), ...rest, ...target.children];
}

export function createGhostActions(
  editor: Editor,
  { artifactId, saveIfDirty, setIsLocked }: ProposalHost,
  artifacts: ProcedureClient['artifacts'],
): GhostActions {
  const propsOf = (ghostId: string): GhostProps | undefined => {
    const ghost = editor.getBlock(ghostId);
    return ghost?.type === 'aiGhost' ? ghost.props : undefined;
  };
  const change = (ghostId: string, props: Partial<GhostProps>) => {
    // The ghost may have been discarded while the model was answering, and a late result is then
    // dropped.
    if (propsOf(ghostId)) withoutUndo(editor, () => editor.updateBlock(ghostId, { type: 'aiGhost', props }));
  };
  const ownBlocks = () => flatten(stripGhostBlocks(editor.document));
  // Looks the block up afresh each time. A block that is gone or does not fit the schema gives
  // undefined.
  const storedForm = (id: string) => BlockSchema.safeParse(ownBlocks().find((block) => block.id === id)).data;
  const textsUpTo = (id: string): Block[] => {
    const blocks = ownBlocks() as Block[];
    // The block itself is included, then those without text are left out. For an unknown id,
    // findIndex gives -1, so the slice is empty.
    return blocks.slice(0, blocks.findIndex((block) => block.id === id) + 1).filter(markdownOfBlock);
  };

  const open: GhostActions['open'] = (blockId, action) => {
    // A slash on an empty line means the text above it.
    const targetBlockId = action === 'translate' ? textsUpTo(blockId).at(-1)?.id : blockId;
    const anchor = outermost(editor, targetBlockId ?? null);
    const target = targetBlockId && storedForm(targetBlockId);
    if (!anchor || !target) return void toast.error('There is no text here yet. Write some first.');
    const id = generateId();
    const props = { targetBlockId, action, selectionText: markdownOfBlock(target) };
    withoutUndo(editor, () => editor.insertBlocks([{ id, type: 'aiGhost', props }], anchor, 'after'));
    scrollToBlock(editor, id, 'nearest');
    // These two need no prompt and start at once. The others wait for the owner's input.
    if (action === 'continue' || action === 'summarize') void run(id, action, '');
  };

  const run: GhostActions['run'] = async (ghostId, action, prompt) => {
    const target = storedForm(propsOf(ghostId)?.targetBlockId ?? '');
    if (!target) return void toast.error('Missing target — cannot apply.');
    const selectionText = markdownOfBlock(target);
    // The cut can split a surrogate pair, and toWellFormed replaces the lone half that is left.
    const lead = textsUpTo(target.id).map(blockSelfText).join('\n').slice(-LEAD_CHARS).toWellFormed();
    // Without a selection, the model would be told to rewrite the whole document.
    const place = `[Empty so far. Only the new text belongs here.${lead && ` It follows these words: ${lead}`}]`;
    const input = buildAiAssistInput({
      action,
      prompt,
      selectionText: action === 'ask' ? place : selectionText,
    });
    // A blank prompt for ask or custom ends here, before the ghost's status changes.
    if (!input) return;
    if (action === 'continue' && lead) input.customPrompt += `\nThe paragraph ends with: ${lead}`;
    // Keeps the text as it was when asked, which accept compares with later. Try again therefore
    // renews it.
    change(ghostId, { action, prompt, selectionText, status: 'waiting', text: '' });
    try {
      // Without a selection the request rests on the stored document, so the draft must be saved
      // first.
      if (!input.selection && !(await saveIfDirty())) throw new Error('Save the document, then try again.');
      const { result } = await artifacts.aiAssist.mutate({ ...input, artifactId, previewOnly: true });
      change(ghostId, { status: 'filled', text: result });
    } catch (error) {
      change(ghostId, { status: 'failed', text: messageOf(error) });
    }
  };

  const accept: GhostActions['accept'] = async (ghostId) => {
    const ghost = propsOf(ghostId);
    const target = storedForm(ghost?.targetBlockId ?? '');
    if (!ghost || !target) return void toast.error('Missing target — cannot apply.');
    if (ghost.text.trim() === '') return void toast.error('Nothing to accept yet.');
    // If the owner asked about “Hello” and it now reads “Hello you”, a rewrite would lose their
    // edit. Added text leaves the target in place and needs no such check.
    if (!addsText(ghost.action) && markdownOfBlock(target) !== ghost.selectionText) {
      return void toast.error('Could not apply: the text has changed since you asked. Choose “Try again”.');
    }
    setIsLocked(true);
    change(ghostId, { status: 'accepting' });
    try {
      // A draft that stayed behind would put the old text back with the next save.
      const expectedContent = (await saveIfDirty()) && serializeBlocks(editor.document)?.text;
      if (!expectedContent) return;
      const stored = await artifacts.applyBlockEdit.mutate({
        artifactId,
        originGhostBlockId: ghostId,
        targetBlockId: target.id,
        expectedContent,
        replacementBlocks: textToParagraphBlocks(ghost.text, target, ghost.action),
      });
      removeTransient(editor, ({ id }) => id === ghostId);
      applyExternalUpdate(artifactId, stored, { agentActive: false });
    } catch (error) {
      toast.error(`Could not apply: ${messageOf(error)}`);
    } finally {
      // After a success the ghost is gone and this does nothing. After a failure it makes Accept
      // available again.
      change(ghostId, { status: 'filled' });
      setIsLocked(false);
    }
  };

  const discard: GhostActions['discard'] = (ghostId) => {
    removeTransient(editor, ({ id }) => id === ghostId);
    editor.focus();
  };

  return { open, run, accept, discard };
}
