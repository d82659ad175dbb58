/*
 * Loads the Work list, has the inbox checked when the tab opens, and draws the cards by section
 * with their notes and the open card. The outer component owns the queries and hands loaded data
 * to `Work`, where `useWorkPanel` supplies the order, the filter, the note and the actions. `Work`
 * then decides where the note and the open card stand: in their sender's card, above the list, or
 * as an insert where a card stood before. Polling may change the list at any time, so these places
 * are worked out anew in each drawing.
 */
import { useIsMutating } from '@tanstack/react-query';
import { Inbox } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { ProgramSenderCard } from '#renderer/cards/senders/ProgramSenderCard.tsx';
import type { WorkPanelProps } from '#renderer/rooms/programViews.ts';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { INBOX_UNREADABLE_SENDER_KEY, type InboxWorkPanelView } from '#shared/inbox/index.ts';
import type { SenderCard } from '#shared/rooms/index.ts';
import { InboxSenderSummary, InboxSummarizeButton } from '../notes/InboxSenderSummary.tsx';
import { rowOfCard } from '../notes/workNote.ts';
import { WorkNoteView } from '../notes/WorkNoteView.tsx';
import { useInboxWork } from '../useInboxWork.ts';
import { InboxWorkChips } from './InboxWorkChips.tsx';
import { CardOffWork, OpenCard, useLastPlace } from './OpenCard.tsx';
import { inboxShortAddress, inboxSinceText } from './statusWords.ts';
import { useWorkPanel } from './useWorkPanel.ts';
import { WorkHeader, WorkStrip } from './WorkHeader.tsx';
import type { WorkSection } from './workOrder.ts';
import { SECTION_TITLES, WorkSections, type Insert } from './WorkSections.tsx';

const ADDRESS_WIDTH = 40;

/**
 * Told in a note whose card went to another section while the note stayed behind.
 */
const sectionMoved = (section: WorkSection) => `Now under “${SECTION_TITLES[section]}”.`;

/** The Inbox room's Work tab: all unread mail that is on Work, by sender. */
export function InboxWorkPanel(props: WorkPanelProps) {
  const { workspaceId } = props;
  const { inbox, programs } = api.useUtils();
  // The room's own button waits for its check, which may be over between two polls.
  const isChecking = useIsMutating({ mutationKey: [['programs', 'runModuleCycle']] }) > 0;
  const { data: work, error, refetch } = useInboxWork(workspaceId, isChecking);
  // The returned promise keeps isOpening true until the list was fetched again, so the list counts
  // as being checked until its result is there.
  const { mutate: check, isPending: isOpening } = api.inbox.check.useMutation({
    onSettled: () => inbox.work.invalidate(),
  });
  // Runs when the tab opens and when the workspace changes. The timeout makes the check start
  // after about a second even if the browser never gets idle, and the cleanup cancels one that has
  // not started.
  useEffect(() => {
    // The list is drawn first, and then once more as one that is being checked.
    const waiting = requestIdleCallback(() => check({ workspaceId, kind: 'open' }), { timeout: 1000 });
    return () => cancelIdleCallback(waiting);
  }, [check, workspaceId]);
  // The tab counts the room's cards, and would lag behind the list.
  const needYou = work?.counts.needYou;
  // Depends on the number alone, so a poll that leaves the count as it was refreshes nothing.
  // `void` keeps the promise from being returned to React, which takes only a cleanup function.
  useEffect(() => void programs.roomResults.invalidate(), [programs, needYou]);

  // Data comes before the error: if a later poll fails, the list already loaded stays, and the
  // error screen appears only when there has never been one.
  if (work) return <Work {...props} work={work} isChecking={isChecking || isOpening} />;
  if (!error) return <LoadingRows rows={4} />;
  return (
    <ErrorState title="The inbox could not be shown" text={error.message} onRetry={() => void refetch()} />
  );
}

/**
 * Tells apart the reasons for an empty list: still reading, nothing read yet, no inbox chosen, or
 * all mail dealt with. The order of the tests matters, as only the last text claims that
 * everything is done.
 */
function NoMail({ work: { account, connection, firstRun, running } }: { work: InboxWorkPanelView }) {
  const { openSources } = useRoom();
  // A waiting first run counts as loading only while something is running; otherwise it would show
  // loading rows with no end in sight.
  if (firstRun.phase === 'running' || (running && firstRun.phase === 'waiting'))
    return <LoadingRows rows={3} />;
  if (!account || firstRun.phase === 'waiting') {
    // An account, or a connection without a chosen account, gets the message of the first run.
    // Only when both are missing is the owner asked to choose an inbox.
    if (account || connection.connected)
      return <EmptyState icon={Inbox} title="No email yet" text={firstRun.message} />;
    return (
      <EmptyState
        icon={Inbox}
        title="No inbox is connected"
        text="Choose the Gmail inbox that this room reads."
        action={
          <Button size="sm" onClick={openSources}>
            Choose the inbox
          </Button>
        }
      />
    );
  }
  // The filter drops an empty part, so no stray space is left when there is no date to tell.
  const span = [inboxShortAddress(account, ADDRESS_WIDTH), inboxSinceText(firstRun.since)]
    .filter(Boolean)
    .join(' ');
  return (
    <EmptyState
      icon={Inbox}
      title="Nothing on Work"
      text={`All unread email at ${span} is dealt with. New email will appear here.`}
    />
  );
}

function Work({
  work,
  isChecking,
  ...props
}: WorkPanelProps & { work: InboxWorkPanelView; isChecking: boolean }) {
  const { workspaceId, openCardId, renderCard } = props;
  const panel = useWorkPanel(props, work, isChecking);
  const { list, note, lineActions, actions, scrollTarget } = panel;
  // Follows the open card while it is on the list, to have a place for it once it has gone.
  const lastPlace = useLastPlace(openCardId, list);

  const root = useRef<HTMLDivElement>(null);
  // `nearest` does not scroll when the card is already in view. The key is escaped because it
  // stands inside a quoted selector, where a quotation mark would break it.
  useEffect(() => {
    if (!scrollTarget?.senderKey) return;
    root.current
      ?.querySelector(`[data-sender-key="${CSS.escape(scrollTarget.senderKey)}"]`)
      ?.scrollIntoView({ block: 'nearest' });
  }, [scrollTarget]);
  // Runs only when another card is opened, so a poll that redraws the list does not pull the owner
  // back to it.
  useEffect(() => {
    if (openCardId)
      root.current
        ?.querySelector(`[data-card-id="${CSS.escape(openCardId)}"]`)
        ?.scrollIntoView({ block: 'nearest' });
  }, [openCardId]);

  // Found anew in the current list by key, since the card objects change with each fetch. A note
  // without a card key finds none.
  const noteCard = list.cards.find(({ senderKey }) => senderKey === note?.place.cardKey);
  const noteSection = noteCard && list.sectionOf(noteCard);
  // False when the card moved to another section, and also when it left the list: its section is
  // then undefined and differs from the one kept in the note. A note above the list has null
  // there, so it is not in place either, and the header draws it.
  const isInPlace = noteSection === note?.place.section;
  // Only a card that is still listed, but elsewhere, gives a text for movedTo. The key by note id
  // starts a fresh view for the next note.
  const noteNode = note && (
    <WorkNoteView
      key={note.id}
      {...{ workspaceId, note, lineActions }}
      movedTo={noteSection && !isInPlace ? sectionMoved(noteSection) : undefined}
      movesLater={panel.movesLater}
      onMoveNow={panel.moveNow}
      onChange={panel.changeNote}
      onClose={panel.closeNote}
    />
  );
  // Looks through all cards of the answer, not the ordered list. The open card is thus drawn apart
  // only when none of its lines is on Work any more.
  const offWork = openCardId && !rowOfCard(openCardId, work.view.cards) && (
    <CardOffWork key={openCardId} cardId={openCardId} {...{ panel, renderCard }} />
  );
  // These stand in the list without a card of their own, so a note or an open card does not vanish
  // under the owner when its sender moves or goes.
  const inserts: Insert[] = [
    ...(note && !isInPlace ? [{ id: 'note', place: note.place, node: noteNode }] : []),
    ...(offWork ? [{ id: 'card', place: lastPlace, node: offWork }] : []),
  ];

  // The first card that needs the owner gets the emphasis, as long as no card is open.
  const next = list.cards.find((card) => list.sectionOf(card) === 'needs');

  function renderSender(sender: SenderCard) {
    const { senderKey, name } = sender;
    // Compares objects, not keys, as the test against `next` does, so the sections must hand over
    // the very cards of `list.cards`. That is why `withNotes` is applied only to the prop and not
    // to `sender` beforehand.
    const hasNote = sender === noteCard && isInPlace;
    const noteRow = hasNote && note?.place.rowId;
    const showsSummary = panel.summaries.has(senderKey);
    const toggleSummary = () => panel.toggleSummary(senderKey);
    // `undo` is null in the card, as the state of the undo lives in `lineActions`, which goes to
    // the strip in the header.
    return (
      <ProgramSenderCard
        sender={panel.withNotes(sender)}
        workSessionId={null}
        openCardId={openCardId ?? null}
        onToggleCard={panel.toggleCard}
        renderCard={(cardId) => <OpenCard {...{ cardId, panel, renderCard, sender }} />}
        actions={actions}
        emphasis={sender === next && !openCardId ? 'needs_you' : undefined}
        markAll="menu"
        ranking
        headerNote={hasNote ? noteNode : undefined}
        lineNote={noteRow ? { rowId: noteRow, node: noteNode } : undefined}
        headerExtra={
          !senderKey.startsWith(INBOX_UNREADABLE_SENDER_KEY) && (
            <InboxSummarizeButton open={showsSummary} onToggle={toggleSummary} />
          )
        }
        headerPanel={
          showsSummary && (
            <InboxSenderSummary {...{ workspaceId, senderKey, name }} onCollapse={toggleSummary} />
          )
        }
        undo={null}
        onMarkSender={(markRead) => lineActions.markSender(sender, markRead)}
        onUndo={lineActions.undoSender}
      />
    );
  }

  // A note without a section goes into the header, and an open card whose last place has no
  // section comes right below it. Both thus stay visible when the list is empty.
  return (
    // What is scrolled to, or takes the focus, must not end under the header.
    <div ref={root} className="[&_:is(article,li,button,textarea)]:scroll-mt-24">
      <WorkHeader work={work} note={note?.place.section === null && noteNode}>
        <InboxWorkChips
          chips={panel.chips}
          chosen={panel.filter}
          busy={actions.pending}
          onRankTopic={panel.rankTopic}
          onFilter={(filter) => {
            // A filter can make the list much shorter, so the panel is scrolled back to its start
            // and the owner does not end up below the remaining cards.
            panel.setFilter(filter);
            root.current?.scrollIntoView();
          }}
          strip={<WorkStrip lineActions={lineActions} held={list.held} onShow={panel.showNewMail} />}
        />
      </WorkHeader>
      {offWork && lastPlace.section === null && (
        <div className="border-b border-line px-4 py-1">{offWork}</div>
      )}
      {/* Not on entering: the list may come to stand under a pointer that rests. */}
      <div onPointerMove={panel.pointAt} onPointerLeave={panel.pointAway}>
        <WorkSections
          {...{ list, inserts, renderSender }}
          isWanted={({ senderKey, lines }) =>
            senderKey === scrollTarget?.senderKey || lines.some(({ cardId }) => cardId === openCardId)
          }
        />
      </div>
      {work.view.cards.length === 0 && <NoMail work={work} />}
    </div>
  );
}
