/*
 * A small form that starts a chat about a run with the owner's message; the draft is kept per card
 * and cleared only once the chat has begun.
 */
import { useChatFromRun } from '#renderer/cards/useChatFromRun.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import type { HomeFeedItem } from '#shared/home/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';

/**
 * Kept outside the component so that it stays the same function: a ref callback made anew in each
 * render would be called again and take the focus with every keystroke.
 */
const takeFocus = (element: HTMLElement | null) => element?.focus();

/** What the owner wants to know or have done about a card. It goes on in a chat that knows the whole result. */
export function GoOnInChat({ card: { id, headline }, runId }: { card: HomeFeedItem; runId: string }) {
  const [text, setText] = useUnsentText(`home:card:${id}`);
  const chat = useChatFromRun();
  const message = text.trim();
  return (
    <form
      className="flex max-w-176 gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        if (message && !chat.isPending)
          chat.begin({ runId, title: headline, message, onBegun: () => setText('') });
      }}
    >
      <Input
        ref={takeFocus}
        aria-label="About this result"
        placeholder="Ask about this, or say what should be done"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" pending={chat.isPending} disabled={!message}>
        Send
      </Button>
    </form>
  );
}
