const FILE_ENDING = /\.[a-z]\w{1,4}$/i;
/** Degrees, and paragraphs of a law. */
const DECIMAL = /\b\d{1,3}\.\d{3,}\b/g;
const LONG_NUMBER = /\d{6,}/;
/** As in RFP-0117. */
const PADDED_NUMBER = /(?<!\d)0\d{2,}/;
const MIN_CODE_CHARS = 6;
/** B08N5W has five, the name of a form such as f1040sc three. */
const MIN_CODE_PIECES = 4;

/** The numbers and codes in an address that only the site itself can tell. The address of a known page has none. */
export function recordCodesIn(url: string): string[] {
  const { pathname, searchParams } = new URL(url);
  const segments = pathname.split('/').map((segment) => segment.replace(FILE_ENDING, ''));
  // Several words are what somebody would search for.
  const values = [...searchParams.values()].filter((value) => !/\s/.test(value));
  return [...segments, ...values]
    .map((text) => text.replace(DECIMAL, ' '))
    .filter(
      (text) => LONG_NUMBER.test(text) || PADDED_NUMBER.test(text) || text.split(/[^a-z\d]+/i).some(isCode),
    )
    .map((text) => LONG_NUMBER.exec(text)?.[0] ?? text);
}

const isCode = (word: string): boolean =>
  word.length >= MIN_CODE_CHARS && (word.match(/\d+|\D+/g) ?? []).length >= MIN_CODE_PIECES;

/**
 * Whether an address that no source gave points to a record of a site that was read. A model knows many pages by
 * heart; the number of a record it has read somewhere, or made up.
 */
export function isMadeUpRecord(url: string, read: readonly string[], told: readonly string[] = []): boolean {
  const codes = recordCodesIn(url);
  if (codes.length === 0) return false;
  if ([...read, ...told].some((text) => codes.some((code) => text.includes(code)))) return false;
  const site = new RegExp(`(?<![\\w-])${RegExp.escape(new URL(url).host.replace(/^www\./, ''))}`, 'i');
  return read.some((text) => site.test(text));
}
