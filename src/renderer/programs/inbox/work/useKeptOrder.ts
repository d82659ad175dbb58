import { useMemo, useState } from 'react';
import type { SenderCardView } from '#shared/rooms/index.ts';
import { followCards, moveSenderInOrder, orderWork, takeOrder, type KeptOrder } from './workOrder.ts';

interface Circumstances {
  /** A check is going on. When it ends, the order is taken again. */
  running: boolean;
  /** Mail is sorted for the first time, and is shown as it comes. */
  isFirstRun: boolean;
  /** The owner is at the list. Checks also end by themselves, so a new order then waits. */
  isInHand: boolean;
  openCardId: string | undefined;
}

interface Kept {
  view: SenderCardView;
  order: KeptOrder;
  running: boolean;
  isFirstRun: boolean;
  isDue: boolean;
}

function advance(kept: Kept, view: SenderCardView, now: Circumstances): Kept {
  const isNew = view !== kept.view;
  const { running, isFirstRun } = now;
  // Another check may follow the first run at once: what that one sorted is not to wait for it.
  const hasEnded = (kept.running && !running) || (kept.isFirstRun && !isFirstRun);
  const isDue = kept.isDue || hasEnded || (isNew && isFirstRun);
  const order = isNew ? followCards(kept.order, view) : kept.order;
  // An empty list has nothing to hold still, and a link may lead to a card that is held back.
  const wasEmpty = isNew && kept.view.cards.length === 0;
  const isLinked =
    now.openCardId !== undefined &&
    !order.cardRows.has(now.openCardId) &&
    view.cards.some(({ lines }) => lines.some(({ cardId }) => cardId === now.openCardId));
  if ((isDue && !now.isInHand) || wasEmpty || isLinked) {
    return { view, order: takeOrder(view), running, isFirstRun, isDue: false };
  }
  return isNew || isDue !== kept.isDue || running !== kept.running || isFirstRun !== kept.isFirstRun
    ? { view, order, running, isFirstRun, isDue }
    : kept;
}

/** The live view in the order that the owner is looking at. */
export function useKeptOrder(view: SenderCardView, now: Circumstances) {
  const [stored, setKept] = useState((): Kept => ({
    view,
    order: takeOrder(view),
    running: now.running,
    isFirstRun: now.isFirstRun,
    isDue: false,
  }));
  const kept = advance(stored, view, now);
  if (kept !== stored) setKept(kept);

  const change = (order: KeptOrder) => {
    setKept({ ...kept, order });
    return orderWork(view, order);
  };
  return {
    list: useMemo(() => orderWork(view, kept.order), [view, kept.order]),
    /** These two answer the list as it will be drawn. */
    retake: () => change(takeOrder(view)),
    moveSender: (key: string) => change(moveSenderInOrder(kept.order, view, key)),
  };
}
