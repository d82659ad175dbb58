import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';

export const LIFECYCLE_ENABLED_AT_KEY = 'knowledge.lifecycleEnabledAt';

export const MS_PER_DAY = 24 * 60 * 60 * 1000;
export const ARCHIVE_BELOW = 0.2;
const DECAY_PERIOD_MS = 30 * MS_PER_DAY;
const DECAY_STEP = 0.05;
const CONFIDENCE_FLOOR = 0.1;

/** Where the time of the last sweep of each kind is kept. */
const DECAYED_AT_KEYS = { claims: 'knowledge.claimsDecayedAt', memory: 'knowledge.memoryDecayedAt' };

const storedTime = (workspaceId: string, key: string): number =>
  Date.parse(getSetting(workspaceId, key) ?? '');

/** No age counts from before upkeep was switched on. While that time is unknown, nothing ages. */
export function lifecycleFloorMs(workspaceId: string): number {
  const floor = storedTime(workspaceId, LIFECYCLE_ENABLED_AT_KEY);
  return Number.isNaN(floor) ? Date.now() : floor;
}

/**
 * Begins a sweep. The function that it answers gives the confidence of something whose age counts from
 * `since`, less a step for each period completed since the last sweep; null when none was.
 *
 * The sweep is noted before its work: cut short, it spares some rows a step instead of taking it twice.
 */
export function beginDecay(workspaceId: string, of: keyof typeof DECAYED_AT_KEYS, now: number) {
  const lastSweep = storedTime(workspaceId, DECAYED_AT_KEYS[of]) || 0;
  if (now > lastSweep) upsertSetting(workspaceId, DECAYED_AT_KEYS[of], timestamp(now));
  return (confidence: number, since: number): number | null => {
    const periodsAt = (time: number) => Math.floor(Math.max(0, time - since) / DECAY_PERIOD_MS);
    const periods = periodsAt(now) - periodsAt(lastSweep);
    if (periods <= 0) return null;
    // Rounded, or 0.3 less two steps would lie just below the threshold of 0.2.
    return Math.max(Math.round((confidence - DECAY_STEP * periods) * 1e6) / 1e6, CONFIDENCE_FLOOR);
  };
}
