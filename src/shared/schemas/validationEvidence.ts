import { z } from 'zod';
import { _AcceptanceJudgeVerdictSchemaInline } from './outputJudgeVerdict.ts';

/** What the output validator and the output judge found in a step's latest test. */
export const ValidationEvidenceSchema = z.object({
  validator: z
    .object({
      severity: z.enum(['pass', 'needs_review', 'fail']),
      /** How much of the output could be checked. */
      coverage: z.enum(['full', 'partial', 'none']).optional(),
      code: z.string().optional(),
      message: z.string().optional(),
    })
    .optional(),
  judge: z
    .object({
      verdict: _AcceptanceJudgeVerdictSchemaInline,
      missingSignals: z.array(z.string()).default([]),
      suggestion: z.string().default(''),
    })
    .optional(),
});
export type ValidationEvidence = z.infer<typeof ValidationEvidenceSchema>;
