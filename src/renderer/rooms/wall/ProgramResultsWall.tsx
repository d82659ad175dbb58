/*
 * Draws the Work tab. The room's results are folded into cards, and what is selected comes from
 * the room's activeItem or, for a deliverable, from local state. When the active module brings its
 * own WorkPanel, that panel replaces the rest; otherwise cards grouped by sender come first, then
 * the remaining cards with the review's deliverables between open and resolved ones. A review that
 * finishes while the wall is mounted can open its first card by itself.
 */
import { Inbox } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Link, useSearchParams } from 'react-router';
import { workHandoffAfterReview } from '#renderer/cards/room/cardLists.ts';
import { ProgramWorkCard } from '#renderer/cards/room/ProgramWorkCard.tsx';
import { useSenderCardView } from '#renderer/cards/senders/useSenderCardActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { programWorkItemOrder, type ListedCard } from '#shared/rooms/index.ts';
import { ExpenseHolds } from '../details/schedule/ExpenseSettings.tsx';
import type { CardOptions, WorkPanelProps } from '../programViews.ts';
import { useRoom } from '../screen/roomContext.ts';
import { ProgramSenderCards } from './reviews/ProgramSenderCards.tsx';
import type { SaveToKnowledge } from './WallDocuments.tsx';
import { ReadyExpenses } from './ReadyExpenses.tsx';
import { isRecordResolved, nextPendingCard, wallCards } from './wallOrder.ts';
import { wallPanes } from './wallTabs.ts';

const PAGE = 30;
const PLANS_POLL_MS = 30_000;

/** Some rooms bring their results as briefings, which stand on Home. */
function NoCards() {
  const { key } = useRoom();
  const told = api.programs.roomMoments.useQuery(key).data?.moments;
  // One scan result that found something is enough; a missing count is taken as 0.
  const hasResults = told?.some(({ type, payload }) => type === 'scan_result' && (payload.found ?? 0) > 0);
  return hasResults ? (
    <EmptyState
      icon={Inbox}
      title="Nothing waits for you"
      text="What this room has found stands on Home."
      action={
        <Link to="/" className={buttonStyles({ size: 'sm' })}>
          See it on Home
        </Link>
      }
    />
  ) : (
    <EmptyState
      icon={Inbox}
      title="No work to show yet"
      text="What this room finds or drafts for you will appear here. Its questions stand in the conversation."
    />
  );
}

/** The Work tab: a room's cards, or its program's own list with the cards inside it. */
export function ProgramResultsWall({ onSave }: { onSave: SaveToKnowledge }) {
  const room = useRoom();
  const { key, view, results, activeItem, openResult, closeResult } = room;
  const utils = api.useUtils();
  // Serves only the loading and error states below; the cards themselves are built from the room's
  // results.
  const listing = api.programs.roomResults.useQuery(key);
  const reviews = api.programs.workSessions.useQuery(key).data;
  const nextActions = api.programs.roomNextActions.useQuery(key, { refetchInterval: PLANS_POLL_MS }).data;
  const queue = api.programs.roomQueueState.useQuery(key, { enabled: room.session !== undefined }).data;
  const [params] = useSearchParams();
  const [limit, setLimit] = useState(PAGE);
  // The link sets only the initial value; later changes to the address do not move it.
  const [activeAggregate, setActiveAggregate] = useState(params.get('deliverable'));

  const latest = reviews?.[0];
  // An id in the link that matches no session falls back to the first one in the list.
  const review = reviews?.find(({ id }) => id === params.get('workSession')) ?? latest;
  // Only what was read from a connected source has senders.
  const bySender = Boolean(
    review && room.program.workContract?.sourceAdapter && !(room.moduleActive && view.WorkPanel),
  );
  const senders = useSenderCardView(key, review?.id, bySender);
  const aggregates = review?.session.deliverables.filter(({ kind }) => kind !== 'action') ?? [];
  // The order comes from the latest session even when the link points to an older review.
  const entries = wallCards(results, latest ? programWorkItemOrder(latest.session) : []);
  const cards = entries.map(({ item }) => item);
  const isActive = ({ id }: ListedCard) => activeItem === `record:${id}`;
  // A link to a copy opens the card that stands for it.
  const selected = entries.find(({ item, copies }) => isActive(item) || copies.some(isActive))?.item;

  // A card and a deliverable are not open together: this clears the deliverable, and openAggregate
  // closes the card.
  function open({ id }: Pick<ListedCard, 'id'>) {
    setActiveAggregate(null);
    openResult({ kind: 'record', id });
  }
  function openAggregate(id: string | null) {
    closeResult();
    setActiveAggregate(id);
  }
  // Goes to the next pending card after the selected one, and failing that to the first active
  // deliverable, provided the wall has a pane for it. With neither, nothing changes.
  function nextPending() {
    const next = selected && nextPendingCard(cards, selected.id);
    const digest = wallPanes.Deliverable && aggregates.find(({ status }) => status === 'active');
    if (next) open(next);
    else if (digest) openAggregate(digest.id);
  }
  // The listing has to be read again first, since the new card may not be in the cache yet. If it
  // is still absent after that, nothing opens.
  async function openWrittenCard(cardId: string) {
    await utils.programs.roomResults.invalidate(key);
    const written = utils.programs.roomResults.getData(key)?.find(({ id }) => id === cardId);
    if (written) open(written);
  }

  // A review that ends while the owner watches hands over to its first card, unless they are in one.
  const watched = useRef<string>(undefined);
  // Runs when the latest session's id or status changes, but reads the current selection and
  // cards. Session A seen as 'processing' is remembered, so the change to its next status passes
  // the second test. A session that was already finished when the wall mounted was not remembered
  // and stops there.
  const handOff = useEffectEvent(() => {
    if (latest?.session.status === 'processing') watched.current = latest.id;
    if (watched.current !== latest?.id) return;
    const deepLinked = params.has('result') || params.has('workSession');
    const selectFirst = !selected && !room.moduleActive;
    const handoff = workHandoffAfterReview({
      deepLinked,
      latest,
      opened: undefined,
      selectFirst,
      results: cards,
    });
    if (!handoff) return;
    // Forgotten before the card is opened, so that one watched review hands over once.
    watched.current = undefined;
    const first = cards.find(({ id }) => handoff.activeId === `record:${id}`);
    if (first) openResult(first);
  });
  useEffect(() => handOff(), [latest?.id, latest?.session.status]);

  // Builds the card for every place that shows one, so selection, copies and follow-through are
  // worked out alike. The options let a caller embed it in its own row.
  const workCardFor = (
    card: ListedCard,
    options: CardOptions & { embedded?: boolean; rowless?: boolean } = {},
  ) => (
    <ProgramWorkCard
      key={card.id}
      {...key}
      {...options}
      result={card}
      leadName={room.program.personas[0]?.name ?? room.program.name}
      busy={room.requestBusy}
      caseQueue={queue?.adopted}
      selected={card === selected}
      copies={entries.find(({ item }) => item === card)?.copies.map(({ id }) => id)}
      followThrough={nextActions?.find(
        ({ cardId, status }) => cardId === card.id && (status === 'planned' || status === 'working'),
      )}
      onSelect={() => open(card)}
      onClose={closeResult}
      onNext={nextPending}
      onOpenActivity={wallPanes.Activity && (() => room.wall.openActivity())}
      onSaveToKnowledge={() => onSave(card)}
      onSendAnswers={room.sendResultAnswers}
    />
  );

  // Passed both to a module's WorkPanel and to the sender cards, which therefore open, close and
  // save cards through the same functions as the wall.
  const ownList: WorkPanelProps = {
    ...key,
    openCardId: selected?.id,
    onToggleCard(cardId) {
      if (cardId === selected?.id) closeResult();
      else open({ id: cardId });
    },
    // Searches the unfolded results, so the id of a folded copy is found as well.
    onSaveCard(cardId) {
      const card = results.find(({ id }) => id === cardId);
      if (card) onSave(card);
    },
    renderCard(cardId, options) {
      const card = results.find(({ id }) => id === cardId);
      return card && workCardFor(card, { ...options, embedded: true, rowless: true });
    },
  };
  // Stands before the listing check, so the module's panel appears without waiting for the
  // listing. The pattern takes the bare id, 'abc' from 'record:abc', and gives undefined when the
  // active item is of another kind.
  if (room.moduleActive && view.WorkPanel) {
    // Its lines may know a card before the room's listing does, and it folds no copies.
    return <view.WorkPanel {...ownList} openCardId={/^record:(.+)/.exec(activeItem ?? '')?.[1]} />;
  }
  // An error is shown only while there is no data; a failed refetch leaves the cards already read
  // in place.
  if (!listing.data) {
    return listing.error ? (
      <ErrorState
        title="The room's work could not be read"
        text={listing.error.message}
        onRetry={() => void listing.refetch()}
      />
    ) : (
      <LoadingRows rows={3} />
    );
  }

  const { WorkHeader, Deliverable } = wallPanes;
  const senderCards = review && bySender && (
    <ProgramSenderCards
      {...ownList}
      workSessionId={review.id}
      scrollToTop={params.has('workSession') && !params.has('deliverable') && !params.has('result')}
      renderOtherCard={(cardId) => {
        // Unlike renderCard in ownList, this draws the whole card with its row, and only from the
        // folded cards.
        const card = cards.find(({ id }) => id === cardId);
        return card && workCardFor(card);
      }}
      openCard={openWrittenCard}
      onSendAnswers={room.sendResultAnswers}
    />
  );
  // The wall lists what the senders do not show, which is every card when they cannot be read.
  const withSenders = new Set([
    ...(senders.data?.cards.flatMap(({ lines }) => lines.map(({ cardId }) => cardId)) ?? []),
    ...(senders.data?.otherCardIds ?? []),
  ]);
  // With cards a, b and c, and senders that show a and b, only c is listed here. While the senders
  // load nothing is listed, or cards would appear first here and then move. After a failed read
  // the set is empty, so all three are listed.
  const listed = senderCards ? cards.filter(({ id }) => !senders.isPending && !withSenders.has(id)) : cards;
  // Also holds while the senders are loading or could not be read, which keeps the empty state
  // from appearing beside them.
  const hasSenders = senderCards && (!senders.data || withSenders.size > 0);
  // The selected card is kept beyond the limit: with a limit of 30 and the selection at place 40,
  // 31 cards are shown.
  const shown = listed.filter((card, place) => place < limit || card === selected);
  const digests =
    review && Deliverable
      ? aggregates.map((deliverable) => {
          // A selected card takes precedence, so a deliverable named in the link stays closed
          // while a card is open.
          const isOpen = !selected && deliverable.id === activeAggregate;
          const onToggle = () => openAggregate(isOpen ? null : deliverable.id);
          return (
            <Deliverable
              key={deliverable.id}
              review={review}
              selected={isOpen}
              {...{ deliverable, onToggle, openWrittenCard }}
            />
          );
        })
      : [];

  return (
    <>
      {WorkHeader && <WorkHeader />}
      {view.Pipeline && <view.Pipeline />}
      {cards.some((card) => card.record.expenseCandidate && !isRecordResolved(card)) && <ExpenseHolds />}
      <ReadyExpenses cards={cards} />
      {senderCards}
      {/* One list, so that a card keeps its state when it is closed and moves down. */}
      {[
        ...shown.filter((card) => !isRecordResolved(card)).map((card) => workCardFor(card)),
        ...digests,
        ...shown.filter(isRecordResolved).map((card) => workCardFor(card)),
      ]}
      {(shown.length < listed.length || room.showOlder) && (
        <div className="border-t border-line p-3 text-center">
          <Button
            size="sm"
            variant="quiet"
            onClick={() => {
              // Older results are requested once the new limit exceeds what is listed. From a
              // limit of 30, 45 listed cards give 60 > 45 and ask for more; 75 listed cards only
              // reveal the next 30.
              setLimit(limit + PAGE);
              if (limit + PAGE > listed.length) room.showOlder?.();
            }}
          >
            Show more
          </Button>
        </div>
      )}
      {!hasSenders && !view.Pipeline && shown.length + digests.length === 0 && <NoCards />}
    </>
  );
}
