/*
 * Gives a to-do row its two actions, running it with an agent and closing it. Closing goes through
 * a small hook that sends the new status, has the affected lists read again and offers an undo.
 * The undo uses the same update with the earlier status.
 */
import { Check, Play } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { useRunTodo } from '#renderer/runs/operations/useRunTodo.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { offer } from '#renderer/ui/offer.ts';
import type { Todo } from './openTodos.ts';

/** Hands a to-do to an agent, or marks it as done. */
export function TodoButtons({ todo }: { todo: Todo }) {
  const { title } = todo;
  const runTodo = useRunTodo();
  const { close, isClosing } = useCloseTodo(todo);
  return (
    <>
      <Tooltip text="Hand this to-do to an agent in Run mode">
        <Button
          variant="quiet"
          size="sm"
          aria-label={`Run "${title}"`}
          className="w-7 px-0"
          onClick={() => runTodo(todo)}
        >
          <Play />
        </Button>
      </Tooltip>
      <Tooltip text="Mark this to-do done">
        <Button
          variant="quiet"
          size="sm"
          aria-label={`Mark "${title}" done`}
          className="w-7 px-0"
          pending={isClosing}
          onClick={close}
        >
          {!isClosing && <Check />}
        </Button>
      </Tooltip>
    </>
  );
}

/** Undo gives the to-do the status that it had. */
function useCloseTodo({ id, title, status }: Todo) {
  const { client, todos, feed, home } = api.useUtils();
  const [isClosing, setClosing] = useState(false);
  // A second press may come before the button is drawn again.
  const isBusy = useRef(false);
  // Answers with false instead of throwing when the change fails, so close can go on to free the
  // button.
  async function update(next: Todo['status']): Promise<boolean> {
    try {
      await client.todos.update.mutate({ id, status: next });
      return true;
    } catch (error) {
      toastError(error);
      return false;
    } finally {
      // Runs after a failure too, so the lists show what the server holds. The result is handed
      // back only after these refetches, which keeps the button pending until then.
      await Promise.all([todos.invalidate(), feed.get.invalidate(), home.decisionStack.invalidate()]);
    }
  }
  async function close(): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setClosing(true);
    // The undo keeps the status from the drawing in which the button was pressed: a to-do that was
    // in_progress goes back to in_progress, not to pending.
    if (await update('done')) {
      // The row is gone by the time the owner undoes.
      toast.success(
        `Closed "${title}"`,
        offer('Undo', () => void update(status)),
      );
    }
    isBusy.current = false;
    setClosing(false);
  }
  return { close: () => void close(), isClosing };
}
