import { z } from 'zod';
import { CompilationErrorSchema } from './compilationError.ts';
import { CompileDecisionSchema } from './compileDecision.ts';
import { CompileQuestionSchema } from './compileQuestion.ts';
import { PhysicalPlanSchema } from './physicalPlan.ts';

/** The owner's answer to a compile question. Without a step it holds for every call of the tool. */
export const FieldMappingSchema = z.object({
  toolName: z.string(),
  field: z.string(),
  value: z.unknown(),
  answeredAt: z.string(),
  stepId: z.string().optional(),
});
export type FieldMapping = z.infer<typeof FieldMappingSchema>;

const FindingsSchema = z.array(z.record(z.string(), z.unknown()));

/** What a compile gives, as an authoring session stores it. */
export const SemanticCompileResultSchema = z.object({
  status: z.enum(['compiled', 'needs_input', 'blocked']),
  /** Absent when none could be built. */
  physicalPlan: PhysicalPlanSchema.optional(),
  errors: z.array(CompilationErrorSchema).default([]),
  questions: z.array(CompileQuestionSchema).default([]),
  decisions: z.array(CompileDecisionSchema).default([]),
  /** Carried on, so that the next compile sees them. */
  fieldMappings: z.array(FieldMappingSchema).default([]),
  /** These three are added by whoever stores the result. */
  lintFindings: FindingsSchema.optional(),
  criticFindings: FindingsSchema.optional(),
  compileVerdict: z.enum(['blocked', 'needs_override', 'with_warnings', 'clean']).optional(),
});
export type SemanticCompileResult = z.infer<typeof SemanticCompileResultSchema>;
