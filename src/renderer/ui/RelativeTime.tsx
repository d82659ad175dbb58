import { formatTimeAgo } from './formatTimeAgo.ts';
import { useMinute } from './useMinute.ts';

const exact = new Intl.DateTimeFormat('en-US', { dateStyle: 'full', timeStyle: 'short' });

/** How long ago something was, kept current; the exact time is its tooltip. */
export function RelativeTime({ iso, className }: { iso: string; className?: string }) {
  useMinute();
  const time = new Date(iso);
  return (
    <time
      dateTime={iso}
      title={Number.isNaN(time.getTime()) ? undefined : exact.format(time)}
      className={className}
    >
      {formatTimeAgo(iso)}
    </time>
  );
}
