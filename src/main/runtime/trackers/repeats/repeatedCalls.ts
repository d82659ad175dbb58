import { isFetchTool } from '#main/plans/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { ERROR_META_MAX_CHARS } from '../../limits.ts';
import type { TurnHooks } from '../../turn/hooks.ts';
import { bailErrorMessage } from '../../turn/tools/bailErrorMessage.ts';
import type { Turn, TurnToolCall } from '../../turn/turn.ts';
import { renderRecommendationNudge } from './notices.ts';
import { RedundancyTracker } from './RedundancyTracker.ts';
import { RepairTracker, type FailureVerdict } from './RepairTracker.ts';

const failures = new RepairTracker();

/** What this very call has last failed with, unless something has happened since that may help it. */
export const lastFailureOf = ({ id }: Turn, { name, input }: TurnToolCall): FailureVerdict | undefined =>
  failures.lastFailure(id, name, input);

/** After it the same call may do better: something was written, or the owner was asked. */
const isChange = ({ name }: TurnToolCall): boolean => toolRegistry.getSideEffectClass(name) !== 'read';

/** Set once the call has failed too often to be made again. */
function withheldBecause(turn: Turn, call: TurnToolCall): string | undefined {
  const failure = lastFailureOf(turn, call);
  if (!failure?.shouldBail) return undefined;
  return bailErrorMessage({
    toolName: call.name,
    attempts: failure.count,
    lastError: failure.errorMessage.slice(0, ERROR_META_MAX_CHARS),
    bailGuidance: call.definition.bailGuidance,
    sideEffects: call.sideEffects,
  });
}

/** Ends the attempts at a call that keeps failing. Other calls of its tool go on: one dead page is not the web. */
export const repeatedFailures: TurnHooks = {
  name: 'repeated failures',
  beforeModelCall(turn) {
    const last = turn.trace.at(-1)?.type;
    // The owner has just said something, that it works again perhaps.
    if (last === 'user_steer_message' || last === 'steer_injected') failures.clearScope(turn.id);
  },
  beforeTool(turn, call) {
    const refuse = withheldBecause(turn, call);
    return refuse === undefined ? undefined : { refuse };
  },
  afterTool(turn, call, result) {
    const { outcome, error = '' } = result;
    if (outcome === 'ok' && isChange(call)) failures.clearScope(turn.id);
    if (outcome === 'ok') failures.recordSuccess(turn.id, call.name);
    if (outcome !== 'error') return;
    failures.recordFailure(turn.id, call.name, error, call.input);
    const withheld = withheldBecause(turn, call);
    if (withheld) result.forModel = { error: withheld };
  },
  afterTurn: (turn) => failures.clearScope(turn.id),
};

const searches = new WeakMap<Turn, RedundancyTracker>();

/** Tells the model when it searches in circles. */
export const repeatedSearches: TurnHooks = {
  name: 'repeated searches',
  startTurn: (turn) => void searches.set(turn, new RedundancyTracker()),
  afterTool(turn, call, { outcome }) {
    const { name, input } = call;
    if (outcome === 'denied' || outcome === 'rejected') return;
    if (isChange(call) && !isFetchTool(call)) {
      searches.get(turn)?.clear();
      return;
    }
    const recommendation = searches.get(turn)?.record(name, input);
    if (recommendation) turn.notify(renderRecommendationNudge(recommendation));
  },
};
