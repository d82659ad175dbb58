const order = new Intl.Collator('en');

/** The same text for the same value, in whatever order its fields were set. Fields without a value are left out. */
export function canonicalize(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalize).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const fields = Object.entries(value)
    .filter(([, field]) => field !== undefined)
    // Different keys may count as equal in a language.
    .toSorted(([a], [b]) => order.compare(a, b) || (a < b ? -1 : 1))
    .map(([key, field]) => `${JSON.stringify(key)}:${canonicalize(field)}`);
  return `{${fields.join(',')}}`;
}
