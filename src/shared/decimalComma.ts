/** 250.000,50 and 45,00 €: the comma parts off the cents, and the dot thousands. */
export const COMMA_NUMBER =
  /^(-?)(\(?)\p{Sc}? ?(-?)((?:[1-9]\d{0,2}(?:\.\d{3})+|\d+)(?:,\d+)?)\)? ?\p{Sc}?$/u;
/** 1,234.56 and 12.5 */
const POINT_NUMBER = /^-?\(?\p{Sc}? ?-?(?:\d{1,3}(?:,\d{3})+|\d+)\.\d+\)?$/u;
/** 1,234 may be a thousand. */
const HAS_DECIMALS = /\.\d{3},\d|,(?!\d{3}\b)\d/;

/** Whether the owner's region writes one and a half as 1,5. */
export const REGION_HAS_DECIMAL_COMMA = new Intl.NumberFormat()
  .formatToParts(1.5)
  .some(({ type, value }) => type === 'decimal' && value === ',');

/** What the numbers of one file or table tell together; undefined where each of them fits both ways. */
export function decimalCommaIn(cells: readonly string[]): boolean | undefined {
  const marked = cells.map((cell) => cell.trim()).filter((cell) => /\d[.,]\d/.test(cell));
  if (marked.some((cell) => POINT_NUMBER.test(cell) && !COMMA_NUMBER.test(cell))) return false;
  return marked.some((cell) => COMMA_NUMBER.test(cell) && HAS_DECIMALS.test(cell)) || undefined;
}

/** A number written with a decimal comma, as 1234.56; any other text as it is. */
export function withDecimalPoint(text: string): string {
  // Some regions part thousands by blanks.
  const joined = /,\d+\D*$/.test(text) ? text.replaceAll(/(?<=\d)\s(?=\d{3})/g, '') : text;
  return COMMA_NUMBER.test(joined.replace(/\s?%$/, '')) ? joined.replaceAll('.', '').replace(',', '.') : text;
}
