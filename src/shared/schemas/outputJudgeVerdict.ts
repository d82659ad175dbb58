import { z } from 'zod';

export const _AcceptanceJudgeVerdictSchemaInline = z.enum(['satisfies', 'partial', 'misses']);

/** What the judge made of a run's final output. */
export const _OutputJudgeVerdictInlineSchema = z.object({
  runId: z.string(),
  verdict: _AcceptanceJudgeVerdictSchemaInline,
  missingSignals: z.array(z.string()).default([]),
  suggestion: z.string().default(''),
  judgedAt: z.string(),
  judgeModel: z.string(),
  /** Nothing was judged, and why; `verdict` then says nothing about the output. */
  skippedReason: z.enum(['budget', 'provider-error', 'parse-failed', 'timeout', 'no-artifact']).optional(),
});
export type OutputJudgeVerdict = z.infer<typeof _OutputJudgeVerdictInlineSchema>;
