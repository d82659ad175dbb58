import { z } from 'zod';
import { isVacuous } from '#main/oversight/index.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { normalizeCriterion, type SuccessCriterion } from '#shared/schemas/successCriterion.ts';

const MAX_LITERAL_VALUE_CHARS = 200;
const MAX_OUTPUT_KEY_CHARS = 120;
const MAX_STEP_CRITERIA_RENDERED = 5;
const MAX_STEP_CRITERION_CHARS = 200;
const MAX_RATIONALE_CHARS = 300;

const lenient = <Field extends z.ZodType>(field: Field) => field.optional().catch(undefined);
const { shape: stepFields } = PhysicalStepSchema;
const { shape: planFields } = PhysicalPlanSchema;

/** What the agent is told of a compiled plan. A field that an older plan lacks or holds otherwise costs only its line. */
export const BriefedPlanSchema = z.object({
  riskSummary: lenient(planFields.riskSummary),
  forbiddenActions: lenient(planFields.forbiddenActions),
  steps: z.array(
    z.object({
      id: stepFields.id,
      goal: lenient(stepFields.goal),
      toolName: lenient(stepFields.toolName),
      staticInputs: lenient(stepFields.staticInputs),
      inputSources: lenient(stepFields.inputSources),
      onEmpty: lenient(stepFields.onEmpty),
      optional: lenient(stepFields.optional),
      outputKey: lenient(stepFields.outputKey),
      dependsOn: lenient(stepFields.dependsOn),
      successCriteria: lenient(stepFields.successCriteria),
      rationale: lenient(stepFields.rationale),
      approvalRequired: lenient(stepFields.approvalRequired),
    }),
  ),
});
export type BriefedPlan = z.infer<typeof BriefedPlanSchema>;
type Step = BriefedPlan['steps'][number];

export const truncate = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit).toWellFormed()}… [truncated]` : text;

/** Undefined for a value without a JSON form. */
export const valueText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : JSON.stringify(value);

export function criterionText(criterion: SuccessCriterion, limit = Infinity): string {
  if (typeof criterion === 'string') return truncate(criterion, limit);
  return truncate(criterion.label || criterion.pattern, limit) + (criterion.blocking ? ' (blocking)' : '');
}

export const formatPlanSteps = (plan: BriefedPlan): string[] =>
  plan.steps.flatMap((step, index) => [
    `${index + 1}. ${step.goal || step.id}${step.toolName ? ` (tool: \`${step.toolName}\`)` : ''}`,
    ...formatStepWiring(step, plan),
    ...formatStepContract(step, plan),
    ...details(
      step.rationale && `rationale: ${truncate(step.rationale, MAX_RATIONALE_CHARS)}`,
      step.approvalRequired && 'requires user approval before dispatch',
    ),
  ]);

const details = (...texts: (string | false | undefined)[]): string[] =>
  texts.flatMap((text) => (text ? `   - ${text}` : []));

function stepLabel(stepId: string, { steps }: BriefedPlan): string {
  const index = steps.findIndex(({ id }) => id === stepId);
  return index < 0 ? `"${stepId}"` : `step ${index + 1}`;
}

function formatStepWiring(step: Step, plan: BriefedPlan): string[] {
  const { toolName, staticInputs = {}, inputSources = [], onEmpty } = step;
  const readsStagedRecords =
    toolName === 'llm_judgment' && typeof staticInputs.collection === 'string' && inputSources.length > 0;
  return [
    ...formatStaticInputs(step),
    ...details(
      ...inputSources.map(
        ({ toField, fromStepId, fromField }) =>
          `\`${toField}\` comes from ${stepLabel(fromStepId, plan)}'s \`${fromField}\``,
      ),
      readsStagedRecords &&
        'the records are staged: pass `collection` unchanged and do not inline the upstream record arrays into `inputs` (inlining large arrays truncates the tool call). Use the `inputs` wires only when the tool reports the collection empty.',
      onEmpty === 'skip_downstream' &&
        'if this returns no records: skip the remaining steps (do not produce an empty digest / deliverable)',
      onEmpty === 'fail' && 'if this returns no records: stop and fail the run',
    ),
  ];
}

function formatStaticInputs({ staticInputs = {}, goal }: Step): string[] {
  const pairs: string[] = [];
  const blocks: string[] = [];
  for (const [name, value] of Object.entries(staticInputs)) {
    const text = valueText(value);
    if (text === undefined) continue;
    if (text.length <= MAX_LITERAL_VALUE_CHARS) {
      pairs.push(`${name} = ${typeof value === 'string' ? `"${text}"` : text}`);
    } else if (typeof value !== 'string' || text.trim() !== goal?.trim()) {
      blocks.push(
        ...details(`use \`${name}\` exactly as written below (do not paraphrase or shorten):`),
        ...['```', ...text.split('\n'), '```'].map((line) => `     ${line}`),
      );
    }
  }
  return [...details(pairs.length > 0 && `use exactly: ${pairs.join(', ')}`), ...blocks];
}

function formatStepContract(step: Step, plan: BriefedPlan): string[] {
  const { optional, outputKey, dependsOn = [], inputSources = [], successCriteria = [] } = step;
  const context = dependsOn.filter((id) => !inputSources.some(({ fromStepId }) => fromStepId === id));
  const criteria = successCriteria.filter((criterion) => !isVacuousCriterion(criterion));
  const leftOver = criteria.length - MAX_STEP_CRITERIA_RENDERED;
  return [
    ...details(
      optional && 'optional: skip if it does not apply; skipping is not counted as incomplete',
      outputKey &&
        `produces \`${truncate(outputKey, MAX_OUTPUT_KEY_CHARS)}\` — downstream steps and staging are wired to this exact name; do not rename it`,
      context.length > 0 &&
        `draws on ${context.map((id) => stepLabel(id, plan)).join(', ')} (context, not an ordering rule)`,
      criteria.length > 0 && 'done when:',
    ),
    ...criteria
      .slice(0, MAX_STEP_CRITERIA_RENDERED)
      .map((criterion) => `     - ${criterionText(criterion, MAX_STEP_CRITERION_CHARS)}`),
    ...(leftOver > 0 ? [`     - …and ${leftOver} more`] : []),
  ];
}

const isVacuousCriterion = (criterion: SuccessCriterion): boolean =>
  isVacuous(normalizeCriterion(criterion).pattern);
