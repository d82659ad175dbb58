const TYPOGRAPHIC_QUOTES = '“”';
/** What follows a quote that ends a string: the end, a colon, a bracket, or a comma before more JSON. */
const AFTER_STRING = /\s*(?:$|[:}\]]|,\s*(?:$|["“”{}[\]]|(?:-?\d[\d.eE+-]*|true|false|null)\s*[,\]]))/y;
const BEFORE_CLOSER = /\s*[}\]]/y;
const SHORT_ESCAPES: Record<string, string> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

function standsAt(pattern: RegExp, text: string, position: number): boolean {
  pattern.lastIndex = position;
  return pattern.test(text);
}

const escapeControl = (character: string): string =>
  SHORT_ESCAPES[character] ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;

/**
 * Rewrites what is almost JSON (typographic quotes, line breaks or bare quotes inside strings, trailing
 * commas) so that a strict parser takes it.
 */
export function repairNearJson(text: string): string {
  let written = '';
  /** The quotes that can end the open string; none outside a string. */
  let closers = '';
  for (let position = 0; position < text.length; position++) {
    const character = text.charAt(position);
    if (!closers) {
      if (character === '"') closers = '"';
      else if (TYPOGRAPHIC_QUOTES.includes(character)) closers = TYPOGRAPHIC_QUOTES;
      if (closers) written += '"';
      else if (character !== ',' || !standsAt(BEFORE_CLOSER, text, position + 1)) written += character;
    } else if (character === '\\') {
      written += character + text.charAt(++position);
    } else if (closers.includes(character) && standsAt(AFTER_STRING, text, position + 1)) {
      written += '"';
      closers = '';
    } else if (closers.includes(character) || character === '"') {
      written += '\\"';
    } else {
      written += character < ' ' ? escapeControl(character) : character;
    }
  }
  return written;
}
