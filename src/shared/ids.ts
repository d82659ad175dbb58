declare const crypto: { randomUUID(): string };

/** Matches a text that is nothing but such an id. */
export const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** The id of a new row: a UUID in its canonical text form. */
export function generateId(): string {
  return crypto.randomUUID();
}
