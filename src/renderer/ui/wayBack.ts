/** The way back leads to a screen as it was left: by entries of the window's history, the last of which are kept. */
import { createContext, use, useEffect, useLayoutEffect, useState, type RefObject } from 'react';
import { useLocation } from 'react-router';

const STORED_AS = 'left-as';
const MOST_KEPT = 200;
/** After that the owner has begun to read, and a list that has grown must not move. */
const LOADING_MS = 3000;
/** Each workspace has the same addresses with other lists. The frame says which one is shown. */
export const KeptFor = createContext('');

const ACTS = ['wheel', 'pointerdown', 'keydown'] as const;

const keptAll = () => JSON.parse(sessionStorage.getItem(STORED_AS) ?? '[]') as [id: string, value: unknown][];
const kept = (id: string): unknown => keptAll().find(([other]) => other === id)?.[1];

function keep(id: string, value: unknown): void {
  const others = keptAll().filter(([other]) => other !== id);
  sessionStorage.setItem(STORED_AS, JSON.stringify([...others, [id, value]].slice(-MOST_KEPT)));
}

/** A screen that still shows while the workspace changes belongs to the one in which it was opened. */
function useIdOf(name: string): string {
  const [owner] = useState(use(KeptFor));
  return `${owner} ${useLocation().key} ${name}`;
}

/** State of a screen, such as what a list was searched for. It must be writable as JSON. */
export function useKeptState<Value>(name: string, initial: Value) {
  const id = useIdOf(name);
  const [first] = useState(initial);
  const [value, setValue] = useState(() => (kept(id) as Value | undefined) ?? first);
  useEffect(() => {
    if (value !== first || kept(id) !== undefined) keep(id, value);
  }, [id, value, first]);
  return [value, setValue] as const;
}

interface Left {
  top: number;
  /** Where the owner was, if by keyboard: its name, and its number among those of that name. */
  control?: [name: string, at: number];
}

const nameOf = (control: Element) => control.getAttribute('aria-label') ?? control.textContent;

const controlsOf = (element: HTMLElement, name: string) =>
  [...element.querySelectorAll<HTMLElement>('a, button')].filter((control) => nameOf(control) === name);

function leftNow(element: HTMLElement): Left {
  const top = element.scrollTop;
  const control = element.querySelector<HTMLElement>('a:focus-visible, button:focus-visible');
  if (!control) return { top };
  const name = nameOf(control);
  return { top, control: [name, controlsOf(element, name).indexOf(control)] };
}

/**
 * How far something was scrolled, and on which of its controls the keyboard was. Call it after a virtual list's own
 * hook, which begins at the top, and in a component that is drawn together with the box.
 */
export function useKeptScroll(box: RefObject<HTMLElement | null>, name = 'scrolled'): void {
  const id = useIdOf(name);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return undefined;
    const before = kept(id) as Left | undefined;
    const stop = before && returnOnceLoaded(element, before);
    return () => {
      // Whoever goes on before the list was there again finds it later as it was.
      if (stop?.()) return;
      const left = leftNow(element);
      if (before || left.top > 0 || left.control) keep(id, left);
    };
  }, [box, id]);
}

/** What a screen shows may be read after it is drawn. The returned function tells whether that was still awaited. */
function returnOnceLoaded(element: HTMLElement, { top, control }: Left): () => boolean {
  let isAwaited = true;
  const growth = new ResizeObserver(reach);
  // A virtual list draws its rows once it is scrolled, and does not grow by them.
  const rows = new MutationObserver(reach);
  const timer = setTimeout(stop, LOADING_MS);
  function stop() {
    const wasAwaited = isAwaited;
    isAwaited = false;
    growth.disconnect();
    rows.disconnect();
    clearTimeout(timer);
    for (const act of ACTS) element.removeEventListener(act, stop);
    return wasAwaited;
  }
  function reach() {
    if (element.scrollTop < top - 1) element.scrollTop = top;
    if (element.scrollTop < top - 1) return;
    if (!control) return void stop();
    const [name, at] = control;
    const found = controlsOf(element, name)[at];
    if (!found) return;
    stop();
    // Whatever has taken the focus meanwhile keeps it.
    if (document.activeElement === document.body) found.focus({ preventScroll: true });
  }
  for (const child of element.children) growth.observe(child);
  rows.observe(element, { childList: true, subtree: true });
  for (const act of ACTS) element.addEventListener(act, stop, { passive: true });
  reach();
  return stop;
}
