import { Cron } from 'croner';

/** The least time between two firings of a schedule. */
export const MIN_SCHEDULE_INTERVAL_MINUTES = 5;

const FIRINGS_COMPARED = 21;

/** The owner's schedule would run too often. The message is written for the owner. */
export class ScheduleTooFrequentError extends Error {
  override readonly name = 'ScheduleTooFrequentError';

  constructor(minutes: number) {
    const every = minutes < 1 ? 'less than a minute' : `about every ${Math.round(minutes)} minute(s)`;
    super(
      `This schedule is too frequent — it would run ${every}. The minimum interval is ${MIN_SCHEDULE_INTERVAL_MINUTES} minutes to prevent runaway costs. Please choose a less frequent schedule.`,
    );
  }
}

/**
 * The smallest gap between the next firings of a cron expression, so that bursts count. Infinity when
 * it is no cron expression or fires less than twice.
 */
export function minCronIntervalMinutes(cronExpr: string): number {
  let firings: Date[];
  try {
    // In UTC, so that no change to or from summer time stretches or shortens a gap.
    firings = new Cron(cronExpr, { timezone: 'UTC' }).nextRuns(FIRINGS_COMPARED);
  } catch {
    return Infinity;
  }
  const gaps = firings.slice(1).map((firing, index) => firing.getTime() - Number(firings[index]));
  return Math.min(...gaps) / 60_000;
}

/** Throws when a schedule would run away with the owner's model costs. */
export function assertScheduleInterval(cronExpr: string): void {
  const minutes = minCronIntervalMinutes(cronExpr);
  if (minutes < MIN_SCHEDULE_INTERVAL_MINUTES) throw new ScheduleTooFrequentError(minutes);
}
