import { z } from 'zod';
import { CompilationErrorSchema } from './compilationError.ts';
import { CompilerClarificationSchema } from './compilerClarification.ts';

/** A compile warning that never holds up a run. */
export const AdvisorySchema = z.object({
  code: z.string(),
  message: z.string(),
  stepId: z.string().optional(),
  toolName: z.string().optional(),
});
export type Advisory = z.infer<typeof AdvisorySchema>;

/** What the last compile of an authoring session's steps found. */
export const AuthoringCompileDiagnosticsSchema = z.object({
  compilationErrors: z.array(CompilationErrorSchema),
  advisories: z.array(AdvisorySchema),
  clarifications: z.array(CompilerClarificationSchema).optional(),
  missingTools: z.array(
    z.object({ stepId: z.string(), toolName: z.string(), reason: z.string().optional() }),
  ),
  lastComputedAt: z.string(),
});
export type AuthoringCompileDiagnostics = z.infer<typeof AuthoringCompileDiagnosticsSchema>;
