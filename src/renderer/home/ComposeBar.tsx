/*
 * Draws the foot of the home screen: a field that begins a chat, a link to the chats and the
 * status line. What is typed stays in local state, and its trimmed form decides both whether Start
 * is enabled and what is handed to `onAskChat`. Until the runs have loaded, the status line gets
 * an empty list.
 */
import { MessagesSquare } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { useRuns } from '#renderer/shell/runs/useRuns.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { StatusNarrative } from './StatusNarrative.tsx';

interface ComposeBarProps {
  /** The owner is about to write, or to look at the chats. */
  onApproach: () => void;
  /** Begins a chat with what was typed. */
  onAskChat: (message: string) => void;
}

/** Work begins here, from wherever the day stands. */
export function ComposeBar({ onApproach, onAskChat }: ComposeBarProps) {
  const [text, setText] = useState('');
  // Blanks alone give an empty message, which disables the button and is not sent.
  const message = text.trim();
  // Focus events bubble in React, so the field, the button and the link all reach the footer.
  // `onApproach` can therefore run many times and has to bear that.
  return (
    <footer onFocus={onApproach} onPointerEnter={onApproach} className="max-w-212 px-8 pb-2">
      <form
        data-tour="compose"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          if (message) onAskChat(message);
        }}
        className="flex items-center gap-2 rounded-3 border border-edge bg-sheet p-2 pl-3.5 shadow-1 focus-within:outline-2 focus-within:-outline-offset-1 focus-within:outline-focus"
      >
        <input
          value={text}
          onChange={({ target }) => setText(target.value)}
          placeholder="What should get done?"
          aria-label="What should get done?"
          className="min-w-0 flex-1 bg-transparent outline-none"
        />
        <Button type="submit" variant="accent" size="sm" disabled={!message}>
          Start
        </Button>
      </form>
      <div className="flex h-7.5 items-center justify-between gap-4 text-small text-ink-3">
        <Link to="/?view=chat" className="flex shrink-0 items-center gap-1.5 rounded-1 hover:text-ink">
          <MessagesSquare className="size-3.5!" />
          All chats
        </Link>
        <StatusNarrative runs={useRuns() ?? []} />
      </div>
    </footer>
  );
}
