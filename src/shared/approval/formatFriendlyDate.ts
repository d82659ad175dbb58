/** "Mar 5, 2025". A text that is no date comes back as it is. */
export function formatFriendlyDate(text: string | null | undefined): string | undefined {
  if (!text) return undefined;
  // A date alone is that day wherever the owner is; parsed as it stands it would be midnight in London.
  const date = new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00:00` : text);
  if (Number.isNaN(date.getTime())) return text;
  return date.toLocaleDateString('en-US', { year: 'numeric', month: 'short', day: 'numeric' });
}
