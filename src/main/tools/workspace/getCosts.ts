import { and, count, eq, gte, sql } from 'drizzle-orm';
import { getDb, llmUsage, timestamp } from '#main/db/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/** Days and months are those of this computer. */
function startOfPeriod(period: string, now: Date): Date {
  switch (period) {
    case 'today':
      return new Date(now.getFullYear(), now.getMonth(), now.getDate());
    case 'week':
      return new Date(now.getTime() - WEEK_MS);
    case 'month':
      return new Date(now.getFullYear(), now.getMonth(), 1);
    default:
      return new Date(0);
  }
}

export const getCosts: ToolDefinition = {
  name: 'get_costs',
  description: 'What the AI models of this workspace have cost, in US dollars, with tokens and calls.',
  inputSchema: {
    type: 'object',
    properties: {
      period: { type: 'string', enum: ['today', 'week', 'month', 'all'], description: 'Default: today' },
    },
  },
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  riskLevel: 'low',
  reliability: 'idempotent_read',
  parallelSafe: true,
  mockResponse: { period: 'today', totalCost: 0.12, totalTokens: 42_000, callCount: 7 },
  async execute(input, { workspaceId }) {
    const period = typeof input.period === 'string' ? input.period : 'today';
    const { cost, inputTokens, outputTokens, createdAt } = llmUsage;
    const since = timestamp(startOfPeriod(period, new Date()));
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
};
