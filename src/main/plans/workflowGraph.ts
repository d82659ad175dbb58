/*
 * Carries what an owner has drawn as a graph over to the compiled steps. The plan is checked
 * first, then the approvals that guard a step are taken out and whatever waited on them inherits
 * their prerequisites. One pass writes approvals, wires, prerequisites and titles onto the steps
 * with the same ids, and sorts the steps if prerequisites were edited. A separate pass adds
 * completion rules, contracts and output fields. Both passes change the given steps in place and
 * only read the plan.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { OutputContract, SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { toolOf, type ToolCatalog } from './context/toolCatalog.ts';
import { propertiesOf } from './toolSchemas.ts';

// The owner edits a workflow as a graph. Every error thrown here is a sentence for the owner.

const MAX_OUTPUT_FIELDS = 50;

/**
 * The operation types that an approval may guard. This is checked on the plan; guardStep looks
 * again at the tools that were really bound.
 */
const GUARDABLE_TYPES: ReadonlySet<SemanticOperationType> = new Set([
  'draft_artifact',
  'write_artifact',
  'edit_artifact',
  'send_message',
  'emit_records',
  'create_todo',
]);

/**
 * A step without a toolName that is limited to these has nothing to publish, so guardStep refuses
 * an approval on it.
 */
const READ_ONLY_TOOLS: ReadonlySet<string> = new Set([
  'search_workspace',
  'read_artifact',
  'read_document',
  'query_records',
]);

/**
 * Used where an operation's contract does not say what it produces. A type left out, such as
 * send_message, gives undefined and no contract is written to its step, whereas 'none' is written
 * as a contract.
 */
const OUTPUT_KINDS: Partial<Record<SemanticOperationType, OutputContract['produces']>> = {
  search_records: 'records',
  fetch_records: 'records',
  normalize_records: 'records',
  filter_unseen: 'records',
  rank_records: 'records',
  aggregate: 'records',
  draft_artifact: 'artifact',
  write_artifact: 'artifact',
  edit_artifact: 'artifact',
  read_artifact: 'artifact',
  draft_message: 'message',
  create_todo: 'none',
  ask_approval: 'none',
};

export const operationOutputKind = (
  operation: Pick<SemanticOperation, 'type' | 'outputContract'>,
): OutputContract['produces'] | undefined =>
  operation.outputContract?.produces ?? OUTPUT_KINDS[operation.type];

/** The plan with its operations in dependency order; independent ones keep theirs. */
export function validateWorkflowGraph(plan: SemanticPlan): SemanticPlan {
  const byId = new Map(plan.operations.map((operation) => [operation.id, operation]));
  // The map keeps one entry per id, so a repeated id leaves it smaller than the list: a, a and b
  // give 2 against 3.
  if (byId.size < plan.operations.length) throw new Error('Step IDs must be unique.');
  for (const { id, type, dependsOn, approvalTarget } of plan.operations) {
    // Either fault would also stop the sort below, which could only call it a cycle. Checked here,
    // each gets its own sentence.
    for (const prerequisite of dependsOn) {
      if (prerequisite === id) throw new Error('A step cannot connect to itself.');
      if (!byId.has(prerequisite)) throw new Error('A connection refers to a missing step.');
    }
    // The link must be stated from both ends: if g has s as its target, s must list g in
    // dependsOn. An approval without a target is not held to this.
    if (approvalTarget && (type !== 'ask_approval' || !byId.get(approvalTarget)?.dependsOn.includes(id))) {
      throw new Error('Approval must guard its target step.');
    }
  }
  const operations = inDependencyOrder(plan.operations, ({ dependsOn }) => dependsOn);
  if (!operations) throw new Error('This connection would create a cycle.');
  return { ...plan, operations };
}

/**
 * The two parts do not overlap. The gates are the plan's own objects, the other operations are
 * shallow copies with a new dependsOn.
 */
export interface PreparedGraph {
  /** The approvals that guard a step. They get no step of their own. */
  gates: (SemanticOperation & { approvalTarget: string })[];
  /** Without the gates: a guarded step waits on what its gate waited on. */
  bindingPlan: SemanticPlan;
}

export function prepareWorkflowGraph(plan: SemanticPlan): PreparedGraph {
  const { operations } = plan;
  // A plan without any of these marks is not validated here. The sorted result is not used: the
  // call is made for its errors, and the operations keep the plan's order.
  if (operations.some((op) => op.approvalTarget || op.inputBindings || hasEditedPrerequisites(op))) {
    validateWorkflowGraph(plan);
  }
  const gates = operations.filter(
    (op): op is PreparedGraph['gates'][number] => op.type === 'ask_approval' && Boolean(op.approvalTarget),
  );
  for (const gate of gates) {
    const target = operations.find(({ id }) => id === gate.approvalTarget);
    if (!target || !GUARDABLE_TYPES.has(target.type)) {
      throw new Error('The approval prerequisite has no valid target.');
    }
  }
  const gateById = new Map(gates.map((gate) => [gate.id, gate]));
  // Replaces a gate by what it waited on, through chains as well: if g2 waits on g1 and g1 on f,
  // then g2 becomes f. The recursion ends because a plan with a gate has been validated above,
  // which rules out cycles. The set drops the repeat when a step names both the gate and f.
  const expand = (ids: readonly string[]): string[] => [
    ...new Set(ids.flatMap((id) => (gateById.has(id) ? expand(gateById.get(id)?.dependsOn ?? []) : [id]))),
  ];
  // An ask_approval without a target is no gate and stays among these.
  const remaining = operations
    .filter(({ id }) => !gateById.has(id))
    .map((operation) => ({ ...operation, dependsOn: expand(operation.dependsOn) }));
  return { gates, bindingPlan: { ...plan, operations: remaining } };
}

/** Puts the owner's approvals, wires and prerequisites on the bound steps. Changes both lists in place. */
export function applyWorkflowGraphBindings(
  plan: SemanticPlan,
  steps: PhysicalStep[],
  decisions: CompileDecision[],
): void {
  const { gates, bindingPlan } = prepareWorkflowGraph(plan);
  const stepById = new Map(steps.map((step) => [step.id, step]));
  // A gate has to find its step, while other operations without one are skipped below. Skipping
  // here would drop the approval without a word.
  for (const gate of gates) {
    const step = stepById.get(gate.approvalTarget);
    if (!step) throw new Error(`The compiler could not bind approval target ${gate.approvalTarget}.`);
    decisions.push(guardStep(step, gate));
  }
  for (const operation of bindingPlan.operations) {
    const step = stepById.get(operation.id);
    if (!step) continue;
    if (operation.inputBindings) {
      // One source without a step is enough to refuse all wires of the operation. Steps handled
      // before the error keep their changes.
      if (!operation.inputBindings.every(({ fromStepId }) => stepById.has(fromStepId))) {
        throw new Error('An input source could not be compiled.');
      }
      // A clone, so that later changes to the step do not reach the plan.
      step.inputSources = structuredClone(operation.inputBindings);
    }
    if (hasEditedPrerequisites(operation)) {
      if (!operation.dependsOn.every((id) => stepById.has(id))) {
        throw new Error('A prerequisite could not be compiled.');
      }
      // Adds to what the step already waits on: [a] and [a, f] give [a, f].
      step.dependsOn = [...new Set([...(step.dependsOn ?? []), ...operation.dependsOn])];
    }
    step.title = operation.title;
  }
  // Looks at the whole plan, because an edited gate is no longer in bindingPlan. Without edited
  // prerequisites the steps keep the order they came in, even if wires were added.
  if (!plan.operations.some(hasEditedPrerequisites)) return;
  // A wire counts as a prerequisite too, so that a step stands after the one whose field it takes.
  const ordered = inDependencyOrder(steps, ({ dependsOn = [], inputSources = [] }) => [
    ...dependsOn,
    ...inputSources.map(({ fromStepId }) => fromStepId),
  ]);
  if (!ordered) throw new Error('The compiled workflow contains a cycle or unresolved prerequisite.');
  // Refills the caller's own array; a new array would not reach the caller.
  steps.splice(0, steps.length, ...ordered);
}

function guardStep(step: PhysicalStep, gate: SemanticOperation): CompileDecision {
  // every holds for an empty list, so a step with neither a toolName nor allowed tools is refused
  // too. Any toolName, or one allowed tool outside the set, is enough to pass.
  if (!step.toolName && (step.allowedTools ?? []).every((name) => READ_ONLY_TOOLS.has(name))) {
    throw new Error('The guarded step has no publication action to approve.');
  }
  step.approvalRequired = true;
  step.humanApproval = {
    operationId: gate.id,
    title: gate.title,
    instructions: withCompletionGuidance(gate.goal, gate.completionGuidance),
  };
  // The gates are handled before titles are copied from the plan, so the detail uses the title the
  // step came with, or else its id.
  return {
    kind: 'approval_set',
    operationId: gate.id,
    stepId: step.id,
    detail: `${gate.title} requires a human decision before ${step.title ?? step.id}.`,
    silent: false,
    overridable: false,
  };
}

/** Tells each bound step, in place, what it hands on and when it is done. */
export function applyWorkflowStepContracts(
  plan: SemanticPlan,
  requirements: AuthoringRequirements,
  steps: PhysicalStep[],
  tools: ToolCatalog,
): void {
  const operationById = new Map(plan.operations.map((operation) => [operation.id, operation]));
  for (const step of steps) {
    const operation = operationById.get(step.id);
    if (operation) applyOperationContract(step, operation);
    // Has to come after the contract is applied, because describeOutput reads step.outputContract.
    // Steps without an operation of their own are described as well.
    Object.assign(step, describeOutput(step, requirements, tools));
  }
}

function applyOperationContract(step: PhysicalStep, operation: SemanticOperation): void {
  const { completionGuidance: guidance, constraints } = operation;
  const produces = operationOutputKind(operation);
  // Constraints follow the goal as list items, then come the completion conditions. The text is
  // appended, so a second pass over the same step would repeat it.
  const told = (goal: string) =>
    withCompletionGuidance([goal, ...constraints.map((rule) => `- ${rule}`)].join('\n'), guidance);
  if (guidance) step.completionGuidance = [...guidance];
  if (produces) step.outputContract = { ...operation.outputContract, produces };
  step.goal = told(step.goal);
  const goal = step.staticInputs?.goal;
  // This goal may differ from step.goal, so it is extended on its own. The inputs are replaced by
  // a new object and not changed in place.
  if (step.toolName === 'llm_judgment' && typeof goal === 'string') {
    step.staticInputs = { ...step.staticInputs, goal: told(goal) };
  }
}

function describeOutput(
  step: PhysicalStep,
  { entity }: AuthoringRequirements,
  tools: ToolCatalog,
): Pick<PhysicalStep, 'outputFields' | 'outputFieldsSource'> {
  const schema: unknown = toolOf(step, tools)?.outputSchema;
  // The tool's schema goes first, and the entity's shape is considered only if this is no object
  // schema with properties. A type given as a list, such as string or null, becomes unspecified.
  if (isRecord(schema) && schema.type === 'object' && isRecord(schema.properties)) {
    const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
    const outputFields = propertiesOf(schema)
      .slice(0, MAX_OUTPUT_FIELDS)
      .map(([name, { type }]) => ({
        name,
        type: typeof type === 'string' ? type : 'unspecified',
        required: required.includes(name),
      }));
    return { outputFields, outputFieldsSource: 'tool_schema' };
  }
  // The entity's fields apply only where the contract points to them. The empty result makes
  // Object.assign leave the step as it is.
  if (step.outputContract?.recordShape !== 'entity.fieldShape' || !entity?.fieldShape?.length) return {};
  const outputFields = entity.fieldShape
    .slice(0, MAX_OUTPUT_FIELDS)
    .map(({ name, type, required }) => ({ name, type, required }));
  return { outputFields, outputFieldsSource: 'entity_shape' };
}

export function withCompletionGuidance(goal: string, guidance: readonly string[] = []): string {
  // Blank lines go first, so guidance made only of spaces returns the goal unchanged, without a
  // heading over nothing.
  const lines = guidance.map((line) => line.trim()).filter(Boolean);
  return lines.length === 0 ? goal : `${goal}\n\nDone when:\n- ${lines.join('\n- ')}`;
}

const hasEditedPrerequisites = ({ userEditedFields }: SemanticOperation): boolean =>
  userEditedFields?.includes('dependsOn') ?? false;

/** Always takes the first item that is ready; undefined when at some point none is. */
export function inDependencyOrder<Item extends { id: string }>(
  items: readonly Item[],
  prerequisitesOf: (item: Item) => readonly string[],
): Item[] | undefined {
  const waiting = [...items];
  const ordered: Item[] = [];
  const taken = new Set<string>();
  while (waiting.length > 0) {
    // Each round starts from the front: for b, c, a, where b waits on a, the result is c, a, b. An
    // id that is not among the items is never taken, so it ends in undefined just as a cycle does.
    const next = waiting.find((item) => prerequisitesOf(item).every((id) => taken.has(id)));
    if (!next) return undefined;
    waiting.splice(waiting.indexOf(next), 1);
    ordered.push(next);
    taken.add(next.id);
  }
  return ordered;
}
