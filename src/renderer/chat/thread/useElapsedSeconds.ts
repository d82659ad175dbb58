import { useEffect, useState } from 'react';

const secondsSince = (start: number): number => Math.max(0, Math.floor((Date.now() - start) / 1000));

/** Whole seconds since a moment, which stays the one that was given first; since now when none was. */
export function useElapsedSeconds(startedAtMs?: number): number {
  const [start] = useState(() => startedAtMs ?? Date.now());
  const [seconds, setSeconds] = useState(() => secondsSince(start));
  useEffect(() => {
    const timer = setInterval(() => setSeconds(secondsSince(start)), 1000);
    return () => clearInterval(timer);
  }, [start]);
  return seconds;
}
