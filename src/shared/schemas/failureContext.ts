import { z } from 'zod';

/** The failed run that an authoring session was opened to look into. */
export const FailureContextSchema = z.object({
  runId: z.string(),
  playbookId: z.string(),
  playbookName: z.string(),
  failedAt: z.string(),
  status: z.string(),
  errorMessage: z.string().optional(),
  progressSummary: z.string().optional(),
  stepSnippets: z
    .array(
      z.object({
        stepId: z.string(),
        stepName: z.string(),
        status: z.string(),
        errorMessage: z.string().optional(),
      }),
    )
    .default([]),
});
export type FailureContext = z.infer<typeof FailureContextSchema>;
