// Services write a time in their own zone or in that of whoever wrote it. An agent copies the hour that stands there,
// so it is told the owner's.

/** In the form of ISO 8601, without a zone. */
export function onOwnersClock(iso: string): string {
  const time = new Date(iso);
  // That is how times are written in Swedish.
  return Number.isNaN(time.getTime()) ? iso : time.toLocaleString('sv-SE').replace(' ', 'T');
}

/** When a mail came, with the day of the week: "by Thursday" counts from there. */
export function mailTime(date: string | null | undefined): string {
  const time = new Date(date ?? '');
  return Number.isNaN(time.getTime()) ? (date ?? '') : time.toString().replace(/ GMT.*/, '');
}
