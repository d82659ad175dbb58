/*
 * Sorts a plan's required steps by what a run owes at its end: something read from an account,
 * something saved, or something sent.
 */
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { normalizeCriterion } from '#shared/schemas/successCriterion.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { CRITERIA } from './binding/stepParts.ts';
import { isArtifactStep, isTodoStep } from './rules/toolRoles.ts';

/**
 * Searching or reading is not enough by itself; the tool's name must also yield a connection id.
 */
const readsAccount = ({ actionType, toolName = '' }: PhysicalStep): boolean =>
  (actionType === 'search' || actionType === 'read') && connectionIdOfTool(toolName) !== undefined;

const saves = (step: PhysicalStep): boolean =>
  isArtifactStep(step) ||
  isTodoStep(step) ||
  step.successCriteria.some((criterion) => normalizeCriterion(criterion).pattern === CRITERIA.artifact);

const sends = ({ actionType, toolName }: PhysicalStep): boolean => actionType === 'send' && Boolean(toolName);

/** What a run of these steps must be able to show at its end; undefined when they promise nothing of the kind. */
export function plannedOutcomeOf(steps: readonly PhysicalStep[]): PhysicalPlan['outcomeEvidence'] {
  // An optional step never enters the contract. The three tests are independent, so a send that
  // also carries the artifact criterion is listed under both output and delivery.
  const idsOf = (owes: (step: PhysicalStep) => boolean) =>
    steps.filter((step) => !step.optional && owes(step)).map(({ id }) => id);
  const contract = {
    requiredRetrievalStepIds: idsOf(readsAccount),
    requiredOutputStepIds: idsOf(saves),
    requiredDeliveryStepIds: idsOf(sends),
  };
  // Three empty lists collapse into undefined.
  return Object.values(contract).some((ids) => ids.length > 0) ? contract : undefined;
}
