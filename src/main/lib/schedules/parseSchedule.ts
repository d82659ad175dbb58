import { Cron } from 'croner';
import { textOf } from '#shared/isRecord.ts';

/**
 * The times at which a schedule fires, in its own time zone or else the computer's; null when it has none. A
 * time of day that a clock change skips comes right after the gap, and one that is repeated comes once.
 */
export function parseSchedule({ cron, timezone }: Record<string, unknown>): Cron | null {
  const pattern = textOf(cron);
  if (!pattern) return null;
  try {
    const schedule = new Cron(pattern, { timezone: textOf(timezone) });
    // An unknown time zone shows only now.
    schedule.nextRun();
    return schedule;
  } catch {
    return null;
  }
}

/** What the owner is told of a schedule that would never fire; null for one that can be read. */
export const scheduleFault = (schedule: { cron?: unknown; timezone?: unknown }): string | null =>
  parseSchedule(schedule)
    ? null
    : `"${textOf(schedule.cron) ?? ''}" is no schedule. Write one such as "0 9 * * 1" for Mondays at 9:00.`;

/** When a schedule was last due, at or before `now`. */
export const prevFireAt = (schedule: Cron, now: number): number | undefined =>
  schedule.previousRuns(1, new Date(now + 1))[0]?.getTime();
