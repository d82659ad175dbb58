const EMAIL_CSS_MAX_CHARS = 200_000;

const ESCAPE = /\\(?:([\da-f]{1,6})[ \t\r\n\f]?|([^]))/gi;
const FUNCTIONS = '(?:-webkit-image-set|image-set|image|cross-fade|element|src|expression|attr)';
/** A quoted argument may hold a closing parenthesis. Whatever is left open runs to the end. */
const URL_CALL = /url\s*\(\s*(?:"[^"]*"?|'[^']*'?)?[^)]*\)?/gi;
const OTHER_CALL = new RegExp(`${FUNCTIONS}\\s*\\([^)]*\\)`, 'gi');
const OPEN_CALL = new RegExp(`(?:${FUNCTIONS}|url)\\s*\\(`, 'gi');

/**
 * Takes out of a style sheet or a style attribute whatever could fetch, run or close its element. It reads no
 * structure, so a browser cannot read the structure differently: the words are gone wherever they stood.
 */
export function neutralizeCss(css: string): string {
  if (css.length > EMAIL_CSS_MAX_CHARS) return '';
  const text = css
    .replace(ESCAPE, (_, hex: string | undefined, other: string) => (hex ? characterOf(hex) : other))
    .replace(/\/\*[^]*?(?:\*\/|$)/g, ' ')
    // A blank, or the two halves around it could join to a new rule.
    .replace(/@import[^;]*;?/gi, ' ')
    .replace(URL_CALL, 'none');
  // Past the last parenthesis every call would search to the end in vain.
  const closed = text.lastIndexOf(')') + 1;
  return (
    (text.slice(0, closed).replace(OTHER_CALL, 'none') + text.slice(closed))
      .replace(OPEN_CALL, 'none(')
      .replace(/(?<![\w-])(?:behavior|-moz-binding)(?=\s*:)/gi, 'x-$&')
      // A backslash that was itself escaped would begin a new escape in the browser.
      .replace(/[<>\\]/g, (sign) => `\\${sign.charCodeAt(0).toString(16)} `)
  );
}

function characterOf(hex: string): string {
  const code = Number.parseInt(hex, 16);
  const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : '\uFFFD';
}
