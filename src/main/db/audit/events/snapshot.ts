const LONGEST_TEXT = 200;

/**
 * What the audit log keeps of an object: the named fields, but of a long text, a list or a record only
 * its size. Contents never enter the log.
 */
export function snapshot<Source extends object>(
  source: Source,
  fields: readonly (keyof Source & string)[],
): Record<string, unknown> {
  const kept: Record<string, unknown> = {};
  for (const field of fields) {
    const value: unknown = source[field];
    if (value == null) continue;
    if (typeof value === 'object') kept[`${field}_count`] = Object.keys(value).length;
    else if (typeof value === 'string' && value.length > LONGEST_TEXT) kept[`${field}_length`] = value.length;
    else kept[field] = value;
  }
  return kept;
}
