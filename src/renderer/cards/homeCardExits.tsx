/*
 * Takes a card off Home by dismissing or snoozing it, from the card's menu or from a button of its
 * own. Both hooks follow one path: a mutation by card key, a refresh of the cached lists, then a
 * toast whose Undo sends the opposite flag and refreshes again. The menu uses both hooks, the
 * button only the dismissal.
 */
import { X } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { WorkItemMenuItem } from './WorkItemActions.tsx';

interface Notice {
  done: string;
  description?: string;
}

/** Removes a card from Home, or brings it back. The notice outlives the card, so its Undo goes by the client. */
function useDismissal({ done, description }: Notice) {
  const workspaceId = useActiveProjectId();
  const { client, home, feed } = api.useUtils();
  // The mutation answers with the dismissed keys, which go straight into the cache under the same
  // workspace input. The other two lists are only marked stale and fetched again.
  const refresh = (keys: string[]) => {
    home.dismissedCards.setData({ workspaceId }, keys);
    void home.decisionStack.invalidate();
    void feed.listItems.invalidate();
  };
  // A failed Undo ends in an error toast and leaves the caches as they were, because `refresh`
  // runs only on success.
  const restore = (key: string) =>
    client.home.setCardDismissed.mutate({ workspaceId, key, dismissed: false }).then(refresh, toastError);
  const dismissal = api.home.setCardDismissed.useMutation({
    onSuccess(keys, { key }) {
      refresh(keys);
      toast.success(done, {
        description,
        ...offer('Undo', () => void restore(key)),
      });
    },
    onError: toastError,
  });
  return {
    isPending: dismissal.isPending,
    dismiss: (key: string) => dismissal.mutate({ workspaceId, key, dismissed: true }),
  };
}

function useSnooze(description: string) {
  const workspaceId = useActiveProjectId();
  const { client, home, feed } = api.useUtils();
  // Unlike a dismissal, nothing from the answer is written to the cache, so the list of snoozed
  // cards is invalidated along with the other two.
  const refresh = () => {
    for (const list of [home.decisionStack, home.snoozedCards, feed.listItems]) void list.invalidate();
  };
  const wake = (key: string) =>
    client.home.snoozeCard.mutate({ workspaceId, key, snoozed: false }).then(refresh, toastError);
  const snooze = api.home.snoozeCard.useMutation({
    onSuccess(_, { key }) {
      refresh();
      toast.success('Back tomorrow morning', {
        description,
        ...offer('Undo', () => void wake(key)),
      });
    },
    onError: toastError,
  });
  return {
    isPending: snooze.isPending,
    snooze: (key: string) => snooze.mutate({ workspaceId, key, snoozed: true }),
  };
}

interface ExitOptions {
  /** The card's, for the notice that tells what was done. */
  title: string;
  /**
   * When false, the menu offers only "Not now".
   */
  removable: boolean;
}

/** The ways to be rid of a card on Home, for its menu. */
export function useHomeCardExits(cardKey: string, { title, removable }: ExitOptions): WorkItemMenuItem[] {
  // Both hooks run whatever `removable` says, since React needs the same hooks in the same order
  // on each render. Only the menu entry is left out.
  const removal = useDismissal({ done: 'Removed from Home', description: title });
  const later = useSnooze(title);
  return [
    ...(removable
      ? [
          {
            label: 'Remove from Home',
            disabled: removal.isPending,
            onSelect: () => removal.dismiss(cardKey),
          },
        ]
      : []),
    { label: 'Not now', disabled: later.isPending, onSelect: () => later.snooze(cardKey) },
  ];
}

export function DismissHomeCardButton({ cardKey, title }: { cardKey: string; title: string }) {
  const { isPending, dismiss } = useDismissal({ done: 'Dismissed from Home' });
  return (
    <IconButton
      icon={X}
      label={`Dismiss from Home: ${title}`}
      pending={isPending}
      onClick={(event) => {
        // Keeps the click from also reaching a handler on an element around the button.
        event.stopPropagation();
        dismiss(cardKey);
      }}
    />
  );
}
