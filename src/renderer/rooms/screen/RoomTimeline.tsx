/*
 * Merges a room's moments, messages, requests and standing rules into one list in order of time
 * and draws it as a scrolling log. Each source is first turned into items with an id, a time and
 * ready-made content, so that sorting, cutting and drawing need not know where an item came from.
 * The prefix of an id carries meaning throughout: `gate:` marks what waits for the owner, which is
 * neither cut off nor drawn late. Most rows start as blanks and are filled when they come into
 * view, while the scrolling hooks keep the end in sight.
 */
import { BookMarked, MessagesSquare } from 'lucide-react';
import { useDeferredValue, useEffect, useMemo, useState, type ComponentType, type ReactNode } from 'react';
import { useScrollFollowing } from '#renderer/chat/session/useScrollFollowing.ts';
import { useFollowingEnd } from '#renderer/chat/thread/useFollowingEnd.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import {
  firstRunMomentId,
  standingRuleKey,
  type ProgramRoomRequest,
  type RoomMoment,
} from '#shared/rooms/index.ts';
import { RoomConversationMessage, RoomRequestRows } from '../conversation/RoomConversationItem.tsx';
import type { RowHost } from '../conversation/RoomReply.tsx';
import { isSilentRequest } from '../conversation/requestStates.ts';
import type { RoomConversation } from '../conversation/useRoomConversation.ts';
import { RoomWaitingJump } from '../timeline/RoomWaitingJump.tsx';
import { SetupCardsOfRequest } from '../setup/RoomSetupCards.tsx';
import { TypingLines } from '../timeline/TypingLines.tsx';
import { useMomentItems } from '../timeline/useMomentItems.tsx';
import { RoomStoppedRunCard } from '../wall/RoomStoppedRunCard.tsx';
import { useRoom } from './roomContext.ts';

/**
 * Limits the list while the shared chat is off. Of 75 items, those at 15 to 74 stay, and of the
 * first 15 just the gates.
 */
const CLASSIC_ITEMS = 60;
/** So many of the last rows are drawn before anything is known of what is in view. Long ones fill a window. */
const ROWS_AT_ONCE = 5;

/** Its id begins with its kind, which orders things of the same instant. */
interface TimelineItem {
  /**
   * Also the React key of its row, so it must be unique across the merged sources and stay the
   * same when the item is read again.
   */
  id: string;
  /** ISO-8601. */
  at: string;
  content: ReactNode;
}

interface RoomTimelineProps {
  host: RowHost;
  talk: RoomConversation;
  /**
   * Undefined counts as no rules.
   */
  rules: readonly { id: string; text: string; at: string }[] | undefined;
  /** Stands at the end. */
  panel: ReactNode;
  /** What the room tells, in place of its moments. */
  told?: readonly TimelineItem[];
  /** Drawn before the first item of each day. */
  DayDivider?: ComponentType<{ at: string }>;
}

/**
 * Gives -1, 0 or 1 by plain string order, whatever the locale. That puts ISO times in order as
 * long as they share one format and time zone.
 */
const compare = (a: string, b: string) => Number(a > b) - Number(a < b);

/**
 * The calendar day in the local time zone. Undefined stays undefined, so the first item, which has
 * none before it, differs from its predecessor and gets a divider.
 */
const dayOf = (at: string | undefined) => at && new Date(at).toDateString();

/**
 * The wrapper has padding of its own, so `empty:hidden` takes it out of the layout when the
 * request yields no cards.
 */
const setupCardsOf = (request: ProgramRoomRequest) => (
  <div className="-mt-3 max-w-[49.25rem] pr-6 pb-3 pl-15 empty:hidden">
    <SetupCardsOfRequest request={request} />
  </div>
);

/**
 * Where the chat is shared, the entries hold both messages and work, and the requests merely
 * supply newer copies. Otherwise the entries give the chat messages and the requests give the
 * turns. The result is not sorted; the caller does that after merging.
 */
function conversationItems(
  host: RowHost,
  { entries, requests }: Pick<RoomConversation, 'entries' | 'requests'>,
  shared: boolean,
  moments: readonly RoomMoment[] = [],
) {
  const digested = new Set(moments.map(({ reviewRunId }) => reviewRunId));
  // A run counts as told by a moment if it completed without a document. One that failed or made
  // an artifact still speaks for itself.
  const isTold = ({ runId, state, artifact }: ProgramRoomRequest) =>
    state === 'completed' && !artifact && digested.has(runId);
  // Requests are read more often than the conversation.
  const fresh = new Map(requests.map((request) => [request.id, request]));
  // Entries without a request pass the second filter. Unasked ones are dropped, background ones
  // just when a moment already tells of their run.
  const messages = entries
    .filter(({ kind, source }) => (shared ? kind === 'message' : source.kind === 'chat_message'))
    .filter(({ request }) => !request?.unasked && !(request?.background && isTold(request)))
    .map((listed): TimelineItem => {
      // Falls back to the copy in the entry when the request is not among those read, so that a
      // message keeps its request either way.
      const request = listed.request && (fresh.get(listed.request.id) ?? listed.request);
      const content = (
        <>
          <RoomConversationMessage host={host} entry={{ ...listed, request }} />
          {request && listed.role === 'assistant' && setupCardsOf(request)}
        </>
      );
      // The prefix keeps chat ids apart from the other kinds and sorts them before `request:` at
      // the same instant.
      return { id: shared ? listed.id : `chat:${listed.id}`, at: listed.at, content };
    });
  const work = shared
    ? entries.flatMap(({ kind, request }) =>
        kind === 'work' && request ? [fresh.get(request.id) ?? request] : [],
      )
    : requests;
  // The sequence number is padded because ids are compared as strings: unpadded, 10 would come
  // before 9, but 000000000009 comes before 000000000010.
  const turns = work
    .filter((request) => !isSilentRequest(request))
    .map((request) => ({
      id: `request:${String(request.acceptanceSequence).padStart(12, '0')}:${request.id}`,
      at: request.acceptedAt,
      content: (
        <>
          <RoomRequestRows host={host} request={request} isTold={isTold(request)} />
          {setupCardsOf(request)}
        </>
      ),
    }));
  return [...messages, ...turns];
}

/** What is asked, and what has come of the owner's own word. */
const TELLS_AT_ONCE = new Set<RoomMoment['type']>(['receipt', 'setup_ask', 'direvi_ask']);

/** Each of these comes into view when it appears, wherever the owner has scrolled. Later results do not. */
const waitingForOwner = (
  programId: string,
  requests: readonly ProgramRoomRequest[],
  items: readonly Pick<TimelineItem, 'id'>[],
  moments: readonly RoomMoment[] = [],
): string[] => [
  ...requests.flatMap(({ setupItems = [] }) =>
    setupItems.filter(({ state }) => state === 'open').map(({ id }) => id),
  ),
  ...items.map(({ id }) => id).filter((id) => id.startsWith('gate:')),
  ...moments
    .filter(({ id, type }) => TELLS_AT_ONCE.has(type) || id === firstRunMomentId('done', programId))
    .map(({ id }) => id),
];

/** What the cards in the conversation already show as kept. */
const rulesOnCards = (requests: readonly ProgramRoomRequest[]): Set<string> =>
  new Set(
    requests
      .flatMap(({ setupItems = [] }) => setupItems)
      .flatMap((card) =>
        card.kind === 'settings' && card.state === 'applied' ? (card.payload.rules ?? []) : [],
      )
      .map(standingRuleKey),
  );

const RuleRow = ({ text }: { text: string }) => (
  <p className="flex gap-3 py-1.5 pr-6 pl-5 text-ui text-ink-2">
    <span className="grid h-5 w-7 shrink-0 place-items-center">
      <BookMarked className="size-3.5!" />
    </span>
    <span className="min-w-0 wrap-anywhere">
      <b className="font-medium text-ink">Standing rule</b> {text}
    </span>
  </p>
);

/** A reply reads its whole log when it is drawn, so it is drawn only once it comes into view. */
function WhenSeen({ atOnce, children }: { atOnce: boolean; children: ReactNode }) {
  // Takes `atOnce` from the first render only. A row drawn at once stays drawn when newer ones
  // push it out of the last five, and nothing turns a seen row back into a blank.
  const [isSeen, setSeen] = useState(atOnce);
  // Held in state and not in a ref, so that the effect runs when the blank is mounted. When the
  // blank gives way to the content this becomes null, and the cleanup disconnects the observer.
  const [element, setElement] = useState<HTMLElement | null>(null);
  useEffect(() => {
    if (!element) return undefined;
    const observer = new IntersectionObserver(
      (seen) => seen.some(({ isIntersecting }) => isIntersecting) && setSeen(true),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);
  // The browser keeps the view steady by what is drawn already, not by a blank that is about to change its height.
  return isSeen ? (
    <div>{children}</div>
  ) : (
    <div key="blank" ref={setElement} className="h-40 [overflow-anchor:none]" />
  );
}

/** The one history of a room: what it tells, what waits for the owner, and the conversation. */
export function RoomTimeline({ host, talk, rules, panel, told, DayDivider }: RoomTimelineProps) {
  const { key, flags, program } = useRoom();
  // Until the answer is there both are undefined, which `conversationItems` takes as no moments.
  const { intro, moments: digests } = api.programs.roomMoments.useQuery(key).data ?? {};
  const { entries, requests, conversation, stopped } = talk;
  const own = useMomentItems();
  // What the room tells replaces its own moments except the gates, since those still need the
  // owner.
  const moments = told ? [...told, ...own.filter(({ id }) => id.startsWith('gate:'))] : own;
  // With `told` no digests are passed, so no background run is left out as told by a moment that
  // is not shown here.
  const said = useMemo(
    () => conversationItems(host, { entries, requests }, flags.sharedChat, told ? [] : digests),
    [host, entries, requests, flags.sharedChat, told, digests],
  );
  // A request may occur in both lists; the set makes that harmless.
  const onCards = rulesOnCards([...requests, ...entries.flatMap(({ request }) => request ?? [])]);
  // Rules are matched by the key of their text, as the cards carry texts and no rule ids.
  const ruleItems = (rules ?? [])
    .filter(({ text }) => !onCards.has(standingRuleKey(text)))
    .map(({ id, at, text }) => ({ id: `rule:${id}`, at, content: <RuleRow text={text} /> }));
  // At the same instant the ids decide, so `chat:` comes before `gate:`, then `request:`, then
  // `rule:`.
  const all = [...moments, ...said, ...ruleItems].toSorted(
    (a, b) => compare(a.at, b.at) || compare(a.id, b.id),
  );
  // What waits for the owner is never cut off.
  const items = all.filter(
    ({ id }, at) => flags.sharedChat || at >= all.length - CLASSIC_ITEMS || id.startsWith('gate:'),
  );

  const { scrollRef, ...following } = useScrollFollowing();
  const { userHasScrolledUpRef } = following;
  // Background requests and those of other requesters do not count as asked here, so their arrival
  // leaves the string below unchanged.
  const lastAsked = requests.findLast(
    ({ background, requester }) => !background && requester.kind === 'local_user',
  );
  // The ids are joined into one string, which stays equal from render to render until something
  // new is asked or waits. An array would be a new value each time.
  const { setContent } = useFollowingEnd(
    following,
    [lastAsked?.id, ...waitingForOwner(program.id, requests, own, digests)].join(' '),
  );
  // The work beside it is drawn first.
  const isLoaded = useDeferredValue(talk.isLoaded && conversation.data !== undefined, false);
  // Of 20 items, those at 15 to 19 and the gates are drawn at once. A day divider sits inside the
  // row it precedes, so it appears together with that row, and it compares with the previous item
  // left after the cut.
  return (
    // Wider than its sheet, so that flags can stick out.
    <div
      ref={scrollRef}
      role="log"
      aria-label={`Conversation in ${program.name}`}
      aria-live="off"
      // eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by keyboard
      tabIndex={0}
      className="-mt-1 -mr-1 -ml-4 min-h-0 flex-1 overflow-y-auto pt-1 pr-1 pb-0.5 pl-4 -outline-offset-2 [scrollbar-width:none]"
    >
      <div
        ref={setContent}
        className="relative rounded-3 bg-sheet pb-3 shadow-1 [&>:first-child>[data-asked]:first-child]:mt-0 [&>:first-child>[data-asked]:first-child]:border-0"
      >
        {flags.sharedChat && conversation.hasNextPage && (
          <div className="pt-3 text-center">
            <Button
              variant="quiet"
              size="sm"
              pending={conversation.isFetchingNextPage}
              onClick={() => void conversation.fetchNextPage()}
            >
              Show earlier messages
            </Button>
          </div>
        )}
        {isLoaded &&
          items.map(({ id, content, at: time }, at) => (
            <WhenSeen key={id} atOnce={at >= items.length - ROWS_AT_ONCE || id.startsWith('gate:')}>
              {DayDivider && dayOf(time) !== dayOf(items[at - 1]?.at) && <DayDivider at={time} />}
              {content}
            </WhenSeen>
          ))}
        {!isLoaded && !talk.error && <LoadingRows />}
        {talk.error && (
          <ErrorState
            title="The conversation could not be read"
            text={talk.error}
            onRetry={() => void talk.refresh()}
          />
        )}
        {isLoaded && items.length === 0 && !panel && (
          <EmptyState
            icon={MessagesSquare}
            title="Nothing has been said yet"
            text={
              intro ??
              `Tell ${program.personas[0]?.name ?? 'the room'} what to do. Replies and questions appear here, and what is made for you under Work.`
            }
          />
        )}
        {stopped && (
          <div className="py-2 pr-6 pl-15">
            <RoomStoppedRunCard request={stopped} />
          </div>
        )}
        <TypingLines />
        {panel}
      </div>
      <RoomWaitingJump
        scrollArea={following.scrollContainer}
        ids={isLoaded ? items.map(({ id }) => id).filter((id) => id.startsWith('gate:')) : []}
        onJump={() => void (userHasScrolledUpRef.current = true)}
      />
    </div>
  );
}
