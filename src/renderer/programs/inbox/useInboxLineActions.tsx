/** Turns the owner's clicks on a line or a sender into calls, for the room and for Home. */
import { useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { CONNECTIONS_ADDRESS } from '#renderer/cards/room/panel/rowActions.ts';
import { useRefreshCards } from '#renderer/cards/room/panel/useCardWork.ts';
import type { SenderCardActions } from '#renderer/cards/senders/senderActions.ts';
import { messageOf } from '#renderer/rooms/screen/useRoomSending.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { offer } from '#renderer/ui/offer.ts';
import type { OwnerRank, SenderCard, SenderLine, SenderMarkRead } from '#shared/rooms/index.ts';
import { InboxLineEmail } from './email/InboxLineEmail.tsx';

/**
 * lineAction reads this with the action kind itself, so each key must stay the same as its case in
 * the switch there.
 */
const INBOX_STEP_OPENS = {
  next_link: 'Opened in your browser.',
  next_track: 'The carrier’s tracking page opened in your browser.',
  next_calendar: 'Google Calendar opened with the event filled in. Save it there.',
};

/**
 * The id is encoded so that a slash or question mark in it cannot change the route.
 */
export const roomPath = (programId: string): string => `/programs/${encodeURIComponent(programId)}`;
export const roomEmailSettingsPath = (programId: string): string => `${roomPath(programId)}?wall=channels`;

export interface RankClick {
  scope: 'sender' | 'topic';
  senderKey: string | null;
  rowId: string | null;
  label: string;
  rank: OwnerRank | null;
}

/**
 * The optional keys say what the failure belongs to, and placeOfFailure picks the place of its
 * note from them. `next` is a way onward that can be offered beside the text.
 */
export interface InboxFailure {
  rowId?: string;
  cardId?: string | null;
  senderKey?: string;
  text: string;
  next?: { label: string; to: string };
}

/**
 * `count` is kept equal to the length of `rowIds`; whoever shortens the one must set the other, as
 * undoSender does.
 */
interface SenderUndo {
  senderKey: string;
  name: string;
  count: number;
  rowIds: string[];
}

/** How the screen around the cards responds. */
interface InboxSurface {
  /**
   * When given, it takes over both reply actions: no card is opened here and no reply is asked
   * for.
   */
  onReplyElsewhere?: (line: SenderLine) => void;
  onReplyOpen: (cardId: string, message: string | null) => void;
  /**
   * Comes before the call is sent, and onRanked only after it succeeded. Between the two a surface
   * knows the click but not yet its ids.
   */
  onRankClick?: (click: RankClick) => void;
  onRanked?: (ids: string[]) => void;
  onSentToRoom?: (line: SenderLine, sent: { cardId: string; note: string; programId: string }) => void;
  onRoomLink?: (line: SenderLine, programId: string, name: string) => void;
  onAsk?: (cardId: string) => void;
  onSave?: (cardId: string) => void;
  onStepDone?: (line: SenderLine, text: string) => void;
  onSchedule?: () => void;
  onFailed?: (failure: InboxFailure) => void;
}

/**
 * Returns the label of the first menu entry that has one of the actions. The order of the menu
 * decides, not the order of the arguments.
 */
const labelOf = ({ row }: SenderLine, ...actions: string[]) =>
  row?.more.find(({ action }) => actions.includes(action))?.label;

/**
 * The main button is searched before the menu, and the whole action must match, target included.
 * It counts only if it has an `action` field, since a main of another shape has none to compare.
 */
function hrefOf({ row }: SenderLine, wanted: string): string | undefined {
  const main = row?.main && 'action' in row.main ? [row.main] : [];
  return [...main, ...(row?.more ?? [])].find(({ action }) => action === wanted)?.href;
}

/**
 * Keeps one failure, one undo and one notice for the whole list, not one for each line. Nearly all
 * changes pass through `run`, so `pending` covers lines and senders alike; undoing an archive from
 * its toast is the exception.
 */
export function useInboxLineActions(workspaceId: string, programId: string, surface: InboxSurface) {
  const utils = api.useUtils();
  const { inbox, runs, programs } = utils.client;
  const refreshCards = useRefreshCards({ workspaceId, programId });
  const navigate = useNavigate();
  // Two clicks can come before the next drawing.
  const isRunning = useRef(false);
  const [pending, setPending] = useState(false);
  const [writingRowId, setWritingRowId] = useState<string | null>(null);
  const [failure, setFailure] = useState<InboxFailure | null>(null);
  const [undo, setUndo] = useState<SenderUndo | null>(null);
  const [notice, setNotice] = useState<string | null>(null);

  // Kept in state for those who read `failure`, and handed to the surface for those who show it as
  // a note.
  function fail(failed: InboxFailure) {
    setFailure(failed);
    surface.onFailed?.(failed);
  }

  /** One call at a time. The controls come back only once the list shows what it did. */
  async function run(call: () => Promise<unknown>, onError: (text: string) => void) {
    // A second click during a call is dropped, not queued. Neither its call nor its onError runs,
    // so whatever must happen only for an accepted click belongs inside `call`.
    if (isRunning.current) return;
    isRunning.current = true;
    setPending(true);
    try {
      await call();
    } catch (error) {
      // The error is passed on and not thrown again, so the refreshing below also follows a
      // failure. That matters because a call may have changed some rows before it threw, as in
      // markSender.
      onError(messageOf(error, 'That did not work. Try again.'));
    }
    // These are not awaited: the controls need not wait for the learned rules, the lookup or the
    // cards, only for the Work list.
    void utils.inbox.learned.invalidate();
    void utils.inbox.lookup.invalidate();
    void refreshCards();
    await utils.inbox.work.invalidate({ workspaceId });
    // The ref opens the gate for the next call and the state redraws the controls. Both must come
    // after the awaited list, or a click could land on a line that is about to go.
    isRunning.current = false;
    setPending(false);
    setWritingRowId(null);
  }

  // An action is a kind, or a kind and a target joined by a colon. The switch chooses by kind; the
  // target names a room or the key of a suggested action.
  function lineAction(line: SenderLine, action: string): void {
    const { rowId, cardId, cardRevision: revision } = line;
    // Each call below names its email by row id, so a line without one can do nothing here.
    if (!rowId) return;
    const row = { workspaceId, rowId };
    // Ties the failure to this line by both row and card, so its note can still be placed through
    // either.
    const failHere = (text: string, next?: InboxFailure['next']) => fail({ rowId, cardId, text, next });
    const send = (call: () => Promise<unknown>, next?: InboxFailure['next']) =>
      void run(call, (text) => failHere(text, next));
    // The action types come from the procedure's own input, so a kind that the server does not
    // take fails to compile here.
    const sendLineAction = (what: Pick<Parameters<typeof inbox.lineAction.mutate>[0], 'action' | 'when'>) =>
      send(async () => {
        // Sent with `confirmed: true` at once; this function asks the owner nothing before it.
        const answer = await inbox.lineAction.mutate({ ...row, ...what, confirmed: true });
        if (what.action === 'archive')
          toast(
            'Archived',
            offer('Undo', () => undoArchive(rowId)),
          );
        if (!answer.notice) return;
        // The undo stands in the same place, and would hide it.
        setUndo(null);
        setNotice(answer.notice);
      });
    // For “suggested:a:b” the kind is “suggested” and the target “a:b”, because only the first
    // colon separates. For “done” the slice starts past the end and the target is empty.
    const [kind] = action.split(':');
    const target = action.slice(`${kind}:`.length);
    const href = hrefOf(line, action);

    switch (kind) {
      case 'reply':
      case 'open_reply':
        if (surface.onReplyElsewhere) return surface.onReplyElsewhere(line);
        // An open_reply without a card falls through to the call below, which has a reply written
        // and returns its card.
        if (kind === 'open_reply' && cardId) return surface.onReplyOpen(cardId, null);
        return send(async () => {
          // Set inside the call, so that a click dropped by `run` never marks its line as being
          // written. `run` clears it at the end, after success and failure alike.
          setWritingRowId(rowId);
          const reply = await inbox.reply.mutate(row);
          // The new card is opened only after the list and the cards were fetched again, so the
          // screen already knows it when it is asked to show it.
          await Promise.all([utils.inbox.work.invalidate({ workspaceId }), refreshCards()]);
          surface.onReplyOpen(reply.cardId, reply.message);
        });
      case 'mark_read':
      case 'archive':
      case 'unsubscribe':
      case 'todo':
        return sendLineAction({ action: kind });
      case 'remind_tomorrow':
        return sendLineAction({ action: 'remind_me', when: 'tomorrow' });
      case 'remind_next_week':
        return sendLineAction({ action: 'remind_me', when: 'next_week' });
      case 'retry':
        return send(() => inbox.retry.mutate(row));
      case 'move_to_work':
        return send(() => inbox.moveToWork.mutate(row));
      case 'not_for_me':
        return send(() => inbox.notForMe.mutate(row));
      case 'done':
        setNotice(null);
        return send(() => inbox.done.mutate(row));
      case 'send_to_room': {
        setNotice(null);
        // The same room may be in the menu as an action to send or as a link, so either entry can
        // supply its name. It is used only in the way onward that a failure offers.
        const name = labelOf(line, action, `room_link:${target}`) ?? 'the room';
        return send(
          async () => {
            const sent = await inbox.sendToRoom.mutate({ ...row, programId: target });
            surface.onSentToRoom?.(line, sent);
          },
          { label: `Open ${name}`, to: roomEmailSettingsPath(target) },
        );
      }
      case 'room_link':
        // Nothing is sent, so this does not go through `run` and works while another call is under
        // way.
        return surface.onRoomLink?.(line, target, labelOf(line, action) ?? 'The room');
      case 'ask':
        return cardId ? surface.onAsk?.(cardId) : undefined;
      case 'save_knowledge':
        return cardId ? surface.onSave?.(cardId) : undefined;
      case 'open_in_gmail': {
        const url = line.row?.gmailUrl;
        return url
          ? send(() => runs.openSourceLink.mutate({ url }))
          : failHere('Tavrin has no Gmail link for this email.');
      }
      case 'next_link':
      case 'next_track':
      case 'next_calendar':
        // Without a link in the row there is nothing to open, and the click ends without a
        // message.
        if (!href) return;
        // The step is reported only after the link was opened; if that fails, the failure appears
        // instead of the sentence from INBOX_STEP_OPENS.
        return send(async () => {
          await inbox.openLink.mutate({ workspaceId, url: href });
          surface.onStepDone?.(line, INBOX_STEP_OPENS[kind]);
        });
      case 'open_link':
        return href ? send(() => runs.openSourceLink.mutate({ url: href })) : undefined;
      case 'reconnect_source':
        return void navigate(CONNECTIONS_ADDRESS);
      case 'set_schedule':
        return surface.onSchedule?.();
      case 'suggested': {
        // The revision is tested by type and not by truth, because 0 would be a valid number. It
        // goes along with the press and tells which state of the card the owner was looking at.
        if (!cardId || typeof revision !== 'number')
          return failHere('This email’s card changed. Open it and try again.');
        const press = { workspaceId, programId, cardId, revision, key: target };
        // The request id is made inside the call, so each accepted press has its own.
        return send(() => programs.runCardAction.mutate({ ...press, clientRequestId: crypto.randomUUID() }));
      }
      default:
    }
  }

  // Ranks all keys of the sender in one call. A null rank is passed on as it is, and a sender
  // without keys is left alone.
  function rankSenderNow({ senderKey, name, rankTarget }: SenderCard, rank: OwnerRank | null): void {
    if (!rankTarget?.keys.length) return;
    void run(
      async () => {
        setNotice(null);
        // Called inside `run`, so a dropped click does not reach the surface, and before the
        // await, so the surface can respond while the call is still out.
        surface.onRankClick?.({ scope: 'sender', senderKey, rowId: null, label: name, rank });
        const { ids } = await inbox.rankSender.mutate({ workspaceId, keys: rankTarget.keys, rank, name });
        surface.onRanked?.(ids);
      },
      (text) => fail({ senderKey, text }),
    );
  }

  // Works on the rows named by the button, not on all lines of the card. The undo it leaves
  // replaces the one from an earlier sender.
  function markSender({ senderKey, name }: SenderCard, { rowIds }: SenderMarkRead): void {
    if (!rowIds?.length) return;
    void run(
      async () => {
        const marked = await inbox.markSenderRead.mutate({ workspaceId, rowIds });
        if (marked.rowIds.length === 0) return;
        setNotice(null);
        // Set before the error below is thrown, so a partial result keeps its undo. If 7 of 10
        // rows were marked and 3 failed, the undo covers the 7 and the failure speaks of the 3.
        setUndo({ senderKey, name, count: marked.rowIds.length, rowIds: marked.rowIds });
        if (marked.failed.length > 0)
          throw new Error(`Gmail could not mark ${marked.failed.length} of them read. Try again.`);
      },
      (text) => fail({ senderKey, text }),
    );
  }

  /** Its line has gone by then, and maybe the list as well. */
  const undoArchive = (rowId: string) =>
    void inbox.undoArchive.mutate({ workspaceId, rowId }).then(
      () => utils.inbox.work.invalidate({ workspaceId }),
      (error: unknown) => toast.error(messageOf(error, 'That did not work. Try again.')),
    );

  /** What Gmail did not take back can still be undone. */
  function undoSender(): void {
    if (!undo) return;
    void run(
      async () => {
        // Only rows that the answer names count as undone; the rest are found by taking these away
        // from the undo.
        const undone = new Set(
          (await inbox.undoSenderRead.mutate({ workspaceId, rowIds: undo.rowIds })).rowIds,
        );
        const rowIds = undo.rowIds.filter((rowId) => !undone.has(rowId));
        // With 7 rows and 5 undone, the undo stays with the other 2 and the throw below reports
        // them. With all 7 undone it is cleared and nothing is thrown.
        setUndo(rowIds.length > 0 ? { ...undo, rowIds, count: rowIds.length } : null);
        if (rowIds.length > 0)
          throw new Error(
            `Gmail did not mark ${rowIds.length} of them unread again. Try Undo once more, or mark them in Gmail.`,
          );
      },
      (text) => fail({ text }),
    );
  }

  const actions = {
    pending,
    lineAction,
    rankSender: rankSenderNow,
    // Only a query, so it needs no turn in `run`. Its error goes to the caller and does not become
    // a `failure`.
    unsubscribeAddress: async ({ rowId }) => {
      if (!rowId) throw new Error('This line has no email.');
      return inbox.unsubscribeAddress.query({ workspaceId, rowId });
    },
    lineBody: ({ rowId, row }) =>
      rowId && <InboxLineEmail workspaceId={workspaceId} rowId={rowId} gmailUrl={row?.gmailUrl ?? null} />,
  } satisfies SenderCardActions;

  return {
    actions,
    run,
    writingRowId,
    failure,
    dismissFailure: () => setFailure(null),
    undo,
    markSender,
    undoSender,
    dismissUndo: () => setUndo(null),
    notice,
    dismissNotice: () => setNotice(null),
  };
}

/**
 * Taken from the hook's return value, so components that are handed these actions follow each
 * change made there.
 */
export type InboxLineActions = ReturnType<typeof useInboxLineActions>;
