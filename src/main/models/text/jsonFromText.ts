const PARTNERS: Record<string, string> = { '{': '}', '[': ']' };

export interface LenientJson {
  /** Null when nothing could be read. */
  value: unknown;
  /** The answer was cut off, and its lists end at their last complete element. */
  salvaged: boolean;
}

/** The brackets and commas of JSON with their positions; what stands in strings does not count. */
function* structure(text: string, start: number): Generator<[position: number, character: string]> {
  let inString = false;
  for (let position = start; position < text.length; position++) {
    const character = text.charAt(position);
    if (inString) {
      if (character === '\\') position++;
      else if (character === '"') inString = false;
    } else if (character === '"') inString = true;
    else if ('{}[],'.includes(character)) yield [position, character];
  }
}

/** The first balanced object or array. */
export function extractJsonBlock(text: string): string | null {
  const start = text.search(/[{[]/);
  if (start === -1) return null;
  const opener = text.charAt(start);
  let depth = 0;
  for (const [position, character] of structure(text, start)) {
    if (character === opener) depth++;
    else if (character === PARTNERS[opener] && --depth === 0) return text.slice(start, position + 1);
  }
  return null;
}

/** Closes a value that was cut off inside a list, after the last element that is surely complete. */
export function closeTruncatedJson(text: string): string | null {
  const start = text.search(/[{[]/);
  if (start === -1) return null;
  const closers: string[] = [];
  let cut: { end: number; closers: string[] } | undefined;
  for (const [position, character] of structure(text, start)) {
    const partner = PARTNERS[character];
    if (partner) closers.push(partner);
    else if (character === ',') {
      if (closers.at(-1) === ']') cut = { end: position, closers: [...closers] };
    } else {
      closers.pop();
      if (closers.at(-1) === ']') cut = { end: position + 1, closers: [...closers] };
    }
  }
  if (closers.length === 0) return text.slice(start);
  return cut ? text.slice(start, cut.end) + cut.closers.toReversed().join('') : null;
}

/** Reads JSON out of what a model wrote, also between prose and when the end is missing. */
export function parseJsonLenient(text: string): LenientJson {
  const attempts = [() => text, () => extractJsonBlock(text), () => closeTruncatedJson(text)];
  for (const [index, attempt] of attempts.entries()) {
    const candidate = attempt();
    if (candidate === null) continue;
    try {
      return { value: JSON.parse(candidate), salvaged: index === 2 };
    } catch {
      // The next attempt is more lenient.
    }
  }
  return { value: null, salvaged: false };
}

/** A model's answer without the code fence around it. */
export function modelJsonText(answer: string): string {
  return /^```(?:json)?\s([^]*)```$/i.exec(answer.trim())?.[1]?.trim() ?? answer;
}
