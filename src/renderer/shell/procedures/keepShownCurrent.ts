import type { Query, QueryClient } from '@tanstack/react-query';

/** How old something may become that stays on the screen. Whoever must know sooner asks for it by himself. */
const OLDEST_MS = 5 * 60_000;
const LOOK_MS = 15_000;

/**
 * Reads again what a screen shows that was left open: else its owner finds the day before there, and runs that are due in
 * the past. By the clock, which goes on while the computer sleeps.
 */
export function keepShownCurrent(client: QueryClient): () => void {
  const look = () => {
    if (document.hidden) return;
    void client.refetchQueries({ type: 'active', predicate: isOld }, { cancelRefetch: false });
  };
  const timer = setInterval(look, LOOK_MS);
  document.addEventListener('visibilitychange', look);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', look);
  };
}

/** What its screen calls good for longer is left alone. */
function isOld(query: Query): boolean {
  const { dataUpdatedAt, errorUpdatedAt } = query.state;
  if (Date.now() - Math.max(dataUpdatedAt, errorUpdatedAt) < OLDEST_MS) return false;
  return query.observers.some(({ options: { staleTime } }) =>
    query.isStaleByTime(typeof staleTime === 'function' ? staleTime(query) : staleTime),
  );
}
