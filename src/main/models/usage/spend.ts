import { and, eq, gte, lt, sum } from 'drizzle-orm';
import { getDb, llmUsage, timestamp } from '#main/db/index.ts';

/** US dollars that a workspace's model calls cost, from `start` until before `end` where they are given. */
export function spendBetween(workspaceId: string, start?: Date, end?: Date): number {
  const total = getDb()
    .select({ cost: sum(llmUsage.cost).mapWith(Number) })
    .from(llmUsage)
    .where(
      and(
        eq(llmUsage.workspaceId, workspaceId),
        start && gte(llmUsage.createdAt, timestamp(start)),
        end && lt(llmUsage.createdAt, timestamp(end)),
      ),
    )
    .get();
  return total?.cost ?? 0;
}

/** Midnight in the owner's time zone, some days before or after the day of `now`. */
export const localMidnight = (now: Date, days = 0): Date =>
  new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);

export const startOfMonth = (now: Date): Date => new Date(now.getFullYear(), now.getMonth(), 1);

/** What the workspace has spent in this calendar month. */
export const monthlySpend = (workspaceId: string, now = new Date()): number =>
  spendBetween(workspaceId, startOfMonth(now));
