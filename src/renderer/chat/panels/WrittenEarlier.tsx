import { CalendarClock } from 'lucide-react';
import { useDay } from '#renderer/ui/useMinute.ts';

/** Beside a message that is about to go out: on another day, its "tomorrow" is a wrong one. */
export function WrittenEarlier({ at }: { at: string | undefined }) {
  const today = useDay();
  const day = new Date(at ?? today);
  if (day.toDateString() === today) return null;
  const written = day.toLocaleDateString(undefined, { weekday: 'long', month: 'long', day: 'numeric' });
  return (
    <p className="flex gap-2 text-ui">
      <CalendarClock className="mt-px text-needs-ink" />
      <span className="min-w-0">
        <b>Written on {written}.</b> Check what it says of days and times, such as “tomorrow”.
      </span>
    </p>
  );
}
