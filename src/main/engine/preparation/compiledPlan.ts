import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';

const text = z.string().min(1).optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);
const texts = z
  .array(z.unknown())
  .transform((list) => list.filter((item): item is string => typeof item === 'string' && item !== ''))
  .optional()
  .catch(undefined);

/** What preparation reads of a step. Older plans may lack any of it, and all other fields stay. */
const PlanStepSchema = z.looseObject({
  id: z.string().catch(''),
  toolName: text,
  connectionId: text,
  /** Tools that can do the step's work as well. */
  allowedTools: texts,
  stepType: text,
  actionType: text,
  title: text,
  goal: text,
  riskLevel: text,
  approvalRequired: flag,
  optional: flag,
  definitionRef: z.looseObject({ contractHash: z.string() }).optional().catch(undefined),
  dependsOn: texts,
  inputSources: z
    .array(z.looseObject({ fromStepId: z.string() }))
    .optional()
    .catch(undefined),
  successCriteria: z.array(z.unknown()).optional().catch(undefined),
});
export type PlanStep = z.infer<typeof PlanStepSchema>;

const CompiledPlanSchema = z.looseObject({
  steps: z
    .array(z.unknown())
    .transform((steps) => steps.filter(isRecord).map((step) => PlanStepSchema.parse(step))),
  approvedAt: text,
  outdated: flag,
});
export type CompiledPlan = z.infer<typeof CompiledPlanSchema>;

/** A stored plan, as a record or as its JSON text; null when it has no list of steps. */
export function readCompiledPlan(planData: unknown): CompiledPlan | null {
  const { success, data } = CompiledPlanSchema.safeParse(
    typeof planData === 'string' ? parseJson(planData) : planData,
  );
  return success ? data : null;
}

export const toolsOfStep = ({ toolName, allowedTools = [] }: PlanStep): string[] =>
  toolName === undefined ? allowedTools : [toolName, ...allowedTools];

/** The names of all tools that the plan may use; null without a readable plan. */
export function extractCompiledToolNames(planData: unknown): ReadonlySet<string> | null {
  const plan = readCompiledPlan(planData);
  return plan && new Set(plan.steps.flatMap(toolsOfStep));
}
