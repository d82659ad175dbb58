/*
 * Gives a run its cost limit and a running count of its spending, and tells when the one has
 * reached the other. Each call of `spentUsd` queries the usage again, so it sees what was recorded
 * meanwhile.
 */
import { and, eq, gte, sum } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb, llmUsage, runSteps } from '#main/db/index.ts';
import { DEFAULT_MAX_COST_USD } from '#shared/runLimits.ts';
import type { RunRow } from '../runs.ts';

type RunBudget = NonNullable<AgentTask['runBudget']>;

/** What a run may cost as a whole. When the owner has it tried again, that begins anew. */
export function runBudget({ id, agentId }: Pick<RunRow, 'id' | 'agentId'>, stepId: string): RunBudget {
  const db = getDb();
  const agent = db.select({ limit: agents.maxCostPerRun }).from(agents).where(eq(agents.id, agentId)).get();
  const step = db.select({ since: runSteps.startTime }).from(runSteps).where(eq(runSteps.id, stepId)).get();
  // The start is read once, so a budget made before a retry goes on counting from the old start.
  const isOfThisTry = and(eq(llmUsage.runId, id), gte(llmUsage.createdAt, step?.since ?? ''));
  return {
    limitUsd: agent?.limit ?? DEFAULT_MAX_COST_USD,
    spentUsd() {
      const spent = db
        .select({ cost: sum(llmUsage.cost).mapWith(Number) })
        .from(llmUsage)
        .where(isOfThisTry)
        .get();
      // A sum over no rows is null.
      return spent?.cost ?? 0;
    },
  };
}

/**
 * Reaching the limit exactly is enough; without a budget nothing is ever spent.
 */
export const isSpent = (budget: AgentTask['runBudget']): boolean =>
  budget !== undefined && budget.spentUsd() >= budget.limitUsd;
