import { readCompiledPlan, toolsOfStep, type PlanStep } from '../compiledPlan.ts';
import type { PlaybookCopy } from '../request.ts';
import { mentionsFamily, type ToolFamily } from './toolFamilies.ts';

/** Takes every step that uses a tool of the family out of the copy, and all that refers to it. */
export function removeDiscoveryBranch(playbook: PlaybookCopy, isRemoved: ToolFamily): void {
  const plan = readCompiledPlan(playbook.planData);
  const removed = plan?.steps.filter((step) => toolsOfStep(step).some(isRemoved)) ?? [];
  if (plan && removed.length > 0) {
    const removedIds = removed.map(({ id }) => id);
    const staysTrue = (criterion: unknown) =>
      !mentionsFamily(criterion, isRemoved) && !removedIds.some((id) => mentionsId(criterion, id));
    const steps = keepSteps(plan.steps, (step) => !removed.includes(step)).map((step) => ({
      ...step,
      successCriteria: (step.successCriteria ?? []).filter(staysTrue),
    }));
    playbook.planData = { ...plan, steps };
  }
  playbook.requiredTools = playbook.requiredTools.filter(
    (tool) => typeof tool === 'string' && !isRemoved(tool),
  );
  playbook.successCriteria = (playbook.successCriteria ?? []).filter(
    (criterion) => !mentionsFamily(criterion, isRemoved),
  );
}

/** Only these steps, and what they take from one another. */
export function keepSteps(steps: readonly PlanStep[], isKept: (step: PlanStep) => boolean): PlanStep[] {
  const kept = steps.filter(isKept);
  const ids = new Set(kept.map(({ id }) => id));
  return kept.map((step) => ({
    ...step,
    dependsOn: (step.dependsOn ?? []).filter((id) => ids.has(id)),
    inputSources: (step.inputSources ?? []).filter(({ fromStepId }) => ids.has(fromStepId)),
  }));
}

/** As a word of its own: "s1" does not stand in "s10". */
const mentionsId = (value: unknown, id: string): boolean =>
  id !== '' && new RegExp(`(?<![\\w-])${RegExp.escape(id)}(?![\\w-])`).test(JSON.stringify(value));
