/** As many whole words of a text as fit. */
export function cutAtWord(text: string, most: number): string {
  if (text.length <= most) return text;
  const words = text.slice(0, most + 1).replace(/\s+\S*$/, '');
  // One long word, or a script without blanks. A cut through an emoji would leave half a character.
  return words.length <= most ? words : text.slice(0, most).replace(/[\uD800-\uDBFF]$/, '');
}
