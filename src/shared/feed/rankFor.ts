/**
 * Turns deadline, priority, age and blocking into one sortable number, and a deadline into a short
 * label. The bases lie 1000 apart, while priority adds at most 600 and age takes off at most 200,
 * so no band reaches into the next.
 */
export const RANK = { overdue: 0, dueSoon: 1000, blocking: 2000, normal: 3000 } as const;
export const PRIORITY_RANK = { high: 0, medium: 300, low: 600 } as const;
const MAX_AGE_TIEBREAK_DAYS = 200;
const RANK_DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;
const DUE_SOON_HOURS = 48;

interface Ranked {
  deadline?: string | null | undefined;
  ageMs: number;
  priority?: keyof typeof PRIORITY_RANK | null | undefined;
  blocking?: boolean | undefined;
}

/** Where something that waits for the owner stands among the rest: the lowest comes first. */
export function rankFor({ deadline, ageMs, priority, blocking }: Ranked, now: number): number {
  const hours = hoursUntil(deadline, now) ?? Infinity;
  // Whole days, held between 0 and 200: 500 days at low priority give 3000 + 600 - 200 = 3400.
  const age = Math.min(Math.max(Math.floor(ageMs / RANK_DAY_MS), 0), MAX_AGE_TIEBREAK_DAYS);
  const weight = PRIORITY_RANK[priority ?? 'medium'];
  if (hours < 0) return RANK.overdue + weight - age;
  // Here the hours left break ties instead of age: 47.5 hours at medium give 1000 + 300 + 47 =
  // 1347.
  if (hours <= DUE_SOON_HOURS) return RANK.dueSoon + weight + Math.floor(hours);
  return (blocking ? RANK.blocking : RANK.normal) + weight - age;
}

/** Negative when the time is past; null without a readable one. */
export function hoursUntil(iso: string | null | undefined, now: number): number | null {
  // A missing date parses to NaN, as an unreadable one does, and both become null.
  const hours = (Date.parse(iso ?? '') - now) / HOUR_MS;
  return Number.isNaN(hours) ? null : hours;
}

export function chipForDeadline(iso: string | null | undefined, now: number): string | null {
  const hours = hoursUntil(iso, now);
  if (hours === null) return null;
  if (hours < 0) return 'Overdue';
  if (hours <= 24) return 'Due today';
  return hours <= DUE_SOON_HOURS ? 'Due tomorrow' : `Due in ${Math.round(hours / 24)} days`;
}
