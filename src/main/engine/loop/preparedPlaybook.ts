/*
 * Turns the snapshot stored on a run's row into a typed playbook and lists the tools that it
 * names. Most fields fall back on their own, so a malformed one costs itself and not the others.
 * The plan's closing steps are split off while parsing, so readers of `planData.steps` don't meet
 * them.
 */
import { z } from 'zod';
import { closingStepsOf } from '#main/plans/index.ts';
import { SuccessCriterionSchema } from '#shared/schemas/successCriterion.ts';
import { TaskConfigSchema } from '#shared/schemas/taskConfig.ts';
import type { RunRow } from '../runs.ts';

/**
 * Absent stays undefined and a wrong type becomes null, so readers must treat the two alike.
 */
const record = z.record(z.string(), z.unknown()).nullish().catch(null);
const text = z.string().nullish().catch(null);
const texts = z.array(z.string()).nullish().catch(null);

/**
 * Loose, since toolsNamedBy reads `toolName` and `allowedTools`, which aren't declared here. One
 * step without a string id empties the plan's whole list.
 */
const CompiledStepSchema = z
  .looseObject({
    id: z.string(),
    title: z.string().optional(),
    goal: z.string().optional(),
  })
  .transform((step) => ({ ...step, title: step.title ?? step.goal ?? step.id }));

/** What the loop reads of the playbook that a run was prepared with. A field that it can't read counts as absent. */
const PreparedPlaybookSchema = z.object({
  name: text,
  description: text,
  instructions: text,
  programId: text,
  steps: z
    .array(
      z.object({
        approvalMode: z.enum(['auto', 'before', 'after']).catch('auto'),
        tool: text,
        allowedTools: texts,
      }),
    )
    .nullish()
    .catch(null),
  approvalRequired: z.boolean().nullish().catch(null),
  requiredTools: texts,
  forbiddenTools: texts,
  successCriteria: z.array(SuccessCriterionSchema).nullish().catch(null),
  taskConfig: TaskConfigSchema.nullish().catch(null),
  requirementsSnapshotJson: record,
  outputDestination: record,
  planData: z
    .object({
      steps: z.array(CompiledStepSchema).catch([]),
      id: z.string().optional().catch(undefined),
      version: z.int().optional().catch(undefined),
      archetype: text,
      approvedBy: text,
      forbiddenActions: texts,
      outcomeEvidence: z.unknown().optional(),
    })
    .transform((plan) => {
      // The filter compares by identity: it works on the very objects of `plan.steps`, not on
      // copies.
      const closingSteps = closingStepsOf(plan);
      return { ...plan, steps: plan.steps.filter((step) => !closingSteps.includes(step)), closingSteps };
    })
    .nullish()
    .catch(null),
});
export type PreparedPlaybook = z.infer<typeof PreparedPlaybookSchema>;

/**
 * A null snapshot reads as an empty playbook, but one that is a string, say, throws.
 */
export const readPreparedPlaybook = ({
  playbookSnapshot,
}: Pick<RunRow, 'playbookSnapshot'>): PreparedPlaybook =>
  PreparedPlaybookSchema.parse(playbookSnapshot ?? {});

/**
 * Three levels reach the deepest names: list of steps, pair of a step, its `allowedTools`. Names
 * may repeat.
 */
export const toolsNamedBy = ({ requiredTools, steps, planData }: PreparedPlaybook): string[] =>
  [
    requiredTools,
    steps?.map(({ tool, allowedTools }) => [tool, allowedTools]),
    planData?.steps.map((step: Record<string, unknown>) => [step.toolName, step.allowedTools]),
  ]
    .flat(3)
    .filter((name) => typeof name === 'string');
