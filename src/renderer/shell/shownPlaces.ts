import { useLayoutEffect } from 'react';
import { useLocation } from 'react-router';

/** What this window has shown since it was opened. */
const shown = new Set<string>();
let current = '';

export const wasShown = (address: string): boolean => shown.has(address);

/** Where the owner is now, for what no screen hears of any more. */
export const shownPlace = (): string => current;

/** Where the owner came from. Whoever leads back there goes back in the history, to the screen as it was left. */
export function placeBefore(): string | undefined {
  const { currentEntry } = navigation;
  const before = currentEntry && navigation.entries()[currentEntry.index - 1];
  // Another document would load the whole window anew.
  if (!before?.sameDocument || !before.url) return undefined;
  const { pathname, search } = new URL(before.url);
  return pathname + search;
}

export function useNotingShown(): void {
  const { pathname, search } = useLocation();
  useLayoutEffect(() => {
    current = pathname + search;
    shown.add(pathname).add(current);
  }, [pathname, search]);
}
