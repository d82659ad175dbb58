import { useLayoutEffect } from 'react';
import { useLocation } from 'react-router';

/** What this window has shown since it was opened. */
const shown = new Set<string>();
let current = '';
/** The places of the window's history, by the numbers that the router gives its entries. */
const trail = new Map<number, string>();

function position(): number {
  const entry = window.history.state as { idx?: number } | null;
  return entry?.idx ?? -1;
}

export const wasShown = (address: string): boolean => shown.has(address);

/** Where the owner is now, for what no screen hears of any more. */
export const shownPlace = (): string => current;

/** Where the owner came from. Whoever leads back there goes back in the history, to the screen as it was left. */
export const placeBefore = (): string | undefined => trail.get(position() - 1);

export function useNotingShown(): void {
  const { pathname, search } = useLocation();
  useLayoutEffect(() => {
    current = pathname + search;
    shown.add(pathname).add(current);
    trail.set(position(), current);
  }, [pathname, search]);
}
