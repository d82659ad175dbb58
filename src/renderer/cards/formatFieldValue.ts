import { countOf } from '#shared/countOf.ts';

const DAY_MS = 86_400_000;
const DAY_STYLE = { month: 'short', day: 'numeric', year: 'numeric' } as const;
const VERIFICATION = new Map<unknown, string>([
  ['presumed', '⚠️ Deadline not confirmed — open source'],
  ['unconfirmed', '⚠️ Not verified'],
]);

const asText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

/** A field of a typed record, in the format that its record type names. */
export function formatFieldValue(value: unknown, format?: string): string {
  if (value === undefined || value === null || value === '') return '';
  const list: unknown[] | undefined = Array.isArray(value) ? value : undefined;
  if (format === 'list_primary') {
    if (!list?.length) return '';
    return asText(list[0]) + (list.length > 1 ? ` +${list.length - 1} more` : '');
  }
  if (format === 'attachment') return list?.length === 0 ? '' : `📎 ${countOf(list?.length ?? 1, 'doc')}`;
  if (format === 'verification') return VERIFICATION.get(value) ?? '';
  if (list) return list.map(asText).join(', ');

  const text = asText(value);
  if (format === 'date') {
    // A bare day is the same day everywhere: read as midnight UTC it would be the day before in America.
    const date = new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00` : text);
    return Number.isNaN(date.getTime()) ? text : date.toLocaleDateString(undefined, DAY_STYLE);
  }
  if (format === 'days_left') return deadline(text);
  if (format === 'currency' && text.trim() && Number.isFinite(Number(text)))
    return Number(text).toLocaleString(undefined, {
      style: 'currency',
      currency: 'USD',
      maximumFractionDigits: 0,
    });
  return text;
}

/** Rounded up. What has passed is 0 on its own day, in UTC, and below that from the next. */
export function daysLeft(due: string | null): number | undefined {
  const [time, now] = [Date.parse(due ?? ''), Date.now()];
  if (Number.isNaN(time)) return undefined;
  return time > now ? Math.ceil((time - now) / DAY_MS) : Math.floor(time / DAY_MS) - Math.floor(now / DAY_MS);
}

function deadline(due: string): string {
  const days = daysLeft(due);
  if (days === undefined) return '';
  const left = days < 0 ? 'overdue' : days === 0 ? 'due today' : `${countOf(days, 'day')} left`;
  return `${new Date(due).toLocaleDateString(undefined, { ...DAY_STYLE, timeZone: 'UTC' })} · ${left}`;
}
