/** For a prompt: a model does not know the date. */
export function describeToday(date: Date): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const day = date.toLocaleDateString('en-US', { dateStyle: 'full' });
  return `Today is ${day}. The owner's time zone is ${timeZone}.`;
}

/** Where the hour counts as well. In a standing prompt it would keep a vendor from knowing the prompt again. */
export const describeNow = (date: Date): string =>
  `${describeToday(date)} It is ${date.toLocaleTimeString('en-US', { timeStyle: 'short' })}.`;
