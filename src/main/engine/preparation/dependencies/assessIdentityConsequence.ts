/*
 * Collects the reasons why the acting account matters for a step, from the step's own fields and,
 * where there is one, its tool's definition; a single reason makes it consequential.
 */
import type { StepDefinition } from '#main/plans/index.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import type { PlanStep } from '../compiledPlan.ts';

const IDENTITY_CONSEQUENTIAL_CLASSES: ReadonlySet<string> = new Set(CONSEQUENTIAL_SIDE_EFFECTS);
const CONSEQUENTIAL_ACTION_TYPES: ReadonlySet<string> = new Set(['create', 'update', 'delete', 'send']);

/** Whether it matters from which account a step acts, and why. */
export function assessIdentityConsequence(
  step: Pick<PlanStep, 'approvalRequired' | 'riskLevel' | 'actionType'>,
  definition?: StepDefinition,
): { consequential: boolean; reasons: string[] } {
  const { approvalRequired, riskLevel, actionType } = step;
  const sideEffect = definition?.safety.sideEffectClass;
  // Conditions that fail leave false or undefined, which the filter drops. The action type counts
  // only without a definition: a bare "send" step gives action_type:send, while with a definition
  // its side effect class speaks instead.
  const reasons = [
    sideEffect && IDENTITY_CONSEQUENTIAL_CLASSES.has(sideEffect) && `side_effects:${sideEffect}`,
    definition?.inputs.some((port) => port.consequential) && 'consequential_input_port',
    approvalRequired && 'approval_required',
    (riskLevel === 'high' || riskLevel === 'critical') && `risk:${riskLevel}`,
    !definition && actionType && CONSEQUENTIAL_ACTION_TYPES.has(actionType) && `action_type:${actionType}`,
  ].filter((reason) => typeof reason === 'string');
  return { consequential: reasons.length > 0, reasons };
}
