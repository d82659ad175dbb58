/** Keeps the proposals in an open editor like what the chat, the review panel and the owner ask for. */
import { filterSuggestionItems } from '@blocknote/core/extensions';
import {
  type DefaultReactSuggestionItem,
  getDefaultReactSlashMenuItems,
  SuggestionMenuController,
  useBlockNoteEditor,
} from '@blocknote/react';
import { FileText, Languages, PenLine, Sparkles } from 'lucide-react';
import { use, useEffect, useRef } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import type { EditChange } from '#shared/approval/index.ts';
import type { Editor } from '../editor/editorSchema.ts';
import { createGhostActions } from './createGhostActions.ts';
import { type GhostActions, ghostActionsOf, ProposalHostContext } from './ghostActions.ts';
import { suggestionBlockId, type TailorSuggestion, useTailorSuggestions } from './tailorSuggestions.ts';
import {
  keepProposalsChildless,
  type NewBlock,
  outermost,
  removeTransient,
  scrollToBlock,
  withoutUndo,
} from './transientBlocks.ts';
import { useWindowEvent } from './useWindowEvent.ts';

/** Stands among the editor's children, and brings the slash menu. */
export function Proposals() {
  const editor = useBlockNoteEditor() as unknown as Editor;
  const host = use(ProposalHostContext);
  const { client } = api.useUtils();

  useEffect(() => keepProposalsChildless(editor), [editor]);
  useEffect(() => {
    // Registered under the editor, so that the slash menu and the ghost blocks reach the same
    // actions. Without a host nothing is registered here, and choosing an AI item then has no
    // effect.
    if (host) ghostActionsOf.set(editor, createGhostActions(editor, host, client.artifacts));
  }, [editor, host, client]);
  useCopilotProposal(editor, host?.artifactId);
  // The slash menu marks the text as expanded, which a text box cannot be.
  useEffect(() => {
    // Removing the attribute sets off the observer once more, but removing one that is already
    // gone records no mutation, so this does not loop.
    const observer = new MutationObserver(() => editor.domElement?.removeAttribute('aria-expanded'));
    if (editor.domElement) observer.observe(editor.domElement, { attributeFilter: ['aria-expanded'] });
    return () => observer.disconnect();
  }, [editor]);

  // The AI items are filtered by the query together with the default ones. The actions are looked
  // up only when an item is chosen, so a later registration is picked up.
  const getItems = async (query: string) =>
    filterSuggestionItems(
      [
        ...getDefaultReactSlashMenuItems(editor),
        ...buildAiSlashItems(editor, (blockId, action) => ghostActionsOf.get(editor)?.open(blockId, action)),
      ],
      query,
    );
  return (
    <>
      <SuggestionMenuController
        triggerCharacter="/"
        getItems={getItems}
        shouldOpen={({ selection }) => !selection.$from.parent.type.isInGroup('tableContent')}
      />
      <TailorSuggestions editor={editor} />
    </>
  );
}

/**
 * Each entry is action, icon, title, subtext and aliases, in the order that buildAiSlashItems
 * takes them apart. With as const, the actions keep their literal types.
 */
const AI_ITEMS = [
  [
    'ask',
    Sparkles,
    'Write with AI',
    'Generate from a free-text prompt',
    ['ai', 'ask', 'generate', 'gpt', 'claude', 'write'],
  ],
  [
    'continue',
    PenLine,
    'Continue writing',
    'Pick up from where you left off',
    ['continue', 'extend', 'autocomplete'],
  ],
  [
    'summarize',
    FileText,
    'Summarize document',
    'Distill the whole doc into key points',
    ['summary', 'summarise', 'tldr', 'recap'],
  ],
  [
    'translate',
    Languages,
    'Translate…',
    'Render this block in another language',
    ['translate', 'language', 'i18n'],
  ],
] as const;

function cursorBlockId(editor: Editor): string | undefined {
  // The editor may throw when it has no usable cursor position. The caller turns undefined into a
  // message.
  try {
    return editor.getTextCursorPosition().block.id;
  } catch {
    return undefined;
  }
}

const buildAiSlashItems = (editor: Editor, onChoose: GhostActions['open']): DefaultReactSuggestionItem[] =>
  AI_ITEMS.map(([action, Icon, title, subtext, aliases]) => ({
    group: 'Ask AI',
    title,
    subtext,
    aliases: [...aliases],
    icon: <Icon />,
    onItemClick: () => {
      // Read when the item is chosen, so the block is the one the cursor stands in then.
      const blockId = cursorBlockId(editor);
      if (blockId) onChoose(blockId, action);
      else toast.error('Could not resolve current block — click into the document and try again.');
    },
  }));

interface CopilotProposal {
  approvalId: string;
  summary: string;
  changes: EditChange[];
  /** Told whether the owner can answer here. */
  onShown: (isShown: boolean) => void;
}

/**
 * The approval a1 gives the block id copilot:a1. Inserting and sweeping both use this, so a block
 * can be matched to its proposal. Without a proposal it is null, which equals no block's id.
 */
const copilotBlockId = (proposal: CopilotProposal | null) => proposal && `copilot:${proposal.approvalId}`;

function useCopilotProposal(editor: Editor, artifactId: string | undefined): void {
  const current = useRef<CopilotProposal | null>(null);
  const show = (proposal: CopilotProposal | null) => {
    // Whoever asked before is told first that the question no longer stands here, then the new
    // proposal takes its place.
    current.current?.onShown(false);
    current.current = proposal;
    proposal?.onShown(syncCopilotGhost(editor, proposal));
    // With null, the optional call above skips its argument too, so the old block has to be
    // removed here.
    if (!proposal) syncCopilotGhost(editor, proposal);
  };
  // Whoever asks must show the question again once the document is closed.
  useEffect(() => () => current.current?.onShown(false), []);

  useWindowEvent('copilot-edit-propose', (detail) => {
    const { approvalId, summary, changes, onShown } = detail;
    // Without an approval id there is nothing to answer to, and a proposal for another document
    // belongs to another editor. Other malformed fields fall back to harmless values below.
    if (typeof approvalId !== 'string' || approvalId === '' || detail.artifactId !== artifactId) return;
    show({
      approvalId,
      summary: typeof summary === 'string' ? summary : '',
      changes: Array.isArray(changes) ? (changes as EditChange[]) : [],
      onShown: typeof onShown === 'function' ? (onShown as CopilotProposal['onShown']) : () => {},
    });
  });
  useWindowEvent('copilot-edit-action', ({ approvalId }) => {
    // An event without an id closes whatever is shown. With an id it must match, so a late event
    // for an earlier approval leaves the present one alone.
    if (current.current && (!approvalId || approvalId === current.current.approvalId)) show(null);
  });
  useWindowEvent('copilot-edit-clear', () => current.current && show(null));

  // Undo and paste can bring back a suggestion that nobody waits for any more.
  useEffect(
    () =>
      editor.onChange(() =>
        queueMicrotask(() => {
          // Read from the store at the time of the sweep, because the effect depends on the editor
          // alone and would otherwise keep an old list. The microtask lets the current change
          // finish before blocks are removed.
          const { suggestions } = useTailorSuggestions.getState();
          removeTransient(
            editor,
            ({ id, type }) =>
              (type === 'copilotEdit' && id !== copilotBlockId(current.current)) ||
              (type === 'tailorSuggestion' &&
                !suggestions.some(({ props }) => suggestionBlockId(props.sig) === id)),
          );
        }),
      ),
    [editor],
  );
}

/** Answers whether it stands in the document now. */
function syncCopilotGhost(editor: Editor, proposal: CopilotProposal | null): boolean {
  try {
    // Comes before everything else, so a call with null clears the old block, and a new proposal
    // never stands beside an earlier one.
    removeTransient(editor, ({ type }) => type === 'copilotEdit');
    const id = copilotBlockId(proposal);
    // Changes whose block is not found drop out. If the first of three is missing, the proposal
    // stands before the block of the second; if none is found, it goes to the top of the document.
    const places = proposal?.changes.flatMap(({ blockId }) => outermost(editor, blockId ?? null) ?? []);
    const anchor = places?.[0] ?? editor.document[0];
    if (!proposal || !id || !anchor) return false;
    const { approvalId, summary, changes } = proposal;
    // Block props hold only simple values, so the list of changes travels as a JSON string.
    const props = { approvalId, summary, changesJson: JSON.stringify(changes) };
    withoutUndo(editor, () => editor.insertBlocks([{ id, type: 'copilotEdit', props }], anchor, 'before'));
    scrollToBlock(editor, id);
    return true;
  } catch (error) {
    // oxlint-disable-next-line no-console -- the window has no log of its own
    console.error('[copilot-edit] syncCopilotGhost failed', error);
    // The asker learns from false that the question is not shown here.
    return false;
  }
}

function syncTailorSuggestions(editor: Editor, suggestions: TailorSuggestion[]): void {
  // The id comes from the suggestion's sig, so syncing the same list again finds the blocks
  // already there instead of adding them twice.
  const wanted = new Set(suggestions.map(({ props }) => suggestionBlockId(props.sig)));
  removeTransient(editor, ({ id, type }) => type === 'tailorSuggestion' && !wanted.has(id));
  withoutUndo(editor, () => {
    for (const { anchorId, placement, props } of suggestions) {
      const id = suggestionBlockId(props.sig);
      const block: NewBlock = { id, type: 'tailorSuggestion', props };
      const anchor = outermost(editor, anchorId) ?? editor.document[0];
      // An existing block gets new props but stays where it is, even if its anchor has changed. A
      // new one whose anchor is not found goes beside the first block.
      if (editor.getBlock(id)) editor.updateBlock(id, block);
      else if (anchor) editor.insertBlocks([block], anchor, placement);
    }
  });
}

function TailorSuggestions({ editor }: { editor: Editor }) {
  const { suggestions, focusBlockIds } = useTailorSuggestions();
  // The editor draws its blocks at once, which React forbids within an effect.
  useEffect(() => queueMicrotask(() => syncTailorSuggestions(editor, suggestions)), [editor, suggestions]);
  useEffect(() => {
    // Only the first block is scrolled to, while the style below marks all of them.
    if (focusBlockIds[0]) scrollToBlock(editor, focusBlockIds[0]);
  }, [editor, focusBlockIds]);
  if (focusBlockIds.length === 0) return null;
  // A class on the editor's own elements would count as an edit of them.
  const blocks = focusBlockIds.map((id) => `.bn-block[data-id="${CSS.escape(id)}"]`).join(',');
  // For the ids a and b, one rule covers both blocks. An empty list returned earlier, as it would
  // leave the rule without a selector.
  return <style>{`${blocks} { animation: just-changed 3s ease-out; }`}</style>;
}
