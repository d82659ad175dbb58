/*
 * Turns the steps of a compiled plan into playbook steps, in plan order, each pointing to the one
 * after it, and counts how the result differs from the stored steps. Old and new steps are matched
 * by id alone. A step whose id changes therefore counts as one removed and one added, and loses
 * what was stored for it.
 */
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { PlaybookStep } from '#shared/schemas/playbookStep.ts';

const MAX_NAME = 72;

export interface StepProjection {
  steps: PlaybookStep[];
  /**
   * Leaves out added steps, and ignores fields outside `compiledFields`: new allowed tools alone
   * do not count as a change.
   */
  changedCount: number;
  addedCount: number;
  removedCount: number;
}

/** A compiled plan as a playbook's chain of steps. What the owner chose for an existing step stays. */
export function projectPhysicalPlanToPlaybookSteps({
  physicalPlan,
  existingSteps,
}: {
  physicalPlan: Pick<PhysicalPlan, 'steps'>;
  existingSteps: readonly PlaybookStep[];
}): StepProjection {
  const existingById = new Map(existingSteps.map((step) => [step.id, step]));
  // The last step has no successor, so it gets no `nextSteps` at all.
  const steps = physicalPlan.steps.map((step, index) =>
    projectStep(step, physicalPlan.steps[index + 1], existingById.get(step.id)),
  );
  const ids = new Set(steps.map(({ id }) => id));
  return {
    steps,
    changedCount: steps.filter((step) => hasChanged(step, existingById.get(step.id))).length,
    addedCount: steps.filter(({ id }) => !existingById.has(id)).length,
    removedCount: existingSteps.filter(({ id }) => !ids.has(id)).length,
  };
}

function projectStep(step: PhysicalStep, next?: PhysicalStep, existing?: PlaybookStep): PlaybookStep {
  const { id, title, goal, actionType, approvalRequired } = step;
  // A stored name is kept even when it is empty, since `??` passes over only null and undefined; a
  // blank title does fall through to the goal. For the allowed tools the plan comes first and the
  // stored step second.
  return {
    id,
    type: deriveStepTypeFromPhysical(step),
    name: existing?.name ?? (title?.trim() || deriveStepName(goal, id)),
    description: goal,
    instructions: goal,
    tool: step.toolName ?? null,
    ...(next && { nextSteps: [next.id] }),
    autoApprove: !approvalRequired,
    approvalMode: approvalRequired ? 'before' : 'auto',
    allowedTools: step.allowedTools ?? existing?.allowedTools ?? [],
    dataSources: existing?.dataSources ?? [],
    outputFormat: existing?.outputFormat ?? 'prose',
    deliveryDestination: existing?.deliveryDestination ?? 'next_step',
    ...(existing?.agentId !== undefined && { agentId: existing.agentId }),
    acceptanceCriteria: existing?.acceptanceCriteria ?? [],
    actionType,
  };
}

/** A step that only waits for an approval is still an action. No plan runs steps side by side. */
const deriveStepTypeFromPhysical = ({ actionType }: PhysicalStep): PlaybookStep['type'] =>
  actionType === 'approve' ? 'approval' : actionType === 'branch' ? 'decision' : 'action';

/** A stored step may be older than the fields that have defaults today. */
const compiledFields = (step: Partial<PlaybookStep>): string =>
  JSON.stringify([
    step.type,
    step.description ?? '',
    step.instructions ?? '',
    step.tool ?? null,
    step.autoApprove,
    step.approvalMode ?? 'auto',
    step.actionType,
  ]);

const hasChanged = (step: PlaybookStep, existing: PlaybookStep | undefined): boolean =>
  existing !== undefined && compiledFields(step) !== compiledFields(existing);

/** The first sentence of the goal. */
export function deriveStepName(goal: string, fallbackId: string): string {
  // A mark ends the sentence only before a space or the end, so "Read v1.2 notes. Then reply."
  // gives "Read v1.2 notes".
  const [first = ''] = goal.trim().split(/[.!?](?=\s|$)/, 1);
  const name = first.trim();
  if (!name) return `Step ${fallbackId}`;
  // Cuts to 71 characters to leave room for the ellipsis within the 72.
  return name.length > MAX_NAME ? `${name.slice(0, MAX_NAME - 1).trimEnd()}…` : name;
}
