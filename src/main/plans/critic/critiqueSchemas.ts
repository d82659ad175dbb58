/*
 * Zod schemas for the two kinds of critique, one of a playbook and one of a semantic plan, and the
 * types inferred from them. A model's answer is parsed against one of the two list schemas, and
 * the same issue types also carry the findings made without a model. The schemas check shape and
 * length only: whether a named step, input, tool or operation exists is decided later, in the
 * critic.
 */
import { z } from 'zod';

// What a model must answer with when it has reviewed a playbook or a plan.

const PlanCritiqueSeveritySchema = z.enum(['suggestion', 'warning']);

/**
 * Exported because the playbook prompt lists these options to the model, so a code added here is
 * offered there as well.
 */
export const PlanCritiqueCodeSchema = z.enum([
  'semantic-missing-step',
  'semantic-redundant-step',
  'semantic-wrong-tool',
  'semantic-ambiguous',
  'semantic-bad-order',
  'semantic-contract-mismatch',
  'semantic-missing-input',
  'semantic-other',
]);

/**
 * Any string passes, even an id that no step has.
 */
const stepId = z.string();

const PlanCritiqueTargetSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('step'), stepId }),
  z.object({ type: z.literal('input'), paramId: z.string() }),
  z.object({ type: z.literal('tool'), name: z.string() }),
  z.object({ type: z.literal('playbook') }),
]);

/**
 * Shared by inserted and modified steps. An inserted step must have a name, while a modification
 * makes all of these fields optional.
 */
const StepTextsSchema = z.object({
  name: z.string().min(1),
  description: z.string().optional(),
  tool: z.string().nullish(),
  instructions: z.string().optional(),
});

/** For the planner to consider. Nothing applies one by itself. */
const ProposedPatchSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('insert_step'),
    position: z.discriminatedUnion('relativeTo', [
      z.object({ relativeTo: z.enum(['after', 'before']), stepId }),
      z.object({ relativeTo: z.enum(['start', 'end']) }),
    ]),
    step: StepTextsSchema.extend({
      id: z.string().optional(),
      type: z.enum(['action', 'decision', 'approval', 'parallel']).default('action'),
    }),
  }),
  z.object({
    kind: z.literal('modify_step'),
    stepId,
    changes: StepTextsSchema.extend({
      acceptanceCriteria: z.array(z.string()),
      dependsOn: z.array(stepId),
      actionType: z.string(),
    })
      .partial()
      .refine((changes) => Object.keys(changes).length > 0, 'modify_step requires at least one change'),
  }),
  z.object({ kind: z.literal('remove_step'), stepId }),
  z.object({
    kind: z.literal('add_input'),
    paramName: z.string().min(1),
    paramType: z.enum(['text', 'number', 'boolean', 'select', 'date']).default('text'),
    paramLabel: z.string().min(1),
    required: z.boolean().default(true),
  }),
  z.object({ kind: z.literal('set_require_approvals'), add: z.array(z.string()).min(1) }),
]);
/**
 * The type after parsing, so defaults are filled in: an `insert_step` whose step is just `{ name:
 * 'N' }` arrives with type `action`, and an `add_input` that leaves out `required` arrives with
 * `true`.
 */
export type ProposedPatch = z.infer<typeof ProposedPatchSchema>;

/**
 * One issue out of bounds, such as a message of 401 characters, fails the parse of the whole list,
 * not just of that issue.
 */
const PlanCritiqueIssueSchema = z.object({
  severity: PlanCritiqueSeveritySchema,
  code: PlanCritiqueCodeSchema,
  message: z.string().min(1).max(400),
  rationale: z.string().max(600).optional(),
  target: PlanCritiqueTargetSchema.optional(),
  proposedPatch: ProposedPatchSchema.optional(),
});
export type PlanCritiqueIssue = z.infer<typeof PlanCritiqueIssueSchema>;

/**
 * `issues` is required here, whereas the semantic list below reads `{}` as no issues.
 */
export const PlanCritiqueSchema = z.object({ issues: z.array(PlanCritiqueIssueSchema).max(20) });

/**
 * The target names an operation, and its id may be missing when the finding concerns the whole
 * plan.
 */
const SemanticPlanCritiqueSchema = z.object({
  severity: PlanCritiqueSeveritySchema,
  code: z.enum([
    'archetype-mismatch',
    'missing-coverage',
    'orphan-op',
    'plan-shape-contradiction',
    'other',
    // Found without a model.
    'semantic-missing-source-ref',
    'semantic-conflated-search-fetch',
    'semantic-missing-field-shape',
  ]),
  message: z.string().min(1).max(600),
  target: z.object({ operationId: z.string().optional() }).optional(),
});
export type SemanticPlanCritique = z.infer<typeof SemanticPlanCritiqueSchema>;

export const SemanticPlanCritiqueListSchema = z.object({
  issues: z.array(SemanticPlanCritiqueSchema).max(20).default([]),
});
