import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

/** The root and whatever reads its output, however indirectly, in the order of the list. Only wires count. */
export function computeAffectedSlice(
  steps: readonly Pick<PhysicalStep, 'id' | 'inputSources'>[],
  rootStepId: string,
): string[] {
  const consumers = Map.groupBy(
    steps.flatMap(({ id, inputSources = [] }) => inputSources.map(({ fromStepId }) => ({ id, fromStepId }))),
    ({ fromStepId }) => fromStepId,
  );
  const reached = new Set([rootStepId]);
  for (const producer of reached) for (const { id } of consumers.get(producer) ?? []) reached.add(id);
  return steps.flatMap(({ id }) => (reached.has(id) ? id : []));
}

/** Stored with plans, so the form may not change. */
export function hashSteps(steps: readonly PhysicalStep[]): string {
  const text = JSON.stringify(
    steps.map((step) => ({
      id: step.id,
      t: step.toolName,
      a: step.actionType,
      src: step.inputSources,
      ins: step.staticInputs,
    })),
  );
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash, 33) ^ text.charCodeAt(i);
  return `sub-${(hash >>> 0).toString(16)}`;
}

/** What decides how a step behaves, whatever it is called and whichever steps feed it. */
export function behavioralFingerprint(step: PhysicalStep) {
  return {
    toolName: step.toolName ?? null,
    stepType: step.stepType,
    actionType: step.actionType,
    staticInputs: step.staticInputs ?? null,
    inputShape: (step.inputSources ?? [])
      .map(({ fromField, toField }) => ({ fromField, toField }))
      .toSorted((a, b) => a.toField.localeCompare(b.toField)),
    outputKey: step.outputKey ?? null,
    outputKeyRequired: step.outputKeyRequired ?? true,
    successCriteria: step.successCriteria,
    completionGuidance: step.completionGuidance ?? [],
    outputContract: step.outputContract ?? null,
    outputFields: step.outputFields ?? [],
    judgmentScope: step.judgmentScope ?? null,
    allowedTools: (step.allowedTools ?? []).toSorted(),
    approvalRequired: step.approvalRequired,
    humanApproval: step.humanApproval ?? null,
    riskLevel: step.riskLevel,
    optional: step.optional ?? false,
  };
}
