import {
  projectProgressConformance,
  recordContractEvent,
  type CompletenessState,
} from '#main/oversight/index.ts';

export interface DeclaredDone {
  workspaceId: string;
  runId?: string | undefined;
  stepId: string;
  evidenceState?: CompletenessState | undefined;
  traceShowsProducerRan?: boolean;
  validation?: string | null | undefined;
  displayLabel?: string | undefined;
}

/** Records, unseen by the model, that it has marked a step done which its work does not bear out. */
export function observeDeclaredDoneShadow(declared: DeclaredDone): void {
  const reasonCode = doubtAbout(declared);
  if (!reasonCode) return;
  const { workspaceId, runId, stepId, displayLabel } = declared;
  recordContractEvent({
    workspaceId,
    runId,
    stepId,
    kind: 'plan_divergence_observed',
    mode: 'log_only',
    reasonCode,
    detail: { injected: false, source: 'update_plan_done', ...(displayLabel && { displayLabel }) },
  });
}

function doubtAbout(declared: DeclaredDone): string | undefined {
  const { stepId, evidenceState: state = 'unobserved', validation, traceShowsProducerRan } = declared;
  const [finding] = projectProgressConformance(
    [{ stepId, declaredStatus: 'done' }],
    [{ stepId, state, validation }],
  );
  // The stored state may lag behind the turn.
  const isBorneOut = finding?.kind === 'declared_done_without_evidence' && traceShowsProducerRan;
  return isBorneOut ? undefined : finding?.kind;
}
