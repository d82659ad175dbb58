import { z } from 'zod';
import type { AuthoringStepStateRecord } from './authoringStepState.ts';

export type ValidationTierInput = Pick<
  AuthoringStepStateRecord,
  'state' | 'validationMode' | 'validationEvidence' | 'userConfirmation' | 'lastOutputHash'
> & {
  /** The step took part in a rehearsal of the whole draft that passed. */
  chainValidated?: boolean;
};

/** The strongest thing that can be said for a step. The order of the rules decides. */
export function computeValidationTier(step: ValidationTierInput): ValidationTier {
  if (step.state === 'failed') return 'failed';
  // A confirmation counts for the output that the owner saw, not for a later one.
  if (step.lastOutputHash !== undefined && step.userConfirmation?.outputHash === step.lastOutputHash) {
    return 'user_confirmed';
  }
  if (step.chainValidated) return 'chain_validated';

  const { judge, validator } = step.validationEvidence ?? {};
  if (judge) return judge.verdict === 'satisfies' ? 'outcome_judged' : 'needs_review';
  if (validator?.severity === 'fail') return 'failed';
  if (validator?.severity === 'needs_review') return 'needs_review';
  // A pass that checked nothing of the output proves no more than the test itself.
  if (validator?.coverage !== undefined && validator.coverage !== 'none') return 'output_checked';

  if (step.validationMode === 'live_side_effect') return 'live_tested';
  if (step.validationMode === 'mocked') return 'mocked';
  return step.state === 'validated' || step.state === 'repaired' ? 'smoke_tested' : 'untested';
}

/** How strong the evidence is that a step works. */
export const ValidationTierSchema = z.enum([
  'failed',
  'user_confirmed',
  'chain_validated',
  'outcome_judged',
  'needs_review',
  'output_checked',
  'live_tested',
  'mocked',
  'smoke_tested',
  'untested',
]);
export type ValidationTier = z.infer<typeof ValidationTierSchema>;
