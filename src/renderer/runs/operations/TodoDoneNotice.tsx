import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';

/** Long enough to read what the agent has done first. */
const SHOWN_MS = 20_000;

/** Says that an agent has done a to-do and closed it, whichever screen is shown. */
export function TodoDoneNotice() {
  const { client, todos, feed, home } = api.useUtils();
  const refresh = () =>
    Promise.all([todos.invalidate(), feed.get.invalidate(), home.decisionStack.invalidate()]);
  api.todos.onDoneInChat.useSubscription(undefined, {
    onData({ id, title }) {
      void refresh();
      const reopen = () =>
        client.todos.update.mutate({ id, status: 'pending' }).then(() => void refresh(), toastError);
      toast.success(`Done: "${title}"`, {
        duration: SHOWN_MS,
        action: { label: 'Undo', onClick: () => void reopen() },
      });
    },
  });
  return null;
}
