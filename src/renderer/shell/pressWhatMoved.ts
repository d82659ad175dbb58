/** How far a hand moves that holds still. */
const STILL_PX = 4;

const holds = (element: Element, { clientX: x, clientY: y }: MouseEvent): boolean => {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
};

/**
 * Lets a press count also when the page moves its button away before the mouse is released. For the browser it is then a
 * click on whatever holds both places. Whoever moves the mouse off a button still takes the press back. Returns what
 * undoes it.
 */
export function pressWhatMoved(page: Document): () => void {
  const ending = new AbortController();
  const first = { capture: true, signal: ending.signal };
  let pressed: { button: HTMLElement; event: PointerEvent } | undefined;
  page.addEventListener(
    'pointerdown',
    (event) => {
      const button = event.target instanceof Element && event.target.closest<HTMLElement>('button, a');
      pressed = button && event.button === 0 ? { button, event } : undefined;
    },
    first,
  );
  page.addEventListener(
    'click',
    (click) => {
      if (!pressed || !click.isTrusted || !(click.target instanceof Node)) return;
      const { button, event } = pressed;
      pressed = undefined;
      const isStill = Math.hypot(click.clientX - event.clientX, click.clientY - event.clientY) <= STILL_PX;
      if (!isStill || !button.isConnected || button.contains(click.target) || holds(button, click)) return;
      click.stopImmediatePropagation();
      click.preventDefault();
      button.click();
    },
    first,
  );
  return () => ending.abort();
}
