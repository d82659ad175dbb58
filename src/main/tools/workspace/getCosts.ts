/*
 * Adds up what the recorded model calls of one workspace have cost since the start of a chosen
 * period. The period becomes a point in time, and a single aggregate query over the rows from then
 * on gives cost, tokens and calls.
 */
import { and, count, eq, gte, sql } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, llmUsage, timestamp } from '#main/db/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { choice } from '../support/parseInput.ts';

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

const PERIODS = ['today', 'week', 'month', 'all'] as const;

/** Days and months are those of this computer. */
function startOfPeriod(period: (typeof PERIODS)[number], now: Date): Date {
  switch (period) {
    case 'today':
      return new Date(now.getFullYear(), now.getMonth(), now.getDate());
    case 'week':
      // Exactly 168 hours back, not a calendar week: on a Wednesday at 15:00 it reaches to the
      // Wednesday before at 15:00, unless the clocks were changed between.
      return new Date(now.getTime() - WEEK_MS);
    case 'month':
      return new Date(now.getFullYear(), now.getMonth(), 1);
    case 'all':
      // The start of 1970 lies before any real call, so the query needs no form without a lower
      // bound.
      return new Date(0);
  }
}

export const getCosts = defineTool({
  name: 'get_costs',
  description: 'What the AI models of this workspace have cost, in US dollars, with tokens and calls.',
  input: z.object({ period: choice(PERIODS, 'today') }),
  sideEffects: 'internal_read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  mockResponse: { period: 'today', totalCost: 0.12, totalTokens: 42_000, callCount: 7 },
  run({ period }, { workspaceId }) {
    const { cost, inputTokens, outputTokens, createdAt } = llmUsage;
    const since = timestamp(startOfPeriod(period, new Date()));
    // In SQL a sum over no rows is null. The coalesce makes it 0, so a period without calls
    // answers zeros.
    const total = getDb()
      .select({
        totalCost: sql<number>`round(coalesce(sum(${cost}), 0), 5)`,
        totalTokens: sql<number>`coalesce(sum(${inputTokens} + ${outputTokens}), 0)`,
        callCount: count(),
      })
      .from(llmUsage)
      .where(and(eq(llmUsage.workspaceId, workspaceId), gte(createdAt, since)))
      .get();
    return { period, ...total };
  },
});
