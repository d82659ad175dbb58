/*
 * Defines the shape of a lesson about plans and ties its scope to its kind. The object schema
 * checks each field alone, and the two refinements then compare `kind` with `scope`, reporting a
 * failure at the scope field that is lacking. No kind falls under both refinements.
 */
import { z } from 'zod';
import { WesActionTypeSchema, WesVersionSchema } from './planVocabulary.ts';

/**
 * The prefix `tool_binding_` carries meaning: the first refinement matches it with `startsWith`,
 * so a new kind with that prefix also needs a non-empty `scope.toolName`.
 */
export const PLAN_LEARNING_KINDS = [
  'tool_binding_reliable',
  'tool_binding_unreliable',
  'criteria_ineffective',
  'failure_pattern',
  'repair_pattern',
] as const;

/** From 0 (a guess) to 1 (certain). */
export const ConfidenceSchema = z.number().min(0).max(1);

/** A lesson about plans, drawn from past runs. */
export const PlanLearningSchema = z
  .object({
    wesVersion: WesVersionSchema,
    kind: z.enum(PLAN_LEARNING_KINDS),
    scope: z.object({
      workspaceId: z.string(),
      actionType: WesActionTypeSchema.optional(),
      toolName: z.string().optional(),
    }),
    detail: z.string(),
    confidence: ConfidenceSchema,
    evidence: z.object({ runIds: z.array(z.string()), sampleSize: z.int().nonnegative() }),
    createdAt: z.string(),
  })
  .refine(({ kind, scope }) => !kind.startsWith('tool_binding_') || Boolean(scope.toolName), {
    path: ['scope', 'toolName'],
    message: 'tool_binding_* learnings require scope.toolName',
  })
  .refine(({ kind, scope }) => kind !== 'criteria_ineffective' || scope.actionType !== undefined, {
    path: ['scope', 'actionType'],
    message: 'criteria_ineffective learnings require scope.actionType',
  });
export type PlanLearning = z.infer<typeof PlanLearningSchema>;
