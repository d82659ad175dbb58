/** Failures of the program or its store, whose own words help no owner. */
export const TECHNICAL_ERROR_NAMES: ReadonlySet<string> = new Set([
  'AggregateError',
  'AssertionError',
  'DrizzleError',
  'DrizzleQueryError',
  'EvalError',
  'RangeError',
  'ReferenceError',
  'SchemaMismatchError',
  'SqliteError',
  'SyntaxError',
  'TransactionRollbackError',
  'TypeError',
  'URIError',
  'ZodError',
]);

/** Result codes of the database and of the operating system. */
const TECHNICAL_CODE = /^(SQLITE_|E[A-Z]{2})/;

export function isTechnicalError(err: unknown): boolean {
  if (typeof err !== 'object' || err === null) return false;
  const { name, code } = err as { name?: unknown; code?: unknown };
  const className: unknown = err.constructor?.name;
  return (
    (typeof name === 'string' && TECHNICAL_ERROR_NAMES.has(name)) ||
    (typeof className === 'string' && TECHNICAL_ERROR_NAMES.has(className)) ||
    (typeof code === 'string' && TECHNICAL_CODE.test(code))
  );
}
