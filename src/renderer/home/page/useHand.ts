import { useEffect, useLayoutEffect, useRef, useState, type MouseEvent } from 'react';

/** So long after the owner last moved, the list may move again. */
const REST_MS = 6000;
/** The pointer has left: perhaps only on its way to a notice. */
const LEAVE_MS = 700;

/** Quicker than this nobody notices that something else stands under the pointer. */
const REACTION_MS = 500;

/** An open menu, or an answer that is being typed. */
const isBusy = (list: Element): boolean => {
  const { activeElement: field } = document;
  const isTyping =
    (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) &&
    list.contains(field) &&
    field.value !== '';
  return isTyping || list.querySelector('[aria-haspopup][data-state=open]') !== null;
};

/** Who answered by keyboard goes on from the next row instead of from the top of the page. */
function leaveGoneRow(list: Element): void {
  const gone = document.activeElement?.closest('[data-gone]');
  if (!gone || !list.contains(gone)) return;
  let next = gone.nextElementSibling ?? gone.previousElementSibling;
  while (next?.matches('[data-gone]')) next = next.nextElementSibling;
  (next as HTMLElement | null)?.focus({ preventScroll: true });
}

/** Whether the owner is at the list just now: pointing, scrolling or typing in it. */
export function useHand() {
  const list = useRef<HTMLDivElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [isInHand, setIsInHand] = useState(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  function restIn(delay: number): void {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      if (!list.current) return;
      if (isBusy(list.current)) return restIn(REST_MS);
      leaveGoneRow(list.current);
      setIsInHand(false);
    }, delay);
  }
  const touch = () => {
    setIsInHand(true);
    restIn(REST_MS);
  };
  return {
    isInHand,
    list,
    handlers: {
      onPointerMove: touch,
      onPointerDown: touch,
      onWheel: touch,
      onKeyDown: touch,
      onFocus: touch,
      onPointerLeave: () => restIn(list.current?.contains(document.activeElement) ? REST_MS : LEAVE_MS),
    },
  };
}

/** A press that was meant for what stood there a moment ago does not reach what stands there now. */
export function useSteadyPress(order: string) {
  const movedAt = useRef(-Infinity);
  useLayoutEffect(() => {
    movedAt.current = performance.now();
  }, [order]);
  return {
    // The owner has aimed anew.
    onPointerMoveCapture() {
      movedAt.current = -Infinity;
    },
    onClickCapture(event: MouseEvent) {
      const isByKeyboard = event.detail === 0;
      if (isByKeyboard || performance.now() - movedAt.current > REACTION_MS) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
