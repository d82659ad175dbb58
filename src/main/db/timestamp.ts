/** A point in time as every table stores it: ISO-8601 in UTC with milliseconds. */
export function timestamp(at: Date | number = Date.now()): string {
  return new Date(at).toISOString();
}
