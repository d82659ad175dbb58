/*
 * Checks the order of precedence in `computeValidationTier`, one table row for each case. Several
 * rows set two competing signals to show which one wins; the last rows leave the evidence out, so
 * that the way of testing or the state decides.
 */
import { expect, test } from 'vitest';
import {
  computeValidationTier,
  type ValidationTier,
  type ValidationTierInput,
} from './computeValidationTier.ts';

/**
 * Its hash is `now`, so it counts only in rows whose `lastOutputHash` is also `now`; against
 * `later` the step falls through to `smoke_tested`.
 */
const confirmed = { runId: 'r', outputHash: 'now', confirmedAt: '2026-01-01T00:00:00Z' };
const judged = (verdict: 'satisfies' | 'partial') => ({ verdict, missingSignals: [], suggestion: '' });

test.each<[string, Partial<ValidationTierInput>, ValidationTier]>([
  [
    'a failure outweighs the owner',
    { state: 'failed', lastOutputHash: 'now', userConfirmation: confirmed },
    'failed',
  ],
  ['the owner saw this output', { lastOutputHash: 'now', userConfirmation: confirmed }, 'user_confirmed'],
  ['the owner saw an older output', { lastOutputHash: 'later', userConfirmation: confirmed }, 'smoke_tested'],
  [
    'a rehearsal outweighs the judge',
    { chainValidated: true, validationEvidence: { judge: judged('partial') } },
    'chain_validated',
  ],
  [
    'the judge outweighs the validator',
    { validationEvidence: { judge: judged('satisfies'), validator: { severity: 'fail' } } },
    'outcome_judged',
  ],
  ['a judge in doubt', { validationEvidence: { judge: judged('partial') } }, 'needs_review'],
  [
    'a validator that read the output',
    { validationEvidence: { validator: { severity: 'pass', coverage: 'partial' } } },
    'output_checked',
  ],
  [
    'a validator that could read nothing',
    {
      validationMode: 'live_side_effect',
      validationEvidence: { validator: { severity: 'pass', coverage: 'none' } },
    },
    'live_tested',
  ],
  ['a test against a mock', { validationMode: 'mocked' }, 'mocked'],
  ['no test yet', { state: 'proposed' }, 'untested'],
])('%s', (_name, fields, tier) => {
  // The row's fields are spread last and so replace these defaults, which alone would give
  // `smoke_tested`.
  expect(computeValidationTier({ state: 'validated', validationMode: 'dispatch_only', ...fields })).toBe(
    tier,
  );
});
