/** A full-text expression for rows with all the typed words, of which the last may not be finished yet. */
export function buildPaletteFtsQuery(typed: string): string {
  const words = typed
    .split(/\s+/)
    .map((word) => word.replaceAll('"', ''))
    .filter(Boolean);
  // In quotes, so that no word is read as syntax.
  return words.length === 0 ? '' : `${words.map((word) => `"${word}"`).join(' ')}*`;
}
