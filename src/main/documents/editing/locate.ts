/** Finds a passage that a model quoted, however it spaced it or marked it up. */

export interface Span {
  start: number;
  end: number;
}

/** Must leave all but white space as it is: a match is mapped back by counting the other characters. */
type Normalization = (text: string) => string;

const normalizeWs: Normalization = (text) =>
  text.trim().replaceAll(/\s+/g, (space) => (/[\n\r]/.test(space) ? '\n' : ' '));

const flattenWs: Normalization = (text) => text.trim().replaceAll(/\s+/g, ' ');

const stripMarkdownMarkers = (text: string): string =>
  text
    // As the outline shows a line break inside a block.
    .replaceAll(/ ?⏎ ?/g, '\n')
    .replaceAll(/^[ \t]*(?:#{1,6} +|> ?|[-*+] +(?:\[[ xX]\] +)?|\d+[.)] +)/gm, '')
    .replaceAll(/\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replaceAll(/\*+(?=\S)|(?<=\S)\*+|~~|`+|\b_+|_+\b/g, '');

const countOf = (text: string, part: string): number => text.split(part).length - 1;

/** The piece of the haystack that first reads as the needle. */
function fuzzyMatch(haystack: string, needle: string, normalize = normalizeWs): string | undefined {
  const [text, wanted] = [normalize(haystack), normalize(needle)];
  const position = wanted === '' ? -1 : text.indexOf(wanted);
  if (position === -1) return undefined;
  const solidLength = (part: string) => part.replaceAll(/\s/g, '').length;
  const skip = (from: number, count: number) => {
    let at = from;
    for (let left = count; left > 0; at++) if (/\S/.test(haystack.charAt(at))) left--;
    return at;
  };
  const start = skip(0, solidLength(text.slice(0, position)) + 1) - 1;
  return haystack.slice(start, skip(start, solidLength(wanted)));
}

/** For text without blocks. */
export function fuzzyFind(text: string, find: string): { match: string; count: number } | undefined {
  const match = fuzzyMatch(text, find);
  return match === undefined ? undefined : { match, count: countOf(normalizeWs(text), normalizeWs(find)) };
}

export const notFound = (find: string): string => `Text not found: "${find.slice(0, 120)}"`;

export const ambiguous = (find: string, count: number): string =>
  `Ambiguous match (${count} occurrences): "${find.slice(0, 80)}". Include more surrounding text in \`find\``;

/** The one place of the passage, or why there is none. The closest reading that occurs at all decides. */
export function locate(text: string, find: string): Span | string {
  const stripped = stripMarkdownMarkers(find);
  const readings = [
    () => find,
    () => fuzzyMatch(text, find),
    () => fuzzyMatch(text, stripped),
    () => stripped,
    () => fuzzyMatch(text, find, flattenWs),
    () => fuzzyMatch(text, stripped, flattenWs),
  ];
  for (const read of readings) {
    const candidate = read();
    if (!candidate) continue;
    const count = countOf(text, candidate);
    if (count > 1) return `${ambiguous(find, count)}, or address the block by id instead.`;
    const start = text.indexOf(candidate);
    if (start !== -1) return { start, end: start + candidate.length };
  }
  return notFound(find);
}
