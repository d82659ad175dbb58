/*
 * Gathers the timeline's items from three sources: the room's moments, the decision cards that
 * belong to this program, and the items the room's slots add. Moments and cards are polled, each
 * at its own pace, and every item leaves with a prefixed id and its content. The moments query
 * also decides whether the receipt note is shown and whether work sessions are fetched.
 */
import { useEffect, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { reviewMomentId, type RoomMoment } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { GateRow } from './GateRow.tsx';
import { MomentRow } from './MomentRow.tsx';

const GATES_POLL_MS = 3000;
const MOMENTS_POLL_MS = { scanning: 3000, idle: 10_000 };
/**
 * Added to a run's start to place its gate: a card 60,000 ms old, in data fetched at 12:00:00, is
 * dated 11:59:01.
 */
const ASKED_AFTER_MS = 1000;

/**
 * An open invite counts as scanning too, so it keeps the poll at 3 seconds.
 */
const isScanning = ({ type }: RoomMoment) => type === 'scan_progress' || type === 'invite';

/** The note stays for this visit, and is marked as seen for the next. */
function useReceiptNote(isDue: boolean): boolean {
  const { key } = useRoom();
  const [isShown, setShown] = useState(false);
  // Latches during render: once set, the note stays even when receiptNoteDue turns false after the
  // mutation below.
  if (isDue && !isShown) setShown(true);
  const { mutate } = api.programs.markRoomFirstUse.useMutation();
  useEffect(() => {
    if (isShown) mutate({ ...key, key: 'receipt' });
  }, [isShown, key, mutate]);
  return isShown;
}

/** The room's moments, the runs that wait for the owner, and what the program adds. */
export function useMomentItems() {
  const { key, workspaceId, programId, program, flags, view } = useRoom();
  const { useSlots } = view;
  // A room's view never changes while its screen stands.
  // eslint-disable-next-line react-hooks/rules-of-hooks
  const slots = useSlots?.() ?? {};
  const { data } = api.programs.roomMoments.useQuery(key, {
    staleTime: 0,
    // Until the first data arrives nothing is scanning, so the idle pace of 10 seconds applies.
    refetchInterval: ({ state }) =>
      MOMENTS_POLL_MS[state.data?.moments.some(isScanning) ? 'scanning' : 'idle'],
  });
  const hidesScheduleAsk = !flags.setupConversation && program.workContract !== undefined;
  const moments = (data?.moments ?? []).filter(({ type }) => !(hidesScheduleAsk && type === 'direvi_ask'));
  // Sessions are fetched only when some moment carries a reviewStatus; otherwise each row gets an
  // undefined session.
  const sessions = api.programs.workSessions.useQuery(key, {
    enabled: moments.some(({ payload }) => payload.reviewStatus),
  }).data;
  const stack = api.home.decisionStack.useQuery(
    { workspaceId, surface: 'program', cap: 50 },
    { staleTime: 0, refetchInterval: GATES_POLL_MS },
  );
  const firstReceipt = moments.find(({ type }) => type === 'receipt');
  const showsNote = useReceiptNote(firstReceipt !== undefined && data?.receiptNoteDue === true);

  const told = moments.map((moment) => {
    const id = `moment:${moment.id}`;
    const session = sessions?.find((stored) => reviewMomentId(stored.id) === moment.id)?.session;
    return {
      id,
      at: moment.at,
      content: (
        <MomentRow
          {...{ moment, slots, session }}
          itemId={id}
          withReceiptNote={showsNote && moment === firstReceipt}
        />
      ),
    };
  });
  const hiddenKinds = new Set(['todo', 'setup', ...(slots.excludeGateKinds ?? [])]);
  const gates = (stack.data?.cards ?? [])
    .filter((card) => card.programId === programId && !hiddenKinds.has(card.kind))
    .map((card) => {
      const id = `gate:${card.id}`;
      // The age is that of its run, which begins with the owner's message: the question stands below that.
      const at = new Date(stack.dataUpdatedAt - card.ageMs + ASKED_AFTER_MS).toISOString();
      return { id, at, content: <GateRow card={card} itemId={id} at={at} /> };
    });
  // The prefixes keep ids from the three sources apart. The list is joined here, not sorted by
  // time.
  return [...told, ...gates, ...(slots.flowItems ?? []).map((item) => ({ ...item, id: `extra:${item.id}` }))];
}
