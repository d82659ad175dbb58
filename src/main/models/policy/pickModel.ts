import { createLogger } from '#main/log/index.ts';
import { isManagedRouteAvailable } from '../callAccess.ts';
import { getApiKey } from '../keys/apiKeys.ts';
import { getBudgetRatio } from './budgetRatio.ts';
import {
  applyProviderPreference,
  getPreferredProvider,
  TIER_CANDIDATES,
  type ModelTier,
} from './candidates.ts';

/** From here on, work that names no tier of its own is done by the cheapest models. */
const BUDGET_PRESSURE = 0.8;

const log = createLogger('model-policy');

/** The first model of a tier that can be called now, or null. */
export function pickModel(workspaceId?: string, tier?: ModelTier): string | null {
  const candidates = applyProviderPreference(
    TIER_CANDIDATES[tier ?? tierUnderBudget(workspaceId)],
    getPreferredProvider(workspaceId),
  );
  const own = candidates.find(({ provider }) => getApiKey(provider) !== null);
  if (own) return own.byokModel ?? own.model;
  return isManagedRouteAvailable() ? (candidates[0]?.model ?? null) : null;
}

function tierUnderBudget(workspaceId: string | undefined): ModelTier {
  const ratio = workspaceId === undefined ? null : getBudgetRatio(workspaceId);
  if (ratio === null || ratio < BUDGET_PRESSURE) return 'normal';
  log.debug({ workspaceId, ratio }, 'Budget pressure — using economy tier');
  return 'economy';
}
