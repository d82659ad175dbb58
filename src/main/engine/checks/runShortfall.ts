import { readObservedPlan } from '#main/oversight/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import type { RunRow } from '../runs.ts';
import { backgroundSourceCheckFailure } from './backgroundSourceCheckFailure.ts';
import { failedWorkReason } from './failedWork.ts';
import { cardEmissionShortfallReason, reconcileCardEmission } from './reconcileCardEmission.ts';

const CHECK_FAILURES = {
  missing_read: 'The background check never read its source.',
  missing_checkpoint: 'The background check read its source but did not save how far it came.',
};

/** What a run has missed although its agent has answered; undefined when it has done its work. */
export function runShortfall(
  { inputs }: RunRow,
  { planData }: PreparedPlaybook,
  events: readonly AgentEvent[],
): string | undefined {
  const checkFailure = inputs.roomBackground
    ? backgroundSourceCheckFailure(events, inputs.roomBackground)
    : undefined;
  if (checkFailure) return CHECK_FAILURES[checkFailure];
  return (
    cardEmissionShortfallReason(reconcileCardEmission(events, planData)) ??
    failedWorkReason(events, readObservedPlan(planData).steps)
  );
}
