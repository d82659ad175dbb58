import { isRecord } from '../isRecord.ts';

const TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?<offset>Z|[+-]\d\d:?\d\d)?$/;

/** "Wednesday, January 6, 2027 at 9:00 AM". A time without an offset is shown as it is written, any other in the zone. */
export function readableTime(text: string, timeZone?: string): string | undefined {
  const found = TIME.exec(text);
  const time = new Date(found?.groups?.offset ? text : `${text}Z`);
  if (!found || Number.isNaN(time.getTime())) return undefined;
  return time.toLocaleString('en-US', {
    dateStyle: 'full',
    timeStyle: 'short',
    timeZone: found.groups?.offset ? timeZone : 'UTC',
  });
}

function isTimeZone(name: string): boolean {
  try {
    return name.includes('/') && Boolean(new Intl.DateTimeFormat('en-US', { timeZone: name }));
  } catch {
    return false;
  }
}

/** A time, also one that stands beside its zone; undefined for everything else. */
export function timeInWords(value: unknown): string | undefined {
  if (typeof value === 'string') return readableTime(value);
  const members = isRecord(value) ? Object.values(value) : [];
  const [time = '', zone = ''] = members
    .toSorted((a, b) => Number(isZone(a)) - Number(isZone(b)))
    .map(String);
  const isTime = members.length === 2 && isZone(zone);
  const words = isTime ? readableTime(time, zone) : undefined;
  return words && `${words} (${zone.replaceAll('_', ' ')})`;
}

const isZone = (value: unknown): boolean => typeof value === 'string' && isTimeZone(value);
