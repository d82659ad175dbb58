/** The end of a field's name, without dashes and underscores, that marks its value as a secret. */
const SECRET_FIELD =
  /(?:token|password|passphrase|secret|authorization|cookie|apikey|accesskey|secretkey|privatekey|masterkey|encryptionkey)$/i;

/** One JSON line, with the values of secret fields replaced at any depth. Never throws. */
export function recordToLine(head: Record<string, unknown>, fields: object): string {
  // The head comes twice: first for its place in the line, then so that no field can replace it.
  const record = { ...head, ...fields, ...head };
  try {
    return `${JSON.stringify(record, createReplacer())}\n`;
  } catch (error) {
    return `${JSON.stringify({ ...head, unwritable: String(error) })}\n`;
  }
}

function createReplacer() {
  /** The objects around the value at hand, outermost first. */
  const parents: unknown[] = [];
  return function replace(this: unknown, key: string, value: unknown): unknown {
    while (parents.length > 0 && parents.at(-1) !== this) parents.pop();
    if (isSecret(key, value)) return '[REDACTED]';
    if (typeof value === 'bigint') return String(value);
    if (typeof value !== 'object' || value === null) return value;
    // Buffers have already been turned into a list of numbers here, so the original is asked for.
    const original: unknown = Reflect.get(Object(this), key);
    if (ArrayBuffer.isView(original)) return `[${original.byteLength} bytes]`;
    if (parents.includes(value)) return '[Circular]';
    const plain = value instanceof Error ? errorToObject(value) : value;
    parents.push(plain);
    return plain;
  };
}

function isSecret(key: string, value: unknown): boolean {
  const isEmpty = value == null || value === '' || typeof value === 'boolean';
  return !isEmpty && SECRET_FIELD.test(key.replaceAll(/[-_]/g, ''));
}

function errorToObject(error: Error): object {
  const { name, message, stack, cause } = error;
  const errors = error instanceof AggregateError ? { errors: error.errors } : {};
  const own = cause === undefined ? errors : { cause, ...errors };
  return Object.assign({ type: name, message, stack }, own, error);
}
