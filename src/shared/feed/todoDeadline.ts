import { localDate } from '../localDate.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** A bare day is the owner's: it is not over until it ends here, whatever the hour in Greenwich. */
export function todoDeadline(dueDate: string | null, now: number): string | null {
  if (!dueDate || !/^\d{4}-\d\d-\d\d$/.test(dueDate)) return dueDate;
  const days = (Date.parse(dueDate) - Date.parse(localDate(new Date(now)))) / DAY_MS;
  return Number.isNaN(days) ? null : new Date(now + days * DAY_MS + HOUR_MS).toISOString();
}
