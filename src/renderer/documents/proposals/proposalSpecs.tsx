/** The three blocks that stand in the editor for a while and never in the document. */
import { createReactBlockSpec } from '@blocknote/react';
import { Check, ShieldCheck, Sparkles, TriangleAlert, Undo2, X } from 'lucide-react';
import { CopilotChangeList } from '#renderer/chat/panels/approval/ChangeList.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { EditChange } from '#shared/approval/index.ts';
import { GhostBlock, ProposalBox, ProposalButton } from './GhostBlock.tsx';
import { ghostActionsOf } from './ghostActions.ts';

/**
 * Spread over the schemas below as the definition of a string property. Anything richer has to be
 * packed into a string: the edit's changes as JSON, a suggestion's labels joined by commas, its
 * preview lines by line breaks.
 */
const text = { default: '' };
/** Another program gets nothing of a proposal that is copied along with the text. */
const toExternalHTML = () => <span />;
/**
 * The window runs its listeners before this returns, so a click on Accept has already started
 * flushing the drafts (`ArtifactUpdatedBridge` listens for `copilot-edit-action`) when its handler
 * ends. The event names and detail keys are a contract with those listeners; a renamed one would
 * leave the buttons without effect and raise no error.
 */
const send = (name: string, detail: object) => window.dispatchEvent(new CustomEvent(name, { detail }));

/**
 * The ghost keeps its whole state in its properties, so a change of status or text is a block
 * update that draws it again. A new block starts as `asking` unless it is inserted with another
 * status.
 */
export const aiGhostSpec = createReactBlockSpec(
  {
    type: 'aiGhost',
    // The result is no inline content, into which Backspace would merge the owner's next paragraph.
    content: 'none',
    propSchema: {
      targetBlockId: text,
      action: text,
      selectionText: text,
      prompt: text,
      text,
      status: { default: 'asking' },
    },
  },
  {
    // The actions are passed as a function, so the map is read when they are needed and not when
    // the block is drawn. A ghost drawn before its editor is registered still finds them later,
    // and gets undefined until then.
    render: ({ block, editor }) => (
      <GhostBlock id={block.id} {...block.props} actions={() => ghostActionsOf.get(editor)} />
    ),
    toExternalHTML,
  },
);

/**
 * Text that is not JSON, or JSON that is no array such as `{}`, gives an empty list, so the
 * proposal is still drawn and can be answered. Only the outer array is checked: its elements are
 * taken to be changes as they stand.
 */
function parseChanges(json: string): EditChange[] {
  try {
    const changes: unknown = JSON.parse(json);
    return Array.isArray(changes) ? (changes as EditChange[]) : [];
  } catch {
    return [];
  }
}

export const copilotEditSpec = createReactBlockSpec(
  {
    type: 'copilotEdit',
    content: 'none',
    propSchema: { approvalId: text, summary: text, changesJson: text },
  },
  {
    render: ({ block: { props } }) => {
      const changes = parseChanges(props.changesJson);
      // Returns a click handler for the given action. The approval id is the only link from the
      // click back to the proposal.
      const answer = (action: string) => () =>
        send('copilot-edit-action', { approvalId: props.approvalId, action });
      return (
        <ProposalBox
          name="Suggested edit"
          head={
            <>
              <Sparkles className="size-3.5" />
              Suggested edit
            </>
          }
          actions={
            <>
              <ProposalButton variant="accent" onClick={answer('accept')}>
                <Check />
                Accept
              </ProposalButton>
              <ProposalButton className="text-failed-ink" onClick={answer('reject')}>
                <X />
                Reject
              </ProposalButton>
            </>
          }
        >
          {props.summary && <p className="text-ink-2">{props.summary}</p>}
          <CopilotChangeList changes={changes} />
        </ProposalBox>
      );
    },
    toExternalHTML,
  },
);

export const tailorSuggestionSpec = createReactBlockSpec(
  {
    type: 'tailorSuggestion',
    content: 'none',
    propSchema: { sig: text, labels: text, verification: text, preview: text },
  },
  {
    render: ({ block: { props } }) => {
      // Blanks are trimmed and empty parts dropped, so `a, b,,a` gives `a` and `b`. The set
      // matters because each label is also the React key of its pill, and keys must be unique.
      const labels = new Set(
        props.labels
          .split(',')
          .map((label) => label.trim())
          .filter(Boolean),
      );
      // Only the exact string counts: any other value shows the warning.
      const isVerified = props.verification === 'verified';
      const answer = (action: string) => () => send('tailor-suggestion-action', { sig: props.sig, action });
      return (
        <ProposalBox
          name={`Suggestion for ${props.labels}`}
          head={
            <>
              {[...labels].map((label) => (
                <Pill key={label} className="border border-line bg-sheet">
                  {label}
                </Pill>
              ))}
              <Pill tone={isVerified ? 'done' : 'needs'}>
                {isVerified ? <ShieldCheck /> : <TriangleAlert />}
                {isVerified ? 'Verified vs check' : 'Review — new claims'}
              </Pill>
            </>
          }
          actions={
            <>
              <ProposalButton variant="accent" onClick={answer('accept')}>
                <Check />
                Accept
              </ProposalButton>
              <ProposalButton onClick={answer('reject')}>
                <Undo2 />
                Reject
              </ProposalButton>
            </>
          }
        >
          {props.preview
            .split('\n')
            .filter((line) => line.trim() !== '')
            .map((line, at) => (
              // oxlint-disable-next-line react/no-array-index-key -- the lines of one preview keep their places
              <div key={at} className="font-serif text-body">
                {line.startsWith('## ') ? <strong>{line.slice(3)}</strong> : line}
              </div>
            ))}
        </ProposalBox>
      );
    },
    toExternalHTML,
  },
);
