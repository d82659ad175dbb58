/*
 * Applies one edit command of the workflow graph to a semantic plan and reports which operations
 * changed, and in which members. The operations are copied into a draft, one handler per kind of
 * command edits that copy, and validateWorkflowGraph gets the result before it is returned. A
 * handler may throw halfway, since the draft is then dropped and the caller's plan was never
 * touched. Approvals are operations too: they name the step they guard in approvalTarget, and that
 * step depends on them.
 */
import { validateWorkflowGraph } from '#main/plans/index.ts';
import {
  SemanticOperationSchema,
  type SemanticOperation,
  type SemanticPlan,
} from '#shared/schemas/semanticPlan.ts';
import { RESERVED_FIELD_NAMES } from '#shared/schemas/stepConfiguration.ts';
import type { WorkflowGraph, WorkflowGraphCommand } from '#shared/schemas/workflowGraph.ts';

// Every error thrown here is a sentence for the owner.

type Command<Kind> = Extract<WorkflowGraphCommand, { kind: Kind }>;
/**
 * `bindings` lists the wires into each step by the target's id; `outputFields` names the field
 * each step hands on, by the source's id.
 */
type Wiring = Pick<WorkflowGraph, 'bindings' | 'outputFields'>;

export interface PlanChange {
  plan: SemanticPlan;
  /**
   * Ids of operations that were added or altered. A removed approval is not among them, only the
   * steps that waited for it.
   */
  affected: string[];
  /** By operation, the names of the changed members. */
  fields: Record<string, string[]>;
}

/** A copy of the plan's operations, which remembers what is changed in it. */
class Draft {
  operations: SemanticOperation[];
  readonly changed = new Map<string, string[]>();

  constructor(plan: SemanticPlan) {
    // A deep copy, because `set` assigns to the operations in place.
    this.operations = structuredClone(plan.operations);
  }

  find(id: string): SemanticOperation {
    const operation = this.operations.find((each) => each.id === id);
    if (operation) return operation;
    throw new Error(
      'Only steps of the plan can be connected. Those that Tavrin adds by itself follow from them.',
    );
  }

  gatesOf(id: string): SemanticOperation[] {
    return this.operations.filter(({ approvalTarget }) => approvalTarget === id);
  }

  set(operation: SemanticOperation, members: Partial<SemanticOperation>): void {
    Object.assign(operation, members);
    // Names add up over several calls: connecting two steps records dependsOn and then
    // inputBindings.
    this.changed.set(operation.id, [...(this.changed.get(operation.id) ?? []), ...Object.keys(members)]);
  }

  add({ id, type, ...members }: Pick<SemanticOperation, 'id' | 'type'> & Partial<SemanticOperation>): void {
    // The schema checks the operation before it joins the draft, and throws if a member is
    // invalid.
    this.operations.push(SemanticOperationSchema.parse({ id, type, ...members }));
    this.changed.set(id, Object.keys(members));
  }
}

const without = (ids: readonly string[], id: string): string[] => ids.filter((each) => each !== id);

function addStep(draft: Draft, id: string, command: Command<'add_step'>): void {
  const { type, afterId } = command;
  // Blank text counts as missing after trimming, so a title of spaces is refused and a query of
  // spaces is ignored.
  const [title, goal, query] = [command.title, command.goal, command.query].map((given) => given?.trim());
  if (!title || !goal) throw new Error('Give the step a name, and say what it should do.');
  if (query && type !== 'search_records' && type !== 'fetch_records') {
    throw new Error('Only a search or a fetch takes a search query.');
  }
  // `find` throws on an unknown id, so the new step cannot depend on one that does not exist.
  if (afterId !== undefined) assertNoGate(draft.find(afterId));
  draft.add({
    id,
    type,
    title,
    goal,
    ...(query && { query }),
    dependsOn: afterId === undefined ? [] : [afterId],
  });
}

function assertNoGate({ type }: SemanticOperation): void {
  if (type === 'ask_approval') {
    throw new Error('An approval belongs to the step that it guards. Choose that step instead.');
  }
}

function connect(draft: Draft, command: Command<'connect'>, { bindings, outputFields }: Wiring): void {
  const source = draft.find(command.sourceId);
  const target = draft.find(command.targetId);
  [source, target].forEach(assertNoGate);
  // The set keeps a repeated connect from listing the same prerequisite twice.
  draft.set(target, { dependsOn: [...new Set([...target.dependsOn, source.id])] });

  const wires = bindings[target.id] ?? [];
  // What is written below replaces the target's inputBindings as a whole, so wires from other
  // sources must be carried over. Those from this source are left out, which lets a second connect
  // move the wire to another input.
  const others = wires.filter(({ fromStepId }) => fromStepId !== source.id);
  if (command.connection === 'order') {
    // Also when it had no wire from there: left to itself, the compiler would read from the new prerequisite.
    draft.set(target, { inputBindings: others });
    return;
  }
  const fromField = outputFields[source.id];
  if (!fromField) throw new Error(`"${source.title}" hands nothing on. Let the step run after it instead.`);
  // With exactly one wire into the target, its input is the default. If A feeds "records" and B is
  // connected without a field, B takes over "records".
  const toField = command.toField?.trim() || (wires.length === 1 ? wires[0]?.toField : undefined);
  if (!toField) throw new Error(`Choose the input of "${target.title}" that gets the output.`);
  // Each part of a dotted path is checked, not just the first.
  if (toField.split('.').some((name) => RESERVED_FIELD_NAMES.has(name)))
    throw new Error('Invalid field name');
  const wire = { fromStepId: source.id, fromField, toField };
  // An input takes one wire, so an older one into the same field gives way. Its source stays in
  // dependsOn, and the order of the steps holds.
  draft.set(target, { inputBindings: [...others.filter((other) => other.toField !== toField), wire] });
}

function removeGate(draft: Draft, gate: SemanticOperation): void {
  // Compares by identity, so `gate` must be an object from this draft.
  draft.operations = draft.operations.filter((operation) => operation !== gate);
  // Whatever waited for the gate now waits for the gate's own prerequisites. With a before gate
  // and gate before b, b's [gate] becomes [a], so b cannot run ahead of a.
  for (const waiting of draft.operations.filter(({ dependsOn }) => dependsOn.includes(gate.id))) {
    draft.set(waiting, {
      dependsOn: [...new Set([...without(waiting.dependsOn, gate.id), ...gate.dependsOn])],
    });
  }
}

function disconnect(draft: Draft, { sourceId, targetId }: Command<'disconnect'>, { bindings }: Wiring): void {
  const target = draft.find(targetId);
  const gate = draft.gatesOf(targetId).find(({ id }) => id === sourceId);
  // The edge from an approval to its step is the approval itself, so cutting it removes the whole
  // operation.
  if (gate) return removeGate(draft, gate);

  const wires = bindings[targetId] ?? [];
  const others = wires.filter(({ fromStepId }) => fromStepId !== sourceId);
  // Set only if a wire really goes, because an empty `changed` is how the check at the end knows
  // that nothing was found.
  if (others.length < wires.length) draft.set(target, { inputBindings: others });
  // A guarded step also waits for what its gates wait for.
  for (const waiting of [target, ...draft.gatesOf(targetId)]) {
    if (waiting.dependsOn.includes(sourceId))
      draft.set(waiting, { dependsOn: without(waiting.dependsOn, sourceId) });
  }
  if (draft.changed.size === 0) {
    throw new Error(
      'The plan has no such connection to remove. Change the operation in Plan, or ask Tavrin.',
    );
  }
}

function addApproval(draft: Draft, id: string, { targetId, title, goal }: Command<'add_approval'>): void {
  const target = draft.find(targetId);
  assertNoGate(target);
  if (draft.gatesOf(targetId).length > 0) throw new Error('This step already waits for an approval.');
  // The gate takes over the target's prerequisites before the target gets the gate as one more:
  // from [a], the gate has [a] and the target [a, gate]. In the reverse order the gate would wait
  // for itself.
  draft.add({
    id,
    type: 'ask_approval',
    title: title?.trim() || `Approve: ${target.title}`,
    goal: goal?.trim() || `Review "${target.title}" before it goes ahead.`,
    approvalTarget: targetId,
    dependsOn: target.dependsOn,
  });
  draft.set(target, { dependsOn: [...target.dependsOn, id] });
}

/** `newId` is used only by a command that adds an operation. The given plan is not changed. */
export function applyWorkflowGraphCommand(
  plan: SemanticPlan,
  command: WorkflowGraphCommand,
  newId: string,
  bindings: Wiring['bindings'],
  outputFields: Wiring['outputFields'],
): PlanChange {
  const draft = new Draft(plan);
  const wiring = { bindings, outputFields };
  if (command.kind === 'add_step') addStep(draft, newId, command);
  else if (command.kind === 'add_approval') addApproval(draft, newId, command);
  else if (command.kind === 'connect') connect(draft, command, wiring);
  else disconnect(draft, command, wiring);
  return {
    plan: validateWorkflowGraph({ ...plan, operations: draft.operations }),
    affected: [...draft.changed.keys()],
    fields: Object.fromEntries(draft.changed),
  };
}
