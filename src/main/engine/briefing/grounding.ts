import { inArray } from 'drizzle-orm';
import { getDb, knowledgeEntities } from '#main/db/index.ts';
import { ftsSearch } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';

// Ties what a playbook says in relative terms to the owner's days, and its names to what the workspace knows.

/** `{{today}}`, `{{days_ago:7}}`, `{{quarter_label:-1}}`. */
const TOKEN_RE = /\{\{\s*([a-z_]+)(?:\s*:\s*([+-]?\d{1,4}))?\s*\}\}/g;
const DAY_MS = 86_400_000;
const ENTITY_CANDIDATES = 5;

/** The day on the owner's calendar, at midnight UTC: from there every day has the same length. */
const ownersDay = (now: Date) => new Date(localDate(now));
const iso8601Date = (date: Date): string => date.toISOString().slice(0, 10);
const addDays = (date: Date, days: number) => new Date(date.getTime() + days * DAY_MS);
const weekStart = (day: Date, weeks: number) => addDays(day, weeks * 7 - ((day.getUTCDay() + 6) % 7));
const monthStart = (day: Date, months: number) =>
  new Date(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + months));
const quarterStart = (day: Date, quarters: number) => monthStart(day, quarters * 3 - (day.getUTCMonth() % 3));

/** Null for a name that is no date, and for one that lacks its number. */
export function resolveToken(name: string, arg?: number, now = new Date()): string | null {
  if (name === 'today') return localDate(now);
  if (name === 'now') return now.toISOString();
  if (arg === undefined) return null;
  const today = ownersDay(now);
  switch (name) {
    case 'days_ago':
      return iso8601Date(addDays(today, -arg));
    case 'week_start':
      return iso8601Date(weekStart(today, arg));
    case 'quarter_start':
      return iso8601Date(quarterStart(today, arg));
    case 'quarter_label': {
      const start = quarterStart(today, arg);
      return `Q${start.getUTCMonth() / 3 + 1} ${start.getUTCFullYear()}`;
    }
    default:
      return null;
  }
}

/** A copy with a date in place of each token for one. Other tokens stay as they are. */
export function groundValue<Value>(value: Value, now = new Date()): Value {
  const ground = (part: unknown): unknown => {
    if (Array.isArray(part)) return part.map(ground);
    if (isRecord(part)) return Object.fromEntries(Object.entries(part).map(([key, v]) => [key, ground(v)]));
    if (typeof part !== 'string') return part;
    return part.replace(
      TOKEN_RE,
      (token: string, name: string, arg: string | undefined) =>
        resolveToken(name, arg === undefined ? undefined : Number(arg), now) ?? token,
    );
  };
  return ground(value) as Value;
}

type Entity = WorkSpec['context']['entities'][number];

const RELATIVE_PERIOD = /^(last|this|next)\s+(week|month|quarter|year)$/i;
const NEAR_DAY = /^(yesterday|today|tomorrow)$/i;
const TIME_WINDOW_TOKENS = [RELATIVE_PERIOD, NEAR_DAY, /^(Q[1-4](\s+\d{4})?|[YQM]TD)$/];

export const groundEntities = (
  { workspaceId, entities }: { workspaceId: string; entities: readonly Pick<Entity, 'name' | 'type'>[] },
  now = new Date(),
): Entity[] =>
  entities.map(({ name, type }) => {
    if (TIME_WINDOW_TOKENS.some((pattern) => pattern.test(name))) {
      const value = tryGroundTimeWindow(name, now);
      return { name, type: 'time_window', ...(value && { value }) };
    }
    const known = tryFtsResolve(workspaceId, name);
    if (known) return { name, type: type ?? known.type, resolvedId: known.id };
    return { name, ...(type && { type }) };
  });

/** The first and the last day. A bare "Q3" has none: it may be last year's, or of a fiscal year. */
function tryGroundTimeWindow(name: string, now: Date): { from: string; to: string } | undefined {
  const words = name.toLowerCase();
  const today = ownersDay(now);
  if (NEAR_DAY.test(words)) {
    const day = iso8601Date(addDays(today, ['yesterday', 'today', 'tomorrow'].indexOf(words) - 1));
    return { from: day, to: day };
  }
  const [, which, unit] = RELATIVE_PERIOD.exec(words) ?? [];
  if (!which) return undefined;
  const startOf = (moved: number) => {
    if (unit === 'week') return weekStart(today, moved);
    if (unit === 'quarter') return quarterStart(today, moved);
    return monthStart(today, unit === 'month' ? moved : moved * 12 - today.getUTCMonth());
  };
  const moved = ['last', 'this', 'next'].indexOf(which) - 1;
  return { from: iso8601Date(startOf(moved)), to: iso8601Date(addDays(startOf(moved + 1), -1)) };
}

/** The index also finds what merely shares a word with the name, so the hit must be called by it. */
function tryFtsResolve(workspaceId: string, name: string): { id: string; type: string } | undefined {
  const ids = ftsSearch(name, 'knowledge_entity', { workspaceId, limit: ENTITY_CANDIDATES }).map(
    ({ id }) => id,
  );
  if (ids.length === 0) return undefined;
  const wanted = name.toLowerCase().replaceAll(/\s+/g, ' ');
  return getDb()
    .select()
    .from(knowledgeEntities)
    .where(inArray(knowledgeEntities.id, ids))
    .all()
    .toSorted((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id))
    .find(
      ({ status, canonicalName, aliases }) =>
        status === 'active' &&
        (canonicalName.toLowerCase() === wanted || aliases.toLowerCase().includes(JSON.stringify(wanted))),
    );
}
