/** For a prompt: a model does not know the date. */
export function describeToday(date: Date): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const day = date.toLocaleDateString('en-US', { dateStyle: 'full' });
  return `Today is ${day}. The owner's time zone is ${timeZone}.`;
}
