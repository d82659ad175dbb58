import { createLogger } from '#main/log/index.ts';
import { isManagedRouteAvailable } from '../callAccess.ts';
import { getApiKey } from '../keys/apiKeys.ts';
import { monthlyBudget } from '../usage/monthlyBudget.ts';
import { monthlySpend } from '../usage/spend.ts';
import {
  applyProviderPreference,
  getPreferredProvider,
  TIER_CANDIDATES,
  type ModelTier,
} from './candidates.ts';

/** From here on, work that names no tier of its own is done by the cheapest models. */
const BUDGET_PRESSURE = 0.8;

const log = createLogger('model-policy');
const BUDGET_CACHE_TTL_MS = 60_000;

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

const cache = new Map<string, { ratio: number | null; expiresAt: number }>();

/** How much of the month's budget is spent, 1 being all of it; null without a budget. */
export function getBudgetRatio(workspaceId: string): number | null {
  const known = cache.get(workspaceId);
  if (known && Date.now() < known.expiresAt) return known.ratio;
  const ratio = readRatio(workspaceId);
  cache.set(workspaceId, { ratio, expiresAt: Date.now() + BUDGET_CACHE_TTL_MS });
  return ratio;
}

function readRatio(workspaceId: string): number | null {
  try {
    const budget = monthlyBudget(workspaceId);
    return budget === null ? null : monthlySpend(workspaceId) / budget;
  } catch (err) {
    log.warn({ err, workspaceId }, 'Budget ratio check failed (non-fatal)');
    return null;
  }
}
