import { timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import type { ProgramIndexEntry } from '#shared/rooms/index.ts';

/** With the day, unless it is today. */
function timeOfDay(iso: string): string {
  const date = new Date(iso);
  const day = { month: 'short', day: 'numeric' } as const;
  const isToday = date.toDateString() === new Date().toDateString();
  return date.toLocaleString(undefined, { ...(!isToday && day), hour: 'numeric', minute: '2-digit' });
}

function scheduleTail({ nextSchedule }: ProgramIndexEntry): string {
  if (!nextSchedule) return '';
  if (!nextSchedule.enabled) return ' · not scheduled';
  return nextSchedule.nextRunEstimate ? ` · next ${timeUntil(nextSchedule.nextRunEstimate)}` : ' · scheduled';
}

/** What a room is doing, or what it did last. */
export function statusLine(entry: ProgramIndexEntry): string {
  const { kind, lastRun, lastReview, held } = entry;
  if (held) return `${held.reason} Waiting since ${timeOfDay(held.since)}`;
  if (kind === 'work') {
    if (!lastReview) return 'Not reviewed yet';
    const { status, sourceLabel, reviewed, at } = lastReview;
    if (status === 'processing') return `Review in progress · ${sourceLabel}`;
    const monitoring = entry.nextSchedule?.enabled ? 'monitoring on' : 'monitoring off';
    return `${sourceLabel} · reviewed ${reviewed} at ${timeOfDay(at)} · ${monitoring}`;
  }
  const scans = kind === 'pipeline';
  if (lastRun?.running) {
    return `${scans ? 'Scan in progress' : 'Working now'} · started ${timeOfDay(lastRun.startTime)}`;
  }
  if (lastRun) {
    const at = timeOfDay(lastRun.endTime ?? lastRun.startTime);
    return `${scans ? 'Last scan' : 'Last run'} ${at}${scheduleTail(entry)}`;
  }
  if (scans) return `No scans yet${scheduleTail(entry)}`;
  if (entry.state !== 'idle') return 'Not run yet';
  return entry.counts.some(({ value }) => value > 0) ? 'Results waiting in the room' : 'No results yet';
}
