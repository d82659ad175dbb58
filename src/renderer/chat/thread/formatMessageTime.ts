const time = new Intl.DateTimeFormat('en-US', { timeStyle: 'short' });
const day = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });
const date = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium' });

/** When something was said: the time today, with the day before it on every other. */
export function formatMessageTime(iso: string, now = new Date()): string {
  const said = new Date(iso);
  if (Number.isNaN(said.getTime())) return '';
  if (said.toDateString() === now.toDateString()) return time.format(said);
  const on = said.getFullYear() === now.getFullYear() ? day : date;
  return `${on.format(said)}, ${time.format(said)}`;
}
