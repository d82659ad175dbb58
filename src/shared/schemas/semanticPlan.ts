import { z } from 'zod';
import { StepInputSourceSchema } from './physicalStep.ts';
import {
  OnEmptyBehaviorSchema,
  OutputContractSchema,
  PlanArchetypeSchema,
  SemanticOperationTypeSchema,
  UnresolvedSlotSchema,
} from './planVocabulary.ts';

export const SEMANTIC_PLAN_VERSION = 'semantic-ir/0.1';

const texts = z.array(z.string());

/** One thing that a plan does. It says what for; the compiler finds the tool and the wires. */
export const SemanticOperationSchema = z.object({
  id: z.string().min(1),
  type: SemanticOperationTypeSchema,
  title: z.string(),
  goal: z.string(),
  /** What a search looks for, in the source's terms. */
  query: z.string().optional(),
  toolArgs: z.record(z.string(), z.unknown()).optional(),
  /** The first one is bound. */
  inferredTools: texts.default([]),
  /** Ids of the requirements' sources. */
  sourceRefs: texts.default([]),
  destinationRef: z.string().optional(),
  entityType: z.string().optional(),
  dependsOn: texts.default([]),
  constraints: texts.default([]),
  unresolvedSlots: z.array(UnresolvedSlotSchema).default([]),
  outputContract: OutputContractSchema.optional(),
  onEmpty: OnEmptyBehaviorSchema.default('continue'),
  /** The managed stage that an operation of an evidence document runs. */
  stageDefinitionId: z.string().optional(),
  /** How the agent can tell that it is done. */
  completionGuidance: texts.optional(),
  /** On an approval: the operation that it guards. */
  approvalTarget: z.string().optional(),
  /** The owner's own wires, in place of the binder's. */
  inputBindings: z.array(StepInputSourceSchema).optional(),
  /** The names of the members that the owner has changed by hand. */
  userEditedFields: texts.optional(),
});
export type SemanticOperation = z.infer<typeof SemanticOperationSchema>;

/** What the planner writes. It is shown this schema as JSON Schema: no transforms in it. */
export const SemanticPlanSchema = z.object({
  version: z.literal(SEMANTIC_PLAN_VERSION),
  archetype: PlanArchetypeSchema,
  title: z.string(),
  objective: z.string(),
  operations: z.array(SemanticOperationSchema),
});
export type SemanticPlan = z.infer<typeof SemanticPlanSchema>;

/** The approval that guards it goes too, and what read from either loses that input. */
export function withoutOperation(plan: SemanticPlan, operationId: string): SemanticPlan {
  const goes = ({ id, approvalTarget }: SemanticOperation) =>
    id === operationId || approvalTarget === operationId;
  const gone = new Set(plan.operations.filter(goes).map(({ id }) => id));
  const operations = plan.operations
    .filter((operation) => !goes(operation))
    .map((operation) => ({
      ...operation,
      dependsOn: operation.dependsOn.filter((id) => !gone.has(id)),
      ...(operation.inputBindings && {
        inputBindings: operation.inputBindings.filter(({ fromStepId }) => !gone.has(fromStepId)),
      }),
    }));
  return { ...plan, operations };
}
