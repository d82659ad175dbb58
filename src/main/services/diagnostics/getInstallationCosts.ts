/*
 * Adds up the stored cost of model calls over four overlapping spans, with one query for each.
 */
import { gte, sum } from 'drizzle-orm';
import { getDb, llmUsage, timestamp } from '#main/db/index.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Includes calls made exactly at the start. Without rows the sum is null, which is turned into 0.
 */
const costSince = (start: string): number =>
  Number(
    getDb()
      .select({ cost: sum(llmUsage.cost) })
      .from(llmUsage)
      .where(gte(llmUsage.createdAt, start))
      .get()?.cost ?? 0,
  );

/** What the models cost in all workspaces, in US dollars. */
export function getInstallationCosts(): Record<'today' | 'week' | 'month' | 'all', number> {
  // Only today follows the local calendar; 7 and 30 days are counted back from this moment.
  return {
    today: costSince(timestamp(new Date().setHours(0, 0, 0, 0))),
    week: costSince(timestamp(Date.now() - 7 * DAY_MS)),
    month: costSince(timestamp(Date.now() - 30 * DAY_MS)),
    all: costSince(timestamp(0)),
  };
}
