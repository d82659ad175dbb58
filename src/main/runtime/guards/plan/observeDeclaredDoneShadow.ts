import { contractLedger } from '#main/contracts/observers.ts';
import { planConformance } from '#main/contracts/planConformance.ts';
import { isProvided } from '#main/contracts/service.ts';

export type EvidenceState = 'observed' | 'substituted' | 'failed' | 'ambiguous' | 'unobserved';

export interface DeclaredDone {
  workspaceId: string;
  runId?: string | undefined;
  stepId: string;
  evidenceState?: EvidenceState | undefined;
  traceShowsProducerRan?: boolean;
  validation?: string | null | undefined;
  displayLabel?: string | undefined;
}

/** Records, unseen by the model, that it has marked a step done which its work does not bear out. */
export function observeDeclaredDoneShadow(declared: DeclaredDone): void {
  const reasonCode = doubtAbout(declared);
  if (!reasonCode || !isProvided(contractLedger)) return;
  const { workspaceId, runId, stepId, displayLabel } = declared;
  contractLedger.recordContractEvent({
    workspaceId,
    runId,
    stepId,
    kind: 'plan_divergence_observed',
    mode: 'log_only',
    reasonCode,
    detail: { injected: false, source: 'update_plan_done', ...(displayLabel && { displayLabel }) },
  });
}

function doubtAbout({
  evidenceState = 'unobserved',
  traceShowsProducerRan,
  validation,
}: DeclaredDone): string | undefined {
  switch (evidenceState) {
    case 'ambiguous':
      return 'declared_done_ambiguous_attribution';
    case 'unobserved':
    case 'failed':
      return traceShowsProducerRan ? undefined : 'declared_done_without_evidence';
    case 'observed':
    case 'substituted': {
      const isInvalid =
        validation && isProvided(planConformance) && planConformance.isInvalidOutput(validation);
      return isInvalid ? 'declared_done_with_invalid_output' : undefined;
    }
  }
}
