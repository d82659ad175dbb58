/*
 * Lists a review's mail by sender, in one section for what needs the owner and one for what is
 * handled. The data, the errors, the marking and its undo come from useSenderCardActions, which is
 * given runTask to turn a message into a card and send the room a task about it. Cards that belong
 * to no line join the first section, drawn by the caller. Two effects scroll: one to the open
 * card, one to the top of the list when the caller asks for it.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { ProgramSenderCard } from '#renderer/cards/senders/ProgramSenderCard.tsx';
import { SenderSection } from '#renderer/cards/senders/SenderPieces.tsx';
import { useSenderCardActions, type RunTask } from '#renderer/cards/senders/useSenderCardActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import type { SenderCard } from '#shared/rooms/index.ts';
import type { WorkPanelProps } from '../../programViews.ts';
import type { Room } from '../../screen/roomContext.ts';

interface ProgramSenderCardsProps extends WorkPanelProps {
  workSessionId: string;
  scrollToTop: boolean;
  /** A card that stands on no line, as a row of its own. Nothing for one that the wall does not show. */
  renderOtherCard: (cardId: string) => ReactNode;
  /**
   * Awaited before the task is sent, so the card is open by the time the answer can arrive.
   */
  openCard: (cardId: string) => Promise<void>;
  onSendAnswers: Room['sendResultAnswers'];
}

/**
 * One line that needs the owner is enough to put the whole sender under "Needs you".
 */
const needsOwner = ({ lines }: SenderCard) => lines.some(({ needsYou }) => needsYou);

/** The mail that a room has reviewed, by sender. */
export function ProgramSenderCards(props: ProgramSenderCardsProps) {
  const { workspaceId, programId, workSessionId, openCardId, scrollToTop } = props;
  // The plain client, because runTask makes its call inside an async function, where no hook may
  // be used.
  const { programs } = api.useUtils().client;

  // The mail becomes a card first, so that the room's answer has a place.
  const runTask: RunTask = async (
    { workSessionId: id, deliverableId, sourceItemId },
    { label, objective },
  ) => {
    // A message without a deliverable cannot be promoted, so the task ends here without an error.
    if (!deliverableId) return;
    const session = await programs.promoteWorkMember.mutate({ workspaceId, id, deliverableId, sourceItemId });
    // The mutation returns the whole session, so the message has to be looked up again by its id
    // to learn which card it became.
    const item = session.classifications.find((one) => one.sourceItemId === sourceItemId);
    if (!item?.workItemId) return;
    await props.openCard(item.workItemId);
    // The answer is tied to this revision of the card; 1 stands in when the session names none.
    const target = { kind: 'record', id: item.workItemId, revision: item.workItemRevision ?? 1 } as const;
    // A refusal comes through the callback and not as a rejection, so it is collected here and
    // thrown after the call. Otherwise a refused task would look like one that was sent.
    const refusals: string[] = [];
    const onRefused = (reason: string) => void refusals.push(reason);
    await props.onSendAnswers(`${label}\n\n${objective}`, target, { cardAction: true, onRefused });
    if (refusals.length > 0) throw new Error(refusals[0]);
  };
  const list = useSenderCardActions({ workspaceId, programId }, workSessionId, runTask);
  const view = list.query.data;
  // Empty while loading and after a failed first load, so neither section is drawn then.
  const senders = view?.cards ?? [];

  const frame = useRef<HTMLDivElement>(null);
  // Only when the open card moves: any other change would pull the list from under the owner's hand.
  const openPlace = senders.findIndex(({ lines }) => lines.some(({ cardId }) => cardId === openCardId));
  useEffect(() => {
    if (!openCardId) return;
    // The id is escaped, since a quote in it would break the selector. With "nearest", a card
    // already in full view does not move.
    frame.current
      ?.querySelector(`[data-card-id="${CSS.escape(openCardId)}"]`)
      ?.scrollIntoView({ block: 'nearest' });
  }, [openCardId, openPlace]);
  // A yes or no instead of the length: going from 0 to 3 senders triggers the scroll to the top,
  // going from 3 to 4 does not.
  const isFilled = senders.length > 0;
  useEffect(() => {
    if (scrollToTop && isFilled) frame.current?.scrollIntoView({ block: 'start' });
  }, [scrollToTop, isFilled]);

  // Each sender lands in exactly one of the two lists and keeps its order there. The first one
  // waiting is the one that gets the emphasis.
  const [waiting, handled] = [senders.filter(needsOwner), senders.filter((sender) => !needsOwner(sender))];
  // Cards for which the caller renders nothing are taken out before counting, so the number beside
  // "Needs you" matches the rows.
  const others = view?.otherCardIds.map(props.renderOtherCard).filter(Boolean) ?? [];
  const cardOf = (sender: SenderCard) => (
    <ProgramSenderCard
      key={sender.senderKey}
      sender={sender}
      workSessionId={view?.workSessionId ?? null}
      openCardId={openCardId ?? null}
      onToggleCard={props.onToggleCard}
      renderCard={(cardId) =>
        props.renderCard(cardId, {
          rowSummary: sender.lines.find((line) => line.cardId === cardId)?.summary ?? undefined,
        })
      }
      actions={list.actions}
      undo={list.undo}
      onMarkSender={(markRead) => list.markSender(sender.senderKey, markRead)}
      onUndo={list.undoMark}
      emphasis={sender === waiting[0] ? 'needs_you' : undefined}
    />
  );

  return (
    <div ref={frame}>
      {list.query.isError && (
        <p role="alert" className="px-4 py-3 text-ui text-failed-ink">
          Reviewed mail could not load.{' '}
          <Button size="sm" onClick={() => void list.query.refetch()}>
            Retry
          </Button>
        </p>
      )}
      {list.error && (
        <p role="alert" className="sticky top-0 z-10 bg-failed-tint px-4 py-2 text-ui text-failed-ink">
          {list.error}
        </p>
      )}
      {waiting.length + others.length > 0 && (
        <SenderSection title="Needs you" count={waiting.length + others.length}>
          {waiting.map(cardOf)}
          {others}
        </SenderSection>
      )}
      {handled.length > 0 && (
        <SenderSection title="Handled for you" count={handled.length}>
          {handled.map(cardOf)}
        </SenderSection>
      )}
      {list.confirmation}
    </div>
  );
}
