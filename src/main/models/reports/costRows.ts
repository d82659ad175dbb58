import { and, eq, gte, lt, min, sql, sum } from 'drizzle-orm';
import { getDb, llmUsage } from '#main/db/index.ts';
import type { TimeSpan } from './armWindow.ts';

const kinds = {
  agentId: llmUsage.agentId,
  roomId: llmUsage.roomId,
  usageType: llmUsage.usageType,
  hasSession: sql`coalesce(${llmUsage.sessionId}, '') <> ''`.mapWith(Boolean),
};
const cost = sum(llmUsage.cost).mapWith(Number);
const utcDay = sql<string>`substr(${llmUsage.createdAt}, 1, 10)`;

const within = (workspaceId: string, { start, end }: TimeSpan) =>
  and(eq(llmUsage.workspaceId, workspaceId), gte(llmUsage.createdAt, start), lt(llmUsage.createdAt, end));

/** What was spent in a span of time, summed up for each agent, room and kind of use. */
export function loadCostRows(workspaceId: string, span: TimeSpan, agentId?: string) {
  return getDb()
    .select({ ...kinds, cost })
    .from(llmUsage)
    .where(and(within(workspaceId, span), agentId === undefined ? undefined : eq(llmUsage.agentId, agentId)))
    .groupBy(...Object.values(kinds))
    .all();
}

/** The same for each day in UTC, with the smallest single cost, which tells damaged records. */
export function loadUtcCostCells(workspaceId: string, span: TimeSpan) {
  return getDb()
    .select({ ...kinds, day: utcDay, cost, minimumCost: min(llmUsage.cost).mapWith(Number) })
    .from(llmUsage)
    .where(within(workspaceId, span))
    .groupBy(...Object.values(kinds), utcDay)
    .all();
}
