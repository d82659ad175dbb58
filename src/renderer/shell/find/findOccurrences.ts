export interface Occurrence {
  start: number;
  end: number;
}

/** Where a text holds the query in any case, from left to right; occurrences do not overlap. */
export function findOccurrences(text: string, query: string): Occurrence[] {
  const sought = query.toLowerCase();
  if (!sought) return [];
  const { lowered, offsets } = lower(text);
  const found: Occurrence[] = [];
  for (let at = lowered.indexOf(sought); at >= 0; at = lowered.indexOf(sought, at + sought.length)) {
    const last = at + sought.length - 1;
    found.push(
      offsets
        ? { start: offsets[at]?.start ?? 0, end: offsets[last]?.end ?? text.length }
        : { start: at, end: last + 1 },
    );
  }
  return found;
}

/** Some letters grow when they are lower-cased; `offsets` then tells where each character came from. */
function lower(text: string): { lowered: string; offsets?: Occurrence[] } {
  const lowered = text.toLowerCase();
  if (lowered.length === text.length) return { lowered };
  const offsets: Occurrence[] = [];
  let start = 0;
  let joined = '';
  for (const letter of text) {
    const small = letter.toLowerCase();
    const end = start + letter.length;
    for (let i = 0; i < small.length; i++) offsets.push({ start, end });
    joined += small;
    start = end;
  }
  return { lowered: joined, offsets };
}
