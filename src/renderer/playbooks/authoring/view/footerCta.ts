/*
 * Turns the state of a playbook draft into what its footer shows: a line on how far testing has
 * proved the draft, and a main button with its label and lock. deriveProof reduces a readiness
 * report to one kind, and proofLine puts that kind into words. deriveFooterCta works apart from
 * these two, from the plan's own cta and the flags of running work. All three are pure functions
 * and keep no state.
 */
import type { PlanView } from '#shared/schemas/planView.ts';
import type { PromoteReadiness } from '#shared/schemas/promoteReadiness.ts';

interface Proof {
  kind: 'needs_attention' | 'ready_to_test' | 'clean' | 'untested';
  atRiskCount: number;
}

export function deriveProof(readiness: PromoteReadiness | undefined): Proof {
  if (!readiness) return { kind: 'untested', atRiskCount: 0 };
  const { atRisk, untested, totalSteps, decision } = readiness;
  const atRiskCount = atRisk.length;
  // Steps at risk outrank the rest: with 2 of them the result is needs_attention, even if no step
  // is left untested.
  if (atRiskCount > 0) return { kind: 'needs_attention', atRiskCount };
  // An empty untested list is not proof by itself, since a plan of 0 steps would then pass as
  // clean.
  if (totalSteps > 0 && untested.length === 0) return { kind: 'clean', atRiskCount };
  return {
    kind: decision.recommendedNextAction === 'start_build' ? 'ready_to_test' : 'untested',
    atRiskCount,
  };
}

export interface ProofLine {
  style: 'warning' | 'success' | 'plain' | 'working';
  text: string;
}

export function proofLine({ kind, atRiskCount }: Proof): ProofLine {
  switch (kind) {
    case 'needs_attention':
      return {
        style: 'warning',
        text: `${atRiskCount} ${atRiskCount === 1 ? 'step needs' : 'steps need'} attention before this can go live.`,
      };
    case 'clean':
      return { style: 'success', text: 'Tested clean — nothing was sent or changed.' };
    case 'ready_to_test':
      return {
        style: 'plain',
        text: 'Ready to test — a safe dry run proves it before it goes live (nothing gets sent or changed).',
      };
    case 'untested':
      return {
        style: 'plain',
        text: 'Not tested yet — Tavrin proves it with a safe dry run before it goes live (nothing gets sent or changed).',
      };
  }
}

interface FooterInput {
  planView: (Pick<PlanView, 'cta' | 'ctaLabel'> & { steps: unknown[] }) | undefined;
  isTesting: boolean;
  isFinalizing: boolean;
  riskAcked: boolean;
}

export function deriveFooterCta({ planView, isTesting, isFinalizing, riskAcked }: FooterInput) {
  // Without a plan there are no steps, so the footer stays hidden whatever the other defaults say.
  const { steps = [], cta = 'test_before_saving', ctaLabel = 'Save & schedule' } = planView ?? {};
  const needsTest = cta === 'test_before_saving';
  // Only the first match is replaced, in any case: "Save Playbook" becomes "Save task".
  const finalizeLabel = ctaLabel.replace(/playbook/i, 'task');
  // While a test runs no acknowledgement is asked for; the button is locked by isTesting anyway.
  const needsRiskAck = cta === 'save_anyway' && !isTesting;
  const testLabel = isTesting ? 'Testing…' : 'Test it safely';
  const saveLabel = isFinalizing ? 'Saving…' : finalizeLabel;
  return {
    showFooter: steps.length > 0,
    needsRiskAck,
    primaryKind: needsTest ? 'test' : 'finalize',
    primaryLabel: needsTest ? testLabel : saveLabel,
    // Saving would end a build before it has shown what is at risk.
    primaryDisabled: isTesting || isFinalizing || (needsRiskAck && !riskAcked),
  };
}
