/*
 * Shows a mail with what the owner can do about it: draft a reply, open the source, mark it read
 * or make it a to-do. One hook does the server work for the to-do and one for the read mark, and
 * both refresh the feed afterwards, so the list decides whether the card stays. Replying and
 * opening go through useFeedActions, whose panel appears below the buttons.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useHomeCardExits } from '#renderer/cards/homeCardExits.tsx';
import { WorkItemActions } from '#renderer/cards/WorkItemActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { homeFeedCardKey } from '#shared/home/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import { useFeedActions } from './feedActions.tsx';
import { PublisherFeedDetail } from './PublisherFeedDetail.tsx';
import { FeedCardFrame, FeedCardSummary, type FeedCardProps } from './StandardPublisherFeedCard.tsx';

/**
 * The bound itself counts as high: an importance of 82 gives a high to-do, 81 a medium one.
 */
const HIGH_PRIORITY_FROM = 82;
const DAY_MS = 86_400_000;

/** Turns the card into a to-do of the owner's, or leads to the one that it has become. */
function useCardTodo({ id, headline, importance, recordType, sourceRef, payload }: FeedCardProps['item']) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { client, feed, todos } = api.useUtils();
  const { data } = api.todos.list.useQuery({ workspaceId });
  // The context is searched as text. For the id a1 the search is for "feedItemId":"a1", and the
  // closing quote keeps a12 from matching.
  const linked = data?.find(({ suggestionContext }) =>
    suggestionContext?.includes(`"feedItemId":${JSON.stringify(id)}`),
  );
  const create = api.todos.create.useMutation({
    async onSuccess(_todo, { dueDate }) {
      // Only the reminder sends a due date, so its presence is enough to say tomorrow.
      toast.success(dueDate ? 'Added to To-Do for tomorrow.' : 'Added to To-Do with a link to this item.');
      void todos.invalidate();
      // The to-do exists by now, so a failed dismissal is only reported, and the feed is refreshed
      // either way.
      await client.feed.dismissItem.mutate({ id }).catch(toastError);
      void feed.listItems.invalidate();
    },
    onError: toastError,
  });

  function add(dueDate: string | null) {
    // Once a to-do is linked, this only leads to it, so the card does not get a second one.
    if (linked) return void navigate(`/operations?scope=todos&selected=${encodeURIComponent(linked.id)}`);
    const sender = textOf(payload?.sender);
    // Missing parts are filtered out below and the rest stand apart by a blank line: "Call back"
    // with the sender "Billing" gives two paragraphs, the second "Source: Billing".
    const description = [
      textOf(payload?.suggestedAction),
      textOf(payload?.whyItMatters),
      sender && `Source: ${sender}`,
    ];
    // The feedItemId in suggestionContext is what the search for a linked to-do looks for; under
    // another name the card would no longer find its to-do.
    create.mutate({
      workspaceId,
      title: headline,
      description: description.filter(Boolean).join('\n\n'),
      priority: importance >= HIGH_PRIORITY_FROM ? 'high' : 'medium',
      dueDate,
      source: 'feed_card',
      tags: ['needs-you', recordType ?? 'work'],
      suggestionContext: { feedItemId: id, recordType, sourceRef },
    });
  }
  const disabled = create.isPending;
  return [
    { label: linked ? 'View To-Do' : 'Add to To-Do', onSelect: () => add(null), disabled },
    ...(linked
      ? []
      : [
          {
            label: 'Remind me tomorrow',
            // Now plus 24 hours, cut to a date: Monday at 10:00 gives Tuesday.
            onSelect: () => add(localDate(new Date(Date.now() + DAY_MS))),
            disabled,
          },
        ]),
  ];
}

/** The mail is marked read in Gmail, which the owner has confirmed, and its card goes. */
function useMarkRead(id: string) {
  const workspaceId = useActiveProjectId();
  const { client, feed } = api.useUtils();
  const refresh = () => void feed.listItems.invalidate();
  // Marking and undoing send the same object, so the undo is for exactly the mail that was marked.
  // As confirmed is fixed to true, markRead may only be called after the owner has agreed.
  const message = { workspaceId, id, confirmed: true } as const;
  const mark = api.feed.markEmailRead.useMutation({
    onSuccess() {
      // Runs on the plain client, so it does not depend on the card being still mounted when Undo
      // is pressed.
      const undo = () => client.feed.undoEmailRead.mutate(message).then(refresh, toastError);
      toast.success(
        'Marked read in Gmail',
        offer('Undo', () => void undo()),
      );
    },
    onError: toastError,
    onSettled: refresh,
  });
  return { isPending: mark.isPending, markRead: () => mark.mutate(message) };
}

/** A mail that the owner should see to. */
export function NeedsYouEmailCard({ item, surface, selected, onClick }: FeedCardProps) {
  const { headline, teaser, payload, createdAt, runId, sourceRef } = item;
  const { handlePrimaryClick, isReplying, panel } = useFeedActions(item);
  const todoItems = useCardTodo(item);
  const reading = useMarkRead(item.id);
  const [isConfirming, setIsConfirming] = useState(false);
  const exits = useHomeCardExits(homeFeedCardKey(item), { title: headline, removable: true });
  const [priority, sender] = [textOf(payload?.priority), textOf(payload?.sender)];
  // A reply needs both the run and the source. If either is null, the reply button is left out and
  // primaryTaken is set.
  const canReply = runId !== null && sourceRef !== null;
  // These buttons are not taken from the item's own actions, so the action that handlePrimaryClick
  // expects is put together here.
  const perform = (type: 'draft_reply' | 'open_source') =>
    handlePrimaryClick({ type, label: '', enabled: true, sourceLink: sourceRef });

  return (
    <FeedCardFrame selected={selected} insight={false} kind="Mail" time={createdAt} onClick={onClick}>
      <FeedCardSummary
        headline={headline}
        teaser={teaser}
        selected={selected}
        onClick={onClick}
        badge={priority && <Pill tone="needs">{priority}</Pill>}
      />
      {sender && <p className="mt-0.75 text-small wrap-anywhere text-ink-3">{sender}</p>}
      {selected && <PublisherFeedDetail item={item} />}
      <div className="mt-2.5">
        <WorkItemActions
          primaryTaken={!canReply}
          actions={[
            ...(canReply
              ? [
                  {
                    id: 'reply',
                    role: 'typed' as const,
                    primary: true,
                    enabled: !isReplying,
                    label: 'Draft a reply',
                    onClick: () => perform('draft_reply'),
                  },
                ]
              : []),
            ...(sourceRef
              ? [
                  {
                    id: 'open',
                    role: 'typed' as const,
                    label: sourceRef.label,
                    onClick: () => perform('open_source'),
                  },
                ]
              : []),
            {
              id: 'read',
              role: 'exit',
              label: 'Mark read',
              enabled: !reading.isPending,
              // Only opens the dialog; the server is called from its onConfirm.
              onClick: () => setIsConfirming(true),
            },
          ]}
          menuItems={todoItems}
          teachItems={surface === 'home' ? exits : undefined}
        />
      </div>
      {panel && (
        <div data-card-content className="mt-2.5">
          {panel}
        </div>
      )}
      <ConfirmDialog
        open={isConfirming}
        onOpenChange={setIsConfirming}
        title="Mark this message read?"
        description="Removes Gmail’s Unread label from exactly this message. Nothing is archived, deleted, or sent."
        confirmLabel="Mark read"
        variant="go"
        onConfirm={() => {
          // Closed before the request goes out, so the dialog does not wait for the server. A
          // failure is then told by toast.
          setIsConfirming(false);
          reading.markRead();
        }}
      />
    </FeedCardFrame>
  );
}
