/*
 * Builds the physical steps for reading, verifying, enriching, drafting, editing and to-dos, each
 * from one operation and without touching shared state. Nearly all are agent steps whose
 * instruction is a fixed text followed by the planner's goal; only the enrich step calls a tool
 * directly. The output keys set here matter to the binder: it wires later steps to them, prefers
 * one called `draft` as the text to send or edit, and looks past steps that have none.
 */
import { TODO_FIELDS } from '#main/tools/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import type { StepOutput } from './binder.ts';
import { inputReference } from './recipient.ts';
import { buildSearchStaticInputs, ofRecord } from './recordSteps.ts';
import {
  agentStep,
  answerNamed,
  CRITERIA,
  toolCallStep,
  usingTool,
  wire,
  wiredFrom,
  withPlannerIntent,
} from './stepParts.ts';

const WORKSPACE_READ_TOOLS = ['search_workspace', 'get_entity', 'list_entities', 'search_artifact_content'];
const DRAFTING_TOOLS = ['output', 'search_workspace', 'get_entity'];
const EDIT_TOOLS = ['edit', 'patch_document', 'get_entity'];

/**
 * Keeps the word "none" out of the instructions: a plan without an output shape gets "Draft the
 * artifact", not "Draft the none".
 */
const shapeOf = ({ output: { shape } }: AuthoringRequirements, fallback: string): string =>
  shape === 'none' ? fallback : shape;

export function buildReadStep(
  op: SemanticOperation,
  { inputs: [firstInput] }: AuthoringRequirements,
  tool: CatalogTool | undefined,
): PhysicalStep {
  const toolName = tool?.name;
  // The goal says what to do, and is no argument.
  const given = tool ? Object.entries(buildSearchStaticInputs(op, tool)) : [];
  // Any argument whose value equals the goal is dropped, whatever its name. A query of 'is:unread'
  // and a maxResults of 5 both stay, as they differ from the goal.
  const staticInputs = Object.fromEntries(given.filter(([, value]) => value !== op.goal));
  // Only the first input can key the read, and only the instruction for a read without a chosen
  // tool mentions it.
  const keyed = firstInput ? ` keyed by ${inputReference(firstInput)}` : '';
  const scope = toolName
    ? `Fetch the source records for this run using ${toolName}, then continue with the result.`
    : `Read the source record for this run${keyed}. Use a workspace read/search tool to retrieve the entity and its prior context.`;
  // The order of the spreads counts: usingTool comes after allowedTools, so a chosen tool replaces
  // the workspace tools instead of joining them. Without one it adds nothing and they remain.
  return agentStep(op, 'read', CRITERIA.anything, {
    allowedTools: [...WORKSPACE_READ_TOOLS],
    ...usingTool(toolName),
    ...(Object.keys(staticInputs).length > 0 && { staticInputs }),
    ...answerNamed('context'),
    judgmentScope: withPlannerIntent(scope, op.goal),
  });
}

/**
 * Has no output key, so a step that waits for the check gets its data from what stands before it.
 * The criterion matches any answer, even an empty one, so the findings do not stop the run.
 */
export const buildVerifyStep = (op: SemanticOperation): PhysicalStep =>
  agentStep(op, 'verify', CRITERIA.anything, {
    allowedTools: [...WORKSPACE_READ_TOOLS],
    judgmentScope: withPlannerIntent(
      'Verify the upstream result satisfies the run requirements before proceeding. Advisory — surface issues but do not mutate.',
      op.goal,
    ),
  });

/** The model sees nothing but its inputs, so it gets every upstream step, not only the first. */
export const buildEnrichStep = (op: SemanticOperation, upstreams: readonly StepOutput[]): PhysicalStep =>
  toolCallStep(op, 'transform', 'llm_judgment', {
    staticInputs: { goal: op.goal },
    inputSources: upstreams.map((from, index) => wire(from, `inputs.${index === 0 ? 'upstream' : from.id}`)),
    outputKey: 'results',
  });

/**
 * The arguments from the plan are passed on unfiltered, unlike those of a to-do. The risk is
 * medium even without an approval, and the criterion is looked for as plain text because it has no
 * slashes.
 */
export const buildDraftArtifactStep = (
  op: SemanticOperation,
  requirements: AuthoringRequirements,
  approvalRequired: boolean,
): PhysicalStep =>
  agentStep(op, 'draft', CRITERIA.artifact, {
    riskLevel: 'medium',
    approvalRequired,
    allowedTools: [...DRAFTING_TOOLS],
    ...(op.toolArgs && { staticInputs: op.toolArgs }),
    ...answerNamed('draft'),
    judgmentScope: withPlannerIntent(
      `Draft the ${shapeOf(requirements, 'artifact')} for this run from the inputs and any upstream context, then produce it via output({kind:'artifact'}).`,
      op.goal,
    ),
  });

/**
 * Names its output `draft`, just as the artifact step does, so later steps are wired the same way
 * to either. It also serves a draft_artifact that a later write_artifact turns into the real one.
 */
export const buildDraftMessageStep = (
  op: SemanticOperation,
  requirements: AuthoringRequirements,
): PhysicalStep =>
  agentStep(op, 'draft', CRITERIA.anything, {
    ...answerNamed('draft'),
    judgmentScope: withPlannerIntent(
      `Compose the ${shapeOf(requirements, 'message')} body from the run inputs and any upstream context. Do not send — a later step handles delivery.`,
      op.goal,
    ),
  });

/** By the record that a to-do is `about` its second one is known, so that it is made only once. */
export const buildTodoStep = (op: SemanticOperation, aboutField?: string): PhysicalStep => {
  const given = Object.entries(op.toolArgs ?? {}).filter(([name]) => TODO_FIELDS.includes(name));
  // The planner's fields are spread last and win over the values set here when they share a name.
  // An approval is no parameter: the binder lays it over the finished step.
  return agentStep(op, 'create', CRITERIA.anything, {
    ...usingTool('output'),
    staticInputs: {
      kind: 'todo',
      ...(aboutField && { about: ofRecord(aboutField) }),
      ...Object.fromEntries(given),
    },
  });
};

/**
 * The risk follows the approval: medium when the edit is guarded, low otherwise. Without an
 * upstream step no target is wired, and the instruction speaks of the current artifact.
 */
export const buildEditStep = (
  op: SemanticOperation,
  upstream: StepOutput | undefined,
  approvalRequired: boolean,
): PhysicalStep =>
  agentStep(op, 'update', CRITERIA.anything, {
    riskLevel: approvalRequired ? 'medium' : 'low',
    approvalRequired,
    allowedTools: [...EDIT_TOOLS],
    ...wiredFrom(upstream, 'target'),
    judgmentScope: withPlannerIntent(
      'Apply the requested edit to the current artifact using an edit tool. Preserve unrelated content.',
      op.goal,
    ),
  });
