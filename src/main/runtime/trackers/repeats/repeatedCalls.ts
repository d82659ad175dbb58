import { isFetchTool } from '#main/plans/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { ERROR_META_MAX_CHARS } from '../../limits.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { bailErrorMessage } from '../../turn/tools/bailErrorMessage.ts';
import type { Turn } from '../../turn/turn.ts';
import { renderRecommendationNudge } from './notices.ts';
import { RedundancyTracker } from './RedundancyTracker.ts';
import { RepairTracker } from './RepairTracker.ts';

const failures = new RepairTracker();

/** Takes a tool out of use once it keeps failing the same way. */
export const repeatedFailures: TurnHooks = {
  name: 'repeated failures',
  afterTool(turn, { name, definition, sideEffects }, { outcome, error = '' }) {
    if (outcome === 'ok') failures.recordSuccess(turn.id, name);
    if (outcome !== 'error') return;
    const { shouldBail, count } = failures.recordFailure(turn.id, name, error);
    if (!shouldBail) return;
    const { bailGuidance } = definition;
    const lastError = error.slice(0, ERROR_META_MAX_CHARS);
    const message = bailErrorMessage({
      toolName: name,
      attempts: count,
      lastError,
      bailGuidance,
      sideEffects,
    });
    turn.disabledTools.set(name, message);
  },
  afterTurn: (turn) => failures.clearScope(turn.id),
};

const searches = new WeakMap<Turn, RedundancyTracker>();

/** Tells the model when it searches in circles. */
export const repeatedSearches: TurnHooks = {
  name: 'repeated searches',
  startTurn: (turn) => void searches.set(turn, new RedundancyTracker()),
  afterTool(turn, { name, definition, sideEffects, input }, { outcome }) {
    const isSearch =
      (sideEffects !== undefined && isReadOnlySideEffect(sideEffects)) || isFetchTool({ name, definition });
    if (!isSearch || outcome === 'denied' || outcome === 'rejected') return;
    const recommendation = searches.get(turn)?.record(name, input);
    if (recommendation) turn.notify(renderRecommendationNudge(recommendation));
  },
};
