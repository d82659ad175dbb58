/*
 * Divides a workspace's monthly spending by its budget and remembers the result for a minute.
 */
import { createLogger } from '#main/log/index.ts';
import { monthlyBudget } from '../usage/monthlyBudget.ts';
import { monthlySpend } from '../usage/spend.ts';

const BUDGET_CACHE_TTL_MS = 60_000;

const log = createLogger('model-policy');

const cache = new Map<string, { ratio: number | null; expiresAt: number }>();

/** How much of the month's budget is spent, 1 being all of it; null without a budget. */
export function getBudgetRatio(workspaceId: string): number | null {
  const known = cache.get(workspaceId);
  if (known && Date.now() < known.expiresAt) return known.ratio;
  const ratio = readRatio(workspaceId);
  // Null is kept as well, so a failed reading is neither repeated nor logged again until the entry
  // expires.
  cache.set(workspaceId, { ratio, expiresAt: Date.now() + BUDGET_CACHE_TTL_MS });
  return ratio;
}

function readRatio(workspaceId: string): number | null {
  try {
    const budget = monthlyBudget(workspaceId);
    // Spending 30 of 40 gives 0.75, and overspending gives more than 1.
    return budget === null ? null : monthlySpend(workspaceId) / budget;
  } catch (err) {
    log.warn({ err, workspaceId }, 'Budget ratio check failed (non-fatal)');
    return null;
  }
}
