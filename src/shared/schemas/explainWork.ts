import { z } from 'zod';
import { WesVersionSchema } from './planVocabulary.ts';
import { RiskLevelSchema } from './toolContract.ts';

/** A compiled plan in plain words: what it will do, what it won't, and where it asks first. */
export const ExplainWorkSchema = z.object({
  wesVersion: WesVersionSchema,
  willDo: z.array(z.object({ stepId: z.string(), goal: z.string(), warning: z.string().optional() })),
  willNotDo: z.array(z.string()),
  approvalRequired: z.array(z.object({ stepId: z.string(), reason: z.string() })),
  riskSummary: z.object({ overall: RiskLevelSchema, highRiskSteps: z.array(z.string()) }),
  estimatedDurationSeconds: z.number().nonnegative(),
  estimatedCostUsd: z.number().nullable(),
});
export type ExplainWork = z.infer<typeof ExplainWorkSchema>;
