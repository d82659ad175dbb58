/** What the Work list holds while it is shown, and how it responds to the owner's actions. */
import { useEffect, useMemo, useRef, useState } from 'react';
import { useSearchParams } from 'react-router';
import type { WorkPanelProps } from '#renderer/rooms/programViews.ts';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { InboxWorkPanelView } from '#shared/inbox/index.ts';
import type { OwnerRank, SenderCard, SenderLine } from '#shared/rooms/index.ts';
import {
  placeOfFailure,
  placeOfRow,
  placeOfSender,
  rowOfCard,
  type NoteContent,
  type NotePlace,
  type WorkNote,
} from '../notes/workNote.ts';
import { useInboxLineActions, type InboxFailure, type RankClick } from '../useInboxLineActions.tsx';
import { useKeptOrder } from './useKeptOrder.ts';
import { filterWork, workChips, type WorkChip, type WorkFilter } from './workChips.ts';

const INBOX_WRITING_NOTE = 'Tavrin is writing the reply.';
/** With these the owner is done with a mail, and with its open card. */
const PUTS_AWAY = /^(?:mark_read|archive|done|not_for_me|unsubscribe|remind_|send_to_room:)/;

/** So long after it last moved, the pointer rests. */
const REST_MS = 6000;

/** While mail is sorted for the first time, the owner watches: only a pointer that moves holds the list then. */
function usePointer(isFirstRun: boolean) {
  const [isPointedAt, setPointedAt] = useState(false);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Clears the timer when the panel goes, so that it does not fire afterwards.
  useEffect(() => () => clearTimeout(rest.current), []);
  const pointAway = () => {
    clearTimeout(rest.current);
    setPointedAt(false);
  };
  // Each call starts the rest period anew. Outside the first run no timer is set, and the pointer
  // holds the list until `pointAway` is called.
  const pointAt = () => {
    clearTimeout(rest.current);
    setPointedAt(true);
    if (isFirstRun) rest.current = setTimeout(pointAway, REST_MS);
  };
  return { isPointedAt, pointAt, pointAway };
}

/**
 * Lays the panel's own notes over the live data. The sender is copied and never changed in place,
 * because the same object belongs to the view; with nothing to add it is returned as it is.
 */
function withReplyNotes(
  sender: SenderCard,
  writingRowId: string | null,
  cardNotes: ReadonlyMap<string, string>,
): SenderCard {
  if (writingRowId === null && cardNotes.size === 0) return sender;
  // The row whose reply is being written comes before any card note, and a status takes the place
  // of its main action. Other lines show their card's note, or else keep their own.
  const noted = (line: SenderLine): SenderLine =>
    line.row && line.rowId === writingRowId
      ? { ...line, note: INBOX_WRITING_NOTE, row: { ...line.row, main: { status: 'Writing…' } } }
      : { ...line, note: cardNotes.get(line.cardId ?? '') ?? line.note };
  return { ...sender, lines: sender.lines.map(noted) };
}

/**
 * A chip is known by group and key together, so a category and a topic with the same key stay
 * apart.
 */
function chipsOf(cards: SenderCard[]): WorkChip[] {
  const { total, categories, topics } = workChips({ cards });
  return [
    { group: 'all', key: '', label: 'All', count: total },
    ...categories.map((chip) => ({ ...chip, group: 'category' as const })),
    ...topics.map((chip) => ({ ...chip, group: 'topic' as const })),
  ];
}

/**
 * The live view is first put in the kept order and then filtered by the chosen chip; the result is
 * `list`. Chips are counted before the filter, so choosing one leaves the others in place. Actions
 * go through `useInboxLineActions`, whose callbacks set the notes and the open card here.
 */
export function useWorkPanel(props: WorkPanelProps, work: InboxWorkPanelView, isChecking: boolean) {
  const { workspaceId, programId, openCardId } = props;
  const room = useRoom();
  const { inbox } = api.useUtils().client;
  const [params] = useSearchParams();
  const isFirstRun = work.firstRun.phase === 'running';
  const { isPointedAt, pointAt, pointAway } = usePointer(isFirstRun);
  const [note, setNote] = useState<WorkNote | null>(null);
  const [chosen, setFilter] = useState<WorkFilter | null>(null);
  const [summaries, setSummaries] = useState<ReadonlySet<string>>(new Set());
  const [cardNotes, setCardNotes] = useState<ReadonlyMap<string, string>>(new Map());
  // A link with `reply` in its query puts the focus on the reply of the card named by `result`.
  // This is only the initial state: later changes of the address do not touch it.
  const [replyCard, setReplyCard] = useState(params.has('reply') ? params.get('result') : null);
  const [askCard, setAskCard] = useState<string | null>(null);
  const [scrollTarget, setScrollTarget] = useState<{ senderKey: string | null } | null>(null);

  // The pointer, an open card and a rank note that is still asking each hold the order. An order
  // that falls due waits until all three are gone, unless the list was empty or the open card is
  // not yet in it.
  const kept = useKeptOrder(work.view, {
    running: work.running || isChecking,
    isFirstRun,
    isInHand: isPointedAt || openCardId !== undefined || (note?.kind === 'rank' && note.phase === 'asking'),
    openCardId,
  });
  const chips = useMemo(() => chipsOf(kept.list.cards), [kept.list]);
  // A chip goes with its last line, and must not filter on unseen.
  const filter = chips.some(({ group, key }) => group === chosen?.group && key === chosen.key)
    ? chosen
    : null;
  // Set while rendering, so React renders again at once. By then `chosen` is null and equals
  // `filter`, which ends the repetition.
  if (filter !== chosen) setFilter(null);
  const list = useMemo(() => filterWork(kept.list, filter), [kept.list, filter]);

  // An answer comes after the list may have changed: its note is placed in the list as last drawn.
  const latest = useRef(list);
  // Without a dependency list this runs after each commit. `void` keeps the assigned list from
  // being returned as if it were a cleanup function.
  useEffect(() => void (latest.current = list));
  // Each note gets a new id, by which `changeNote` can tell whether the note it was given is still
  // the one shown.
  const show = (content: NoteContent, place: NotePlace) =>
    setNote({ ...content, place, id: crypto.randomUUID() });
  const showAt = ({ rowId }: SenderLine, content: NoteContent) =>
    show(content, placeOfRow(rowId, latest.current));
  const onFailed = (failure: InboxFailure) =>
    show({ kind: 'failed', failure }, placeOfFailure(failure, latest.current));
  const onRankClick = (click: RankClick) =>
    show(
      { kind: 'rank', click, ids: null, phase: 'asking', error: null },
      placeOfSender(click.senderKey, latest.current),
    );
  // The rank note goes up before the server answers, and the ids are added later. If it has been
  // closed or replaced by another kind of note, they are dropped.
  const onRanked = (ids: string[]) => setNote((now) => (now?.kind === 'rank' ? { ...now, ids } : now));

  // Makes a new Map, since React would not notice a change inside the old one. A null or empty
  // text removes the note.
  function setCardNote(cardId: string, text: string | null) {
    setCardNotes((notes) => {
      const others = [...notes].filter(([id]) => id !== cardId);
      return new Map(text ? [...others, [cardId, text]] : others);
    });
  }
  const openCard = (id: string) => room.openResult({ kind: 'record', id });
  // Clears only what belongs to this card, so it can also be called for a card that is not open,
  // as `lineAction` does.
  function closeCard(cardId: string) {
    if (replyCard === cardId) setReplyCard(null);
    if (askCard === cardId) setAskCard(null);
    setCardNote(cardId, null);
    if (openCardId === cardId) room.closeResult();
  }

  const lineActions = useInboxLineActions(workspaceId, programId, {
    onReplyOpen(cardId, message) {
      setReplyCard(cardId);
      setCardNote(cardId, message);
      openCard(cardId);
    },
    onAsk(cardId) {
      setAskCard(cardId);
      openCard(cardId);
    },
    onSave: props.onSaveCard,
    onSentToRoom: (line, sent) =>
      showAt(line, { kind: 'sent', text: sent.note, programId: sent.programId, cardId: sent.cardId }),
    onRoomLink: (line, id, name) => showAt(line, { kind: 'room_link', programId: id, name, line }),
    onStepDone: (line, text) => showAt(line, { kind: 'step', text }),
    onSchedule: () => room.openDetails('direvi'),
    onRankClick,
    onRanked,
    onFailed,
  });

  // Stands before the shared line action. A failure note goes away with the next action.
  // `open_reply` on the card already open only closes it, and nothing is passed on. An action that
  // puts the mail away, such as one starting with `remind_`, closes its card first and then runs.
  function lineAction(line: SenderLine, action: string) {
    const { cardId } = line;
    if (note?.kind === 'failed') setNote(null);
    if (cardId && action === 'open_reply' && cardId === openCardId) return closeCard(cardId);
    if (cardId && PUTS_AWAY.test(action)) closeCard(cardId);
    lineActions.actions.lineAction(line, action);
  }

  const rankTopic = (topic: string, rank: OwnerRank | null) =>
    void lineActions.run(
      async () => {
        // A topic belongs to no single sender, so the key is null. The note is shown before the
        // request, to give the ids somewhere to go.
        onRankClick({ scope: 'topic', senderKey: null, rowId: null, label: topic, rank });
        onRanked((await inbox.rankTopic.mutate({ workspaceId, topic, rank })).ids);
      },
      (text) => onFailed({ text }),
    );

  const noReply = (cardId: string, fieldKey: string, value: string) =>
    void lineActions.run(
      async () => {
        // The place is taken before the request, while the card's line is surely still where the
        // owner saw it. The card closes only after the server has accepted; if the call fails, it
        // stays open.
        const place = placeOfRow(rowOfCard(cardId, list.cards), list);
        const { rowIds } = await inbox.noReply.mutate({ workspaceId, cardId, fieldKey, value });
        closeCard(cardId);
        show({ kind: 'finish', rowIds, undone: false, error: null }, place);
      },
      (text) => onFailed({ cardId, text }),
    );

  /** A ranked sender goes to its new place. A topic concerns many, so the whole order is taken again. */
  function moveNow() {
    if (!note) return;
    const senderKey = note.place.cardKey;
    if (!senderKey) return void kept.retake();
    // The note is placed in the list that `moveSender` returns, because `list` still has the old
    // order until the next render. The chip's filter is applied again, so that the index fits what
    // is drawn.
    setNote({ ...note, place: placeOfSender(senderKey, filterWork(kept.moveSender(senderKey), filter)) });
    setScrollTarget({ senderKey });
  }

  function showNewMail() {
    // The held senders are noted before the order is taken again, since `list` describes the order
    // being replaced. The scroll then goes to the first of them that needs the owner, or else to
    // the first that arrived.
    const fresh = new Set(list.held.senders);
    const { cards, sectionOf } = kept.retake();
    const arrived = cards.filter(({ senderKey }) => fresh.has(senderKey));
    // New mail may lie outside the chosen chip, and the filter would hide it.
    setFilter(null);
    setScrollTarget({
      senderKey: (arrived.find((card) => sectionOf(card) === 'needs') ?? arrived[0])?.senderKey ?? null,
    });
  }

  return {
    list,
    chips,
    filter,
    setFilter,
    note,
    // A late change to a note that has been closed or replaced is ignored.
    changeNote: (changed: WorkNote) => setNote((now) => (now?.id === changed.id ? changed : now)),
    closeNote: () => setNote(null),
    movesLater:
      note?.kind === 'rank' &&
      (note.place.cardKey ? list.moves.has(note.place.cardKey) : list.moves.size > 0),
    moveNow,
    showNewMail,
    scrollTarget,
    pointAt,
    pointAway,
    lineActions,
    actions: { ...lineActions.actions, lineAction },
    rankTopic,
    noReply,
    summaries,
    // Adds the key if it is missing and removes it if it is there, as a new set.
    toggleSummary: (key: string) => setSummaries(summaries.symmetricDifference(new Set([key]))),
    withNotes: (sender: SenderCard) => withReplyNotes(sender, lineActions.writingRowId, cardNotes),
    replyCard,
    askCard,
    endAsking: () => setAskCard(null),
    closeCard,
    toggleCard: (cardId: string) => (cardId === openCardId ? closeCard(cardId) : openCard(cardId)),
  };
}

export type WorkPanel = ReturnType<typeof useWorkPanel>;
