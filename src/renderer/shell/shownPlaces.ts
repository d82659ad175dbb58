import { useEffect } from 'react';
import { useLocation } from 'react-router';

/** What this window has shown since it was opened. */
const shown = new Set<string>();

export const wasShown = (address: string): boolean => shown.has(address);

export function useNotingShown(): void {
  const { pathname, search } = useLocation();
  useEffect(() => void shown.add(pathname).add(pathname + search), [pathname, search]);
}
