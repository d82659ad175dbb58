/** Days as "YYYY-MM-DD". They are counted at midnight UTC, where every day has the same length. */
import { INBOX_ACTION_HORIZON_DAYS } from '#shared/inbox/index.ts';
import { localDate } from '#shared/localDate.ts';

export const DAY_MS = 86_400_000;

export function isRealDay(day: unknown): day is string {
  if (typeof day !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(day)) return false;
  const midnight = Date.parse(day);
  return !Number.isNaN(midnight) && new Date(midnight).toISOString().startsWith(day);
}

/** From today on the owner's calendar. A time after the day is ignored. */
export const daysOut = (day: string, now: Date): number =>
  (Date.parse(day.slice(0, 10)) - Date.parse(localDate(now))) / DAY_MS;

export const withinHorizon = (day: string, now: Date): boolean =>
  isRealDay(day) && daysOut(day, now) >= 0 && daysOut(day, now) <= INBOX_ACTION_HORIZON_DAYS;
