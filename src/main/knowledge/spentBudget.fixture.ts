import { upsertSetting } from '#main/db/index.ts';
import { recordUsage } from '#main/models/index.ts';

/** Leaves the workspace no budget for model calls this month. */
export function spendTheBudget(workspaceId: string): void {
  upsertSetting(workspaceId, 'monthly_budget_usd', '1');
  recordUsage({ workspaceId, model: 'claude-sonnet-4-6', inputTokens: 1_000_000, outputTokens: 1_000_000 });
}
