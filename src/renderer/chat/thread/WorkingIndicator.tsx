import { useEffect, useState } from 'react';
import { Spinner } from '#renderer/ui/Spinner.tsx';

interface WorkingIndicatorProps {
  /** Told in turn. */
  phrases: readonly string[];
  intervalMs?: number;
}

/** Says that work goes on while there is nothing else to see of it. */
export function WorkingIndicator({ phrases, intervalMs = 2600 }: WorkingIndicatorProps) {
  const [tick, setTick] = useState(0);
  const { length } = phrases;
  useEffect(() => {
    if (length < 2) return undefined;
    const timer = setInterval(() => setTick((last) => last + 1), intervalMs);
    return () => clearInterval(timer);
  }, [length, intervalMs]);
  return (
    <p role="status" className="flex min-h-6 items-center gap-2 text-ui text-ink-2">
      <Spinner className="size-3.5! text-running-ink" />
      {phrases[tick % length]}
    </p>
  );
}
