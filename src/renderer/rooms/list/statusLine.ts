import { dayAndTime, timeOrDate } from '#renderer/ui/dateAndTime.ts';
import { timeUntil } from '#renderer/ui/formatTimeAgo.ts';
import type { ProgramIndexEntry } from '#shared/rooms/index.ts';

function scheduleTail({ nextSchedule }: ProgramIndexEntry): string {
  if (!nextSchedule) return '';
  if (!nextSchedule.enabled) return ' · not scheduled';
  return nextSchedule.nextRunEstimate ? ` · next ${timeUntil(nextSchedule.nextRunEstimate)}` : ' · scheduled';
}

/** When a room works next by itself. */
export function nextCheck({ kind, nextSchedule, checksSource }: ProgramIndexEntry): string | undefined {
  if (!nextSchedule?.enabled || !nextSchedule.nextRunEstimate) return undefined;
  const what = kind === 'work' && !checksSource ? 'job' : 'check';
  return `Next ${what} ${dayAndTime(nextSchedule.nextRunEstimate)}`;
}

/** What a room is doing, or what it did last. */
export function statusLine(entry: ProgramIndexEntry): string {
  const { kind, lastRun, lastReview, held } = entry;
  if (held) return `${held.reason} Waiting since ${timeOrDate(held.since)}`;
  if (kind === 'work') {
    if (!lastReview) return 'Not reviewed yet';
    const { status, sourceLabel, reviewed, at } = lastReview;
    if (status === 'processing') return `Review in progress · ${sourceLabel}`;
    const monitoring = entry.checksSource ? 'monitoring on' : 'monitoring off';
    return `${sourceLabel} · reviewed ${reviewed} at ${timeOrDate(at)} · ${monitoring}`;
  }
  const scans = kind === 'pipeline';
  if (lastRun?.running) {
    return `${scans ? 'Scan in progress' : 'Working now'} · started ${timeOrDate(lastRun.startTime)}`;
  }
  if (lastRun) {
    const at = timeOrDate(lastRun.endTime ?? lastRun.startTime);
    return `${scans ? 'Last scan' : 'Last run'} ${at}${scheduleTail(entry)}`;
  }
  if (scans) return `No scans yet${scheduleTail(entry)}`;
  if (entry.state !== 'idle') return 'Not run yet';
  return entry.counts.some(({ value }) => value > 0) ? 'Results waiting in the room' : 'No results yet';
}
