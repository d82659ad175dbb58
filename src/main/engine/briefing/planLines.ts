/*
 * Turns a compiled plan into the numbered lines an agent reads. `BriefedPlanSchema` first reduces
 * a stored plan to the fields that are told. `formatPlanSteps` then writes each step as a heading,
 * followed by its wiring (values, sources, what to do when empty), its contract (output name,
 * context, criteria), and its rationale and approval. Whether the run keeps documents runs through
 * all of it: if not, a step that would save one is reworded as plain text, and so are the
 * references to it.
 */
import { z } from 'zod';
import { isVacuous } from '#main/oversight/index.ts';
import { CRITERIA, isArtifactStep, isTodoStep, judgesItself, readersOf } from '#main/plans/index.ts';
import { takesDocuments } from '#shared/email/enclosedFile.ts';
import { PhysicalPlanSchema } from '#shared/schemas/physicalPlan.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { normalizeCriterion, type SuccessCriterion } from '#shared/schemas/successCriterion.ts';
import { bareToolName } from '#shared/toolNames.ts';

/**
 * Up to this length a value stands inline with the others; a longer one gets a fenced block of its
 * own and is never cut.
 */
const MAX_LITERAL_VALUE_CHARS = 200;
const MAX_OUTPUT_KEY_CHARS = 120;
const MAX_STEP_CRITERIA_RENDERED = 5;
const MAX_STEP_CRITERION_CHARS = 200;
const MAX_RATIONALE_CHARS = 300;

/**
 * `optional` covers a missing field and `catch` a malformed one; both end as undefined. The step's
 * `id` is not wrapped in this, so a step without a valid id fails the parse of the whole plan.
 */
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
      outputKeyRequired: lenient(stepFields.outputKeyRequired),
      stepType: lenient(stepFields.stepType),
      dependsOn: lenient(stepFields.dependsOn),
      successCriteria: lenient(stepFields.successCriteria),
      rationale: lenient(stepFields.rationale),
      approvalRequired: lenient(stepFields.approvalRequired),
    }),
  ),
});
export type BriefedPlan = z.infer<typeof BriefedPlanSchema>;
type Step = BriefedPlan['steps'][number];

/**
 * The cut can fall between the two halves of a surrogate pair, such as an emoji; `toWellFormed`
 * replaces the stray half so that the text stays valid Unicode. The marker comes on top of the
 * limit.
 */
export const truncate = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit).toWellFormed()}… [truncated]` : text;

/** It is undefined for a value without a JSON form. */
export const valueText = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : JSON.stringify(value);

/**
 * The blocking mark is added after the cut, so a long label cannot push it out.
 */
export function criterionText(criterion: SuccessCriterion, limit = Infinity): string {
  if (typeof criterion === 'string') return truncate(criterion, limit);
  return truncate(criterion.label || criterion.pattern, limit) + (criterion.blocking ? ' (blocking)' : '');
}

/** `keepsDocuments`: whether a document that the run makes is kept. The tool that saves one refuses otherwise. */
export const formatPlanSteps = (plan: BriefedPlan, keepsDocuments: boolean): string[] =>
  plan.steps.flatMap((step, index) => [
    `${index + 1}. ${step.goal || step.id}${toolOf(step, plan, keepsDocuments)}`,
    ...formatStepWiring(step, plan, keepsDocuments),
    ...(keepsDocuments || !writesDocument(step)
      ? formatStepContract(step, plan)
      : details(whatBecomesOf(step, plan))),
    ...details(
      step.rationale && `rationale: ${truncate(step.rationale, MAX_RATIONALE_CHARS)}`,
      step.approvalRequired && 'requires user approval before dispatch',
    ),
  ]);

/**
 * A criterion is enough to make a step a document step, even when nothing else about it says so.
 */
const writesDocument = (step: Step): boolean =>
  isArtifactStep(step) ||
  (step.successCriteria ?? []).some(
    (criterion) => normalizeCriterion(criterion).pattern === CRITERIA.artifact,
  );

/**
 * A step the agent judges itself names no tool. A document step without a `toolName` falls back to
 * `output`, and when documents are not kept it names none, even if the plan does, because the tool
 * would refuse.
 */
function toolOf(step: Step, plan: BriefedPlan, keepsDocuments: boolean): string {
  if (judgesItself(step, plan.steps)) return '';
  const isDocument = writesDocument(step);
  const name = step.toolName ?? (isDocument ? 'output' : undefined);
  return name && (keepsDocuments || !isDocument) ? ` (tool: \`${name}\`)` : '';
}

/** A document that is not kept is a text, for the owner or for later steps. */
function whatBecomesOf(step: Step, plan: BriefedPlan): string {
  const readers = readersOf(step, plan.steps).map(({ id }) => stepLabel(id, plan));
  return readers.length > 0
    ? `write it in words, and save no document: ${readers.join(' and ')} needs the text`
    : 'this is your final answer: give it in full once the other steps are done, and save no document';
}

/** Nobody is told of a run that found nothing, and nothing is missing of it. */
const END_WITHOUT_NEWS = [
  'if nothing is left here: skip the remaining steps, say so in a sentence, and end your answer with this block:',
  '```runSummary',
  '{"silent": true}',
  '```',
].join('\n     ');

const STOP_WHEN_EMPTY = 'if this returns no records: stop and fail the run';

/**
 * Callers pass `condition && text`, so false, undefined and an empty string all mean no line. The
 * five characters before the text set the indent that nested lines and fenced blocks align with.
 */
const details = (...texts: (string | false | undefined)[]): string[] =>
  texts.flatMap((text) => (text ? `   - ${text}` : []));

/**
 * The number is the position in the plan that was passed in, so it matches the headings only if
 * both come from the same, already filtered list. An id that is not in the plan is quoted instead
 * of numbered.
 */
function stepLabel(stepId: string, { steps }: BriefedPlan): string {
  const index = steps.findIndex(({ id }) => id === stepId);
  return index < 0 ? `"${stepId}"` : `step ${index + 1}`;
}

function formatStepWiring(step: Step, plan: BriefedPlan, keepsDocuments: boolean): string[] {
  const { toolName, staticInputs = {}, inputSources = [], onEmpty } = step;
  // True for a source whose document will not be kept. Its output field will not exist then, so
  // the reader is pointed to the text of the step.
  const isText = (stepId: string) =>
    !keepsDocuments && plan.steps.some((other) => other.id === stepId && writesDocument(other));
  const fromStep = ({ fromStepId }: { fromStepId: string }) => stepLabel(fromStepId, plan);
  // Two inputs from the same step give the same label, and the set keeps it from being named
  // twice.
  const sources = [...new Set(inputSources.map(fromStep))].join(' and ');
  // A to-do has no field for what it is made from.
  if (isTodoStep(step))
    return [...formatStaticInputs(step), ...details(sources && `make it from what ${sources} gave`)];
  if (judgesItself(step, plan.steps)) {
    return details(
      sources ? `do this yourself, from what ${sources} gave` : 'do this yourself',
      onEmpty === 'skip_downstream' && END_WITHOUT_NEWS,
      onEmpty === 'fail' && STOP_WHEN_EMPTY,
    );
  }
  // All three are needed: the judgment tool, a `collection` given as text, and wired inputs to
  // fall back on. Without wires there would be nothing to use when the collection is empty.
  const readsStagedRecords =
    toolName === 'llm_judgment' && typeof staticInputs.collection === 'string' && inputSources.length > 0;
  return [
    ...formatStaticInputs(step),
    ...details(
      ...inputSources.map(({ toField, fromStepId, fromField }) =>
        isText(fromStepId)
          ? `uses the text of ${stepLabel(fromStepId, plan)}`
          : `\`${toField}\` comes from ${stepLabel(fromStepId, plan)}'s \`${fromField}\`${eachWith(step, toField)}`,
      ),
      ...(keepsDocuments ? documentsToSend(step, plan) : []).map(
        (label) =>
          `or, to send the document of ${label} itself, put its id into \`attach\`, and a few words into \`body\``,
      ),
      readsStagedRecords &&
        'the records are staged: pass `collection` unchanged and do not inline the upstream record arrays into `inputs` (inlining large arrays truncates the tool call). Use the `inputs` wires only when the tool reports the collection empty.',
      onEmpty === 'skip_downstream' && END_WITHOUT_NEWS,
      onEmpty === 'fail' && STOP_WHEN_EMPTY,
    ),
  ];
}

/** What is compared across runs has to be read out of a page or a text first. */
function eachWith({ staticInputs: { keyField, changesIn } = {} }: Step, toField: string): string {
  // Either setting may be a single name or a list, and anything that is not text is dropped. With
  // `id` and `price`, the wire into `items` ends in "one item for each record that stands there,
  // with its `id` and `price`". Fewer than two names add nothing.
  const fields = [keyField, changesIn].flat().filter((field) => typeof field === 'string');
  if (toField !== 'items' || fields.length < 2) return '';
  return `: one item for each record that stands there, with its ${fields.map((field) => `\`${field}\``).join(' and ')}`;
}

/** A message can hold the text of a document, or take the document along. Which is meant stands in the step's words. */
const documentsToSend = ({ toolName = '', inputSources = [] }: Step, plan: BriefedPlan): string[] =>
  takesDocuments(bareToolName(toolName))
    ? plan.steps
        .filter(({ id }) => inputSources.some(({ fromStepId }) => fromStepId === id))
        .filter((source) => isArtifactStep(source) && !isTodoStep(source))
        .map(({ id }) => stepLabel(id, plan))
    : [];

/**
 * Strings are quoted and other values printed as JSON, so `5` and `"5"` stay distinct. Short
 * values share one line, which comes before the blocks whatever the order of the inputs.
 */
function formatStaticInputs({ staticInputs = {}, goal }: Step): string[] {
  const pairs: string[] = [];
  const blocks: string[] = [];
  for (const [name, value] of Object.entries(staticInputs)) {
    const text = valueText(value);
    // What the step is to do stands above already.
    if (text === undefined || text.trim() === goal?.trim()) continue;
    if (text.length <= MAX_LITERAL_VALUE_CHARS) {
      pairs.push(`${name} = ${typeof value === 'string' ? `"${text}"` : text}`);
    } else {
      blocks.push(
        ...details(`use \`${name}\` exactly as written below (do not paraphrase or shorten):`),
        ...['```', ...text.split('\n'), '```'].map((line) => `     ${line}`),
      );
    }
  }
  return [...details(pairs.length > 0 && `use exactly: ${pairs.join(', ')}`), ...blocks];
}

function formatStepContract(step: Step, plan: BriefedPlan): string[] {
  const { optional, dependsOn = [], inputSources = [], successCriteria = [] } = step;
  // The lookup goes by object identity, so `step` must be an element of `plan.steps` and not a
  // copy. For the first step the slice is empty and `previous` is undefined.
  const [previous] = plan.steps.slice(0, plan.steps.indexOf(step)).slice(-1);
  // The step just before and the steps already named as input sources are left out, as their link
  // is plain from the order or the wiring. What remains is a dependency the agent could not see
  // otherwise.
  const context = dependsOn.filter(
    (id) => id !== previous?.id && !inputSources.some(({ fromStepId }) => fromStepId === id),
  );
  const outputKey = nameToKeep(step, plan);
  // Filtering comes before counting, so criteria that say nothing neither take up one of the five
  // places nor swell the number left over.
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

/** A tool names its own output, and a step that reads one says so. */
function nameToKeep({ id, stepType, outputKey, outputKeyRequired }: Step, plan: BriefedPlan) {
  // Both the step and the field must match: a later step that reads another field of this one does
  // not make the output key known.
  const isRead = plan.steps.some(({ inputSources = [] }) =>
    inputSources.some(({ fromStepId, fromField }) => fromStepId === id && fromField === outputKey),
  );
  // The name is told just for judgment steps, unless the plan says it is not required or a
  // reader's wiring line already shows it.
  return stepType === 'judgment' && outputKeyRequired !== false && !isRead ? outputKey : undefined;
}

/** What the compiler puts on each step of a kind tells an agent nothing that the step does not say. */
function isVacuousCriterion(criterion: SuccessCriterion): boolean {
  const { pattern, label } = normalizeCriterion(criterion);
  // A standard pattern counts as empty only without a label, since a label is wording that the
  // agent can act on.
  return isVacuous(pattern) || (!label && Object.values(CRITERIA).includes(pattern));
}
