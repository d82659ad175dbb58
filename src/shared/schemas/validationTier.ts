import { z } from 'zod';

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
