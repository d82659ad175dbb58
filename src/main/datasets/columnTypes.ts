/** What the engine's type names and a column's own name say about it. */

const INTEGER = /^U?(?:TINYINT|SMALLINT|INTEGER|INT|BIGINT|HUGEINT)$/i;
const FRACTIONAL = /^(?:FLOAT|REAL|DOUBLE|DECIMAL|NUMERIC)(?:\s*\([\d\s,]+\))?$/i;
const TEMPORAL = /^(?:DATE|DATETIME|TIME(?:STAMP)?(?:TZ)?(?:_[MN]?S)?(?: WITH TIME ZONE)?)$/i;
/** One word, or one of the few names of several; then perhaps a precision, and brackets for a list. */
const PLAIN_TYPE =
  /^(?:[a-z]\w*|DOUBLE PRECISION|TIME(?:STAMP)? WITH(?:OUT)? TIME ZONE)(?: ?\(\d+(?:, ?\d+)?\))?(?:\[\d*\])*$/i;

export const isIntegerType = (duckType: string): boolean => INTEGER.test(duckType);
export const isNumericType = (duckType: string): boolean =>
  isIntegerType(duckType) || FRACTIONAL.test(duckType);
export const isTemporalType = (duckType: string): boolean => TEMPORAL.test(duckType);

/** A type's name goes into statements as it is. */
export function assertPlainType({ name, duckType }: { name: string; duckType: string }): void {
  if (PLAIN_TYPE.test(duckType)) return;
  throw new Error(
    `The type of column "${name}" is no plain DuckDB type name. Use one such as VARCHAR, BIGINT, DOUBLE, BOOLEAN, DATE, TIMESTAMP or DECIMAL(18,2).`,
  );
}

/** The first that fits wins. */
const LABELS: readonly [label: string, name: RegExp, fitsType?: (duckType: string) => boolean][] = [
  ['email', /email/],
  ['url', /(?:^|_)(?:url|uri|href|link)(?:_|$)/],
  ['phone', /(?:^|_)(?:phone|tel|mobile)(?:_|$)/],
  ['postal_code', /(?:^|_)(?:zip|postal|postcode)(?:_|$)/],
  ['geo', /(?:^|_)(?:country|state|region|city)(?:_|$)/],
  ['currency', /(?:^|_)(?:currency|usd|eur|gbp|amount|balance|price|total|revenue|cost)/, isNumericType],
  ['identifier', /(?:^|_)(?:id|uuid|guid)$/],
  ['enum', /(?:^|_)(?:status|stage|kind|category|type)$/],
  ['datetime', /^/, isTemporalType],
  ['date_text', /date/, (duckType) => /TEXT|VARCHAR/i.test(duckType)],
];

export function inferSemanticLabel(name: string, duckType: string): string | undefined {
  const lower = name.toLowerCase();
  return LABELS.find(([, pattern, fitsType]) => pattern.test(lower) && (fitsType?.(duckType) ?? true))?.[0];
}
