/** The cards that the owner removed from Home, or sent away until the morning. */
import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';

const DISMISSED = 'home.dismissedCards';
const SNOOZED = 'home.snoozedCards';
const MORNING_HOUR = 7;
/** Until then it is still the evening before, for whoever is up. */
const NIGHT_ENDS_HOUR = 4;

const DismissedSchema = z.array(z.string());
/** Until when, by the card's key. */
const SnoozedSchema = z.record(z.string(), z.iso.datetime());

/** A damaged setting hides nothing. */
function read<Value>(workspaceId: string, key: string, schema: z.ZodType<Value>, empty: Value): Value {
  try {
    return schema.safeParse(JSON.parse(getSetting(workspaceId, key) ?? 'null')).data ?? empty;
  } catch {
    return empty;
  }
}

export const getHomeDismissedCards = (workspaceId: string): string[] =>
  read(workspaceId, DISMISSED, DismissedSchema, []);

export function setHomeCardDismissed(workspaceId: string, key: string, dismissed: boolean): string[] {
  const others = getHomeDismissedCards(workspaceId).filter((known) => known !== key);
  const keys = dismissed ? [...others, key] : others;
  upsertSetting(workspaceId, DISMISSED, JSON.stringify(keys));
  return keys;
}

/** Without those whose time has come. */
export const getHomeSnoozedCards = (workspaceId: string, now: number): { key: string; until: string }[] =>
  Object.entries(read(workspaceId, SNOOZED, SnoozedSchema, {}))
    .filter(([, until]) => Date.parse(until) > now)
    .map(([key, until]) => ({ key, until }));

/** The keys of all cards that Home leaves out now. */
export const getHomeHiddenCards = (workspaceId: string, now = Date.now()): ReadonlySet<string> =>
  new Set([
    ...getHomeDismissedCards(workspaceId),
    ...getHomeSnoozedCards(workspaceId, now).map(({ key }) => key),
  ]);

/** By the clock of this computer, which is the owner's. */
export function nextMorning(now: number): number {
  const morning = new Date(now);
  if (morning.getHours() >= NIGHT_ENDS_HOUR) morning.setDate(morning.getDate() + 1);
  return morning.setHours(MORNING_HOUR, 0, 0, 0);
}

export function setHomeCardSnoozed(
  workspaceId: string,
  key: string,
  snoozed: boolean,
  now = Date.now(),
): { key: string; until: string | null } {
  const until = snoozed ? new Date(nextMorning(now)).toISOString() : null;
  const cards = new Map(getHomeSnoozedCards(workspaceId, now).map((card) => [card.key, card.until]));
  cards.delete(key);
  if (until) cards.set(key, until);
  upsertSetting(workspaceId, SNOOZED, JSON.stringify(Object.fromEntries(cards)));
  return { key, until };
}
