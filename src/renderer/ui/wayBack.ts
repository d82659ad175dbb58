/** The way back leads to a screen as it was left: by entries of the window's history, the last of which are kept. */
import { useEffect, useLayoutEffect, useState, type RefObject } from 'react';
import { useLocation } from 'react-router';

const STORED_AS = 'left-as';
const MOST_KEPT = 200;
/** After that the owner has begun to read, and a list that has grown must not move. */
const LOADING_MS = 3000;
const ACTS = ['wheel', 'pointerdown', 'keydown'] as const;

const keptAll = () => JSON.parse(sessionStorage.getItem(STORED_AS) ?? '[]') as [id: string, value: unknown][];
const kept = (id: string): unknown => keptAll().find(([other]) => other === id)?.[1];

function keep(id: string, value: unknown): void {
  const others = keptAll().filter(([other]) => other !== id);
  sessionStorage.setItem(STORED_AS, JSON.stringify([...others, [id, value]].slice(-MOST_KEPT)));
}

/** State of a screen, such as what a list was searched for. It must be writable as JSON. */
export function useKeptState<Value>(name: string, initial: Value) {
  const id = `${useLocation().key} ${name}`;
  const [first] = useState(initial);
  const [value, setValue] = useState(() => (kept(id) as Value | undefined) ?? first);
  useEffect(() => {
    if (value !== first || kept(id) !== undefined) keep(id, value);
  }, [id, value, first]);
  return [value, setValue] as const;
}

/** How far something was scrolled. Call it after a virtual list's own hook, which begins at the top. */
export function useKeptScroll(box: RefObject<HTMLElement | null>, name = 'scrolled'): void {
  const id = `${useLocation().key} ${name}`;
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return undefined;
    const top = Number(kept(id) ?? 0);
    const stop = top > 0 ? scrollOnceLoaded(element, top) : undefined;
    return () => {
      stop?.();
      if (top > 0 || element.scrollTop > 0) keep(id, element.scrollTop);
    };
  }, [box, id]);
}

/** What a screen shows may be read after it is drawn. */
function scrollOnceLoaded(element: HTMLElement, top: number): () => void {
  const growth = new ResizeObserver(reach);
  const timer = setTimeout(stop, LOADING_MS);
  function stop() {
    growth.disconnect();
    clearTimeout(timer);
    for (const act of ACTS) element.removeEventListener(act, stop);
  }
  function reach() {
    element.scrollTop = top;
    if (element.scrollTop >= top - 1) stop();
  }
  for (const child of element.children) growth.observe(child);
  for (const act of ACTS) element.addEventListener(act, stop, { passive: true });
  reach();
  return stop;
}
