import { Cron } from 'croner';
import { textOf } from '#shared/isRecord.ts';
import { onceAt } from '#shared/workflowSchedule.ts';
import { ServiceError } from '#shared/serviceError.ts';

/** The least time between two firings of a schedule. */
export const MIN_SCHEDULE_INTERVAL_MINUTES = 5;

const FIRINGS_COMPARED = 21;

/** A job for the 29th, 30th or 31st is one for the end of the month: in a shorter one it runs on the last day. */
class MonthEndCron extends Cron {
  readonly #shorter: Cron;

  constructor(pattern: string, day: number, options: { timezone: string | undefined }) {
    super(pattern, options);
    const months = day === 31 ? '2,4,6,9,11' : '2';
    this.#shorter = new Cron(pattern.replace(`${day} *`, `L ${months}`), options);
  }

  override nextRun(after?: Date): Date | null {
    const runs = [super.nextRun(after), this.#shorter.nextRun(after)].filter((run) => run !== null);
    return runs.toSorted((a, b) => a.getTime() - b.getTime())[0] ?? null;
  }

  override previousRuns(count: number, before?: Date): Date[] {
    return [...super.previousRuns(count, before), ...this.#shorter.previousRuns(count, before)]
      .toSorted((a, b) => b.getTime() - a.getTime())
      .slice(0, count);
  }
}

const isDated = (pattern: string): boolean => /^\d{4}-/.test(pattern);

const MONTH_END = /^\S+ \S+ (29|30|31) \* \*$/;

/**
 * The times at which a schedule fires, in its own time zone or else the computer's; null when it has none. A
 * time of day that a clock change skips comes right after the gap, and one that is repeated comes once.
 */
export function parseSchedule({ cron, timezone }: Record<string, unknown>): Cron | null {
  const pattern = textOf(cron);
  // The zone of a single time stands beside it, as for all others.
  if (!pattern || (isDated(pattern) && !onceAt(pattern))) return null;
  try {
    const options = { timezone: textOf(timezone) };
    const [, day] = MONTH_END.exec(pattern) ?? [];
    const schedule = day ? new MonthEndCron(pattern, Number(day), options) : new Cron(pattern, options);
    // An unknown time zone shows only now.
    schedule.nextRun();
    return schedule;
  } catch {
    return null;
  }
}

/** What the owner is told of a schedule that would never fire; null for one that will. */
export function scheduleFault(schedule: { cron?: unknown; timezone?: unknown }): string | null {
  const cron = textOf(schedule.cron) ?? '';
  const times = parseSchedule(schedule);
  // Told of Mondays, whoever wanted it once would have it come again and again.
  if (!times && isDated(cron))
    return `"${cron}" is no day and time. Write it such as "2031-03-14T15:00", in the owner's own time.`;
  if (!times) return `"${cron}" is no schedule. Write one such as "0 9 * * 1" for Mondays at 9:00 AM.`;
  return times.nextRun() ? null : `"${cron}" does not come any more. Choose another time.`;
}

/** When a schedule was last due, at or before `now`. */
export const prevFireAt = (schedule: Cron, now: number): number | undefined =>
  schedule.previousRuns(1, new Date(now + 1))[0]?.getTime();

/** The owner's schedule would run too often. */
export class ScheduleTooFrequentError extends ServiceError {
  constructor(minutes: number) {
    const every = minutes < 1 ? 'less than a minute' : `about every ${Math.round(minutes)} minute(s)`;
    super(
      'BAD_REQUEST',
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
