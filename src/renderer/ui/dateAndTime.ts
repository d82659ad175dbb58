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
