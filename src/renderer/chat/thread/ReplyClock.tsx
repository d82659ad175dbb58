import { useEffect, useState } from 'react';

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** Minutes and seconds, with hours before them once there are some. */
export function formatClock(seconds: number): string {
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  const rest = twoDigits(seconds % 60);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`;
}

/** How long a reply has been coming. Shown only while it is. */
export function ReplyClock() {
  const text = formatClock(useElapsedSeconds());
  return (
    <p className="mt-1.5 text-small text-running-ink">
      <span role="timer" title="Time since this reply started" aria-label={`Running, ${text} elapsed`}>
        {text}
      </span>
    </p>
  );
}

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
