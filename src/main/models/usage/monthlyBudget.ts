import { getSetting } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { monthlySpend } from './spend.ts';

const log = createLogger('monthly-budget');

const WARNING_SHARE = 0.8;

/** In US dollars; null when the owner has set none. */
export function monthlyBudget(workspaceId: string): number | null {
  const budget = Number.parseFloat(getSetting(workspaceId, 'monthly_budget_usd') ?? '');
  return Number.isFinite(budget) && budget > 0 ? budget : null;
}

/** Fails with FORBIDDEN once the month's model calls have used up the owner's budget. For calls that nobody asked for. */
export function checkMonthlyBudget(workspaceId: string): void {
  const budget = monthlyBudget(workspaceId);
  if (budget === null) return;
  const spent = monthlySpend(workspaceId);
  if (spent >= budget) {
    throw new ServiceError(
      'FORBIDDEN',
      `Monthly budget of $${budget.toFixed(2)} exceeded (spent $${spent.toFixed(4)})`,
    );
  }
  if (spent >= budget * WARNING_SHARE)
    log.warn({ workspaceId, spent, budget }, 'Monthly budget 80% consumed');
}

/** The same for whoever simply goes without the call. */
export function withinBudget(workspaceId: string): boolean {
  try {
    checkMonthlyBudget(workspaceId);
    return true;
  } catch (error) {
    if (error instanceof ServiceError) return false;
    throw error;
  }
}
