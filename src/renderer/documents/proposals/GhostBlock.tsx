/*
 * Draws an AI proposal inside the document, from the question to the answer that can be accepted.
 * The status decides what is shown: an input while asking, a spinner while waiting, the error when
 * failed, and the result when filled or accepting. Only the typed prompt is kept here; everything
 * else comes in as props, and each button hands its work to the ghost actions by the block's id.
 * The frame and the buttons are separate components, so other kinds of proposal can share the
 * look.
 */
import { Check, RotateCw, Sparkles } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { addsText, type AiRequest } from './aiRequests.ts';
import type { GhostActions } from './ghostActions.ts';

/**
 * Actions without an entry, such as shorten or custom, are titled Rewrite.
 */
const TITLES: Partial<Record<string, string>> = {
  ask: 'Write with AI',
  continue: 'Continuation',
  summarize: 'Summary',
  translate: 'Translation',
};

interface GhostBlockProps extends AiRequest {
  id: string;
  status: string;
  /** The result, or why there is none. */
  text: string;
  /**
   * A function, so the actions are looked up at the moment of a click and may still be absent when
   * the block is first drawn.
   */
  actions: () => GhostActions | undefined;
}

export function GhostBlock({
  id,
  action,
  status,
  text,
  selectionText,
  prompt: asked,
  actions,
}: GhostBlockProps) {
  // The prop only gives the first value. What is typed stays local until run sends it along.
  const [prompt, setPrompt] = useState(asked);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // After the slash menu has given the focus back to the text.
    const timer = setTimeout(() => field.current?.focus());
    // Without this, a block removed at once would leave its timer behind.
    return () => clearTimeout(timer);
  }, []);

  const title = TITLES[action] ?? 'Rewrite';
  const isTranslation = action === 'translate';
  const isAccepting = status === 'accepting';
  // Accepting counts as filled, so the result stays readable while Accept shows as pending and
  // Discard is disabled.
  const isFilled = status === 'filled' || isAccepting;
  const isBlank = prompt.trim() === '';
  // Returns a handler, so run('shorten') can be given to onClick as it is. The chosen action may
  // differ from the block's own: it is then stored in the block, and Try again repeats it.
  const run = (chosen: string) => () => void actions()?.run(id, chosen, prompt);
  const discard = () => actions()?.discard(id);

  return (
    <ProposalBox
      name={title}
      head={
        <>
          <Sparkles className="size-3.5" />
          {title}
          {isFilled && !addsText(action) && (
            <span className="font-normal text-ink-2">replaces the text above</span>
          )}
        </>
      }
      actions={
        <>
          {status === 'asking' && (
            <ProposalButton variant="accent" disabled={isBlank && !isTranslation} onClick={run(action)}>
              {isTranslation ? 'Translate' : 'Write'}
            </ProposalButton>
          )}
          {status === 'asking' && !isTranslation && selectionText !== '' && (
            <>
              <ProposalButton disabled={isBlank} onClick={run('custom')}>
                Rewrite the block
              </ProposalButton>
              <ProposalButton onClick={run('improve_writing')}>Improve it</ProposalButton>
              <ProposalButton onClick={run('shorten')}>Shorten it</ProposalButton>
            </>
          )}
          {isFilled && (
            <ProposalButton variant="accent" pending={isAccepting} onClick={() => void actions()?.accept(id)}>
              {!isAccepting && <Check />}
              Accept
            </ProposalButton>
          )}
          {(status === 'filled' || status === 'failed') && (
            <ProposalButton onClick={run(action)}>
              <RotateCw />
              Try again
            </ProposalButton>
          )}
          <ProposalButton variant="quiet" disabled={isAccepting} onClick={discard}>
            Discard
          </ProposalButton>
        </>
      }
    >
      {status === 'asking' && (
        <Input
          ref={field}
          aria-label={isTranslation ? 'Language' : 'What should be written?'}
          placeholder={isTranslation ? 'Spanish' : 'What should be written?'}
          value={prompt}
          onChange={({ target }) => setPrompt(target.value)}
          onKeyDown={({ key, nativeEvent }) => {
            // While an input method is composing, Enter confirms the characters and must not send
            // the prompt. Enter does not look at isBlank: a blank prompt sends nothing for ask,
            // and for translate it means Spanish.
            if (key === 'Enter' && !nativeEvent.isComposing) run(action)();
            else if (key === 'Escape') discard();
          }}
        />
      )}
      <div aria-live="polite" className="empty:hidden">
        {status === 'waiting' && (
          <span className="flex items-center gap-2 text-ink-2">
            <Spinner />
            Writing…
          </span>
        )}
        {status === 'failed' && <span className="text-failed-ink">{text}</span>}
        {isFilled && <span className="font-serif text-body whitespace-pre-wrap">{text}</span>}
      </div>
    </ProposalBox>
  );
}

/**
 * The head stands on top beside the Proposed mark, the children in the middle, and the actions in
 * a wrapping row below. The frame is not editable, so the editor's caret cannot type into its
 * labels.
 */
interface ProposalBoxProps {
  /** For a screen reader. */
  name: string;
  head: ReactNode;
  actions: ReactNode;
  children: ReactNode;
}

/** The look that tells a proposal from the text around it. */
export const ProposalBox = ({ name, head, actions, children }: ProposalBoxProps) => (
  <div
    role="group"
    aria-label={name}
    contentEditable={false}
    className="my-1 grid w-full min-w-0 grid-cols-1 gap-2 rounded-2 border border-l-3 border-line border-l-accent-ink bg-well px-4 py-3 font-sans text-ui wrap-anywhere whitespace-normal"
  >
    <div className="flex flex-wrap items-center gap-1.5 font-medium">
      {head}
      <span className="ml-auto text-micro tracking-wide text-ink-2 uppercase">Proposed</span>
    </div>
    {children}
    <div className="flex flex-wrap gap-2">{actions}</div>
  </div>
);

/** Leaves the selection in the text. */
export const ProposalButton = (props: ButtonProps) => (
  <Button size="sm" onMouseDown={(event) => event.preventDefault()} {...props} />
);
