import { z } from 'zod';
import { CompilationErrorSchema } from './compilationError.ts';

const CLARIFICATION_KINDS = ['free_text', 'tool_choice', 'required_user_input'] as const;

/** A compile warning that never holds up a run. */
export const AdvisorySchema = z.object({
  code: z.string(),
  message: z.string(),
  stepId: z.string().optional(),
  toolName: z.string().optional(),
});
export type Advisory = z.infer<typeof AdvisorySchema>;

/** One plain question that the compiler needs the owner to answer. */
const CompilerClarificationSchema = z.object({
  /** The error behind the question; the answer finds its way back by it. */
  errorId: z.string(),
  question: z.string(),
  hint: z.string().optional(),
  options: z.array(z.string()).optional(),
  kind: z.enum(CLARIFICATION_KINDS).default('free_text'),
  suggestedValues: z
    .array(z.object({ value: z.string(), label: z.string(), description: z.string().optional() }))
    .optional(),
  stepId: z.string().optional(),
  targetField: z.string().optional(),
  /** The JSON Schema of `targetField`. */
  fieldSchema: z.record(z.string(), z.unknown()).optional(),
  /** The owner answered already and the error came back: offer the step's editor, not the question again. */
  stuck: z.boolean().optional(),
});
export type CompilerClarification = z.infer<typeof CompilerClarificationSchema>;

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
