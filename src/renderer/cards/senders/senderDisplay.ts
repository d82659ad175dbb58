/** How a sender and the times of its mail are shown. */

const TONES = ['bg-selected', 'bg-running-tint', 'bg-well', 'bg-money-tint', 'bg-done-tint'] as const;

export function avatarInitials(name: string): string {
  const initials = name
    .replace(/[[(<{][^\])>}]*[\])>}]/g, ' ')
    .replace(/@.*/s, '')
    .split(/[\s._-]+/)
    .flatMap((piece) => /[\p{L}\p{N}]/u.exec(piece) ?? []);
  const [first = '?', ...rest] = initials;
  return (first + (rest.at(-1) ?? '')).toUpperCase();
}

/** One sender always gets the same. */
export function avatarTone(key: string): string {
  let hash = 0;
  for (let at = 0; at < key.length; at++) hash = (hash * 31 + key.charCodeAt(at)) >>> 0;
  return TONES[hash % TONES.length] ?? TONES[0];
}

function validDate(time: string | null | undefined): Date | undefined {
  const date = time ? new Date(time) : undefined;
  return date && !Number.isNaN(date.getTime()) ? date : undefined;
}

// Making a formatter takes far longer than using it, and a list draws hundreds of days.
let days: Intl.DateTimeFormat | undefined;

/** "Oct 5". */
export function dayLabel(time: string | null | undefined): string | undefined {
  const date = validDate(time);
  days ??= new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });
  return date && days.format(date);
}

export function senderDateRange(firstAt: string | null, lastAt: string | null): string | undefined {
  const [first, last] = [validDate(firstAt), validDate(lastAt)];
  const [from, to] = [dayLabel(firstAt), dayLabel(lastAt)];
  if (!first || !last || from === to) return from ?? to;
  return `${from} to ${first.getMonth() === last.getMonth() ? last.getDate() : to}`;
}
