declare const crypto: { randomUUID(): string };

/** The id of a new row: a UUID in its canonical text form. */
export function generateId(): string {
  return crypto.randomUUID();
}
