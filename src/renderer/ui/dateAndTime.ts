const format = (date: Date, day: Intl.DateTimeFormatOptions): string =>
  date.toLocaleString(undefined, { ...day, hour: 'numeric', minute: '2-digit' });

/** "Dec 26, 2:41 PM", with the year when it is another one. */
export function dateAndTime(time: string | Date): string {
  const date = new Date(time);
  const isThisYear = date.getFullYear() === new Date().getFullYear();
  return format(date, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) });
}

/** The same, but the day is left out when it is today. */
export const timeOrDate = (time: string | Date): string =>
  new Date(time).toDateString() === new Date().toDateString()
    ? format(new Date(time), {})
    : dateAndTime(time);

const HALF_A_YEAR_MS = 183 * 86_400_000;

/**
 * "Mon, Jan 4, 8:00 AM", for what is still to come: there the day is no matter of course. The year stands there where the
 * day alone would be taken for a nearer one.
 */
export function dayAndTime(time: string | Date): string {
  const date = new Date(time);
  const isFar = date.getTime() - Date.now() > HALF_A_YEAR_MS;
  return format(date, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    ...(isFar && { year: 'numeric' }),
  });
}
