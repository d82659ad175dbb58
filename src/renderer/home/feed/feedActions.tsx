/*
 * Turns a click on a card's button into an opened source, a reply, a question or a chat, and hands
 * back the panel to draw below the card. Opening a source or starting a reply marks the card as
 * acted on; a question does not.
 */
import { MessageCircle, Reply, SquareArrowOutUpRight } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { useCardActions } from '#renderer/cards/CardActionPanels.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { FeedActionType, ResolvedFeedAction } from '#shared/feed/index.ts';
import type { HomeFeedItem } from '#shared/home/index.ts';
import { GoOnInChat } from './GoOnInChat.tsx';

const ICONS: Partial<Record<FeedActionType, typeof Reply>> = {
  ask_followup: MessageCircle,
  draft_reply: Reply,
  open_source: SquareArrowOutUpRight,
};

export function ActionIcon({ type }: { type: FeedActionType }) {
  const Icon = ICONS[type];
  return Icon ? <Icon className="size-3.5!" /> : null;
}

/** What a card's buttons do, and the panel in which an answer or a reply appears. */
export function useFeedActions(item: HomeFeedItem) {
  const { id, runId } = item;
  const [isWriting, setWriting] = useState(false);
  const { feed } = api.useUtils();
  // The list is fetched anew after a failure too.
  const markActed = api.feed.markActed.useMutation({
    onSettled: () => void feed.listItems.invalidate(),
  });
  const source = api.runs.openSourceLink.useMutation({
    onSuccess: () => markActed.mutate({ id }),
    onError: toastError,
  });
  const run = useCardActions({ runId, feedItemId: id, onReplyStarted: () => markActed.mutate({ id }) });

  // Opening a source needs no run, so it comes before that check. What no branch takes, such as
  // `ask_followup`, opens or closes the chat.
  function handlePrimaryClick({ type, sourceLink, query }: ResolvedFeedAction) {
    if (type === 'open_source') {
      if (sourceLink) source.mutate({ url: sourceLink.url });
      else toast.error('No source link');
    } else if (!runId) toast.error('No linked run for this action');
    else if (type === 'draft_reply' && sourceLink) run.reply(sourceLink);
    else if (type === 'run_query' && query) run.ask(query);
    else setWriting(!isWriting);
  }
  // An open chat hides the panel of a reply or an answer, which returns when it closes.
  const panel = isWriting && runId ? <GoOnInChat card={item} runId={runId} /> : run.panel;
  return { handlePrimaryClick, isReplying: run.isReplying, panel };
}
