/*
 * Turns the operations of a semantic plan into physical steps, one for each operation that the
 * contract handles. The operations are put in binding order first, because each step looks for its
 * prerequisites and its inputs among the steps already bound. Approvals become no steps: they are
 * worked out beforehand and then laid over the steps they guard. Decisions and questions gather in
 * one Binding that the loop and its helpers share, and the inferred tools are applied at the end,
 * to the finished list.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import {
  ancestorsById,
  inBindingOrder,
  note,
  type Binder,
  type Binding,
  type CompileContext,
  type StepOutput,
} from './binder.ts';
import { checkBinderFit, fitDecision, fitFindingsToQuestions, type FitContract } from './binderFit.ts';
import { buildSendStep, sendApprovalDecision } from './delivery.ts';
import { wire, wiredFrom } from './stepParts.ts';
import { allowingInferredTools, resolveInferredTool, selectRecordTool } from './selectTool.ts';
import {
  buildDraftArtifactStep,
  buildDraftMessageStep,
  buildEditStep,
  buildEnrichStep,
  buildReadStep,
  buildTodoStep,
  buildVerifyStep,
} from './singleRecordSteps.ts';

/** They leave something behind, and an approval can guard them. */
const ACTING_TYPES: readonly SemanticOperationType[] = [
  'draft_artifact',
  'write_artifact',
  'edit_artifact',
  'send_message',
  'create_todo',
];

/** They can come back empty, and then the plan says what follows. */
const HANDS_ON: ReadonlySet<SemanticOperationType> = new Set([
  'search_records',
  'fetch_records',
  'normalize_records',
  'rank_records',
  'aggregate',
]);

/**
 * handledOps also drives the loop in `bind`: an operation whose type is not in it gets no step.
 * ask_approval is left out for that reason, as it only marks other steps. The archetype is filled
 * in from the plan at each bind.
 */
const FIT: Omit<FitContract, 'archetype'> = {
  shape: 'one record or document a run: read, draft, then save or send',
  handledOps: [
    ...ACTING_TYPES,
    'search_records',
    'fetch_records',
    'read_artifact',
    'normalize_records',
    'rank_records',
    'aggregate',
    'verify',
    'draft_message',
  ],
  misfitOps: [
    { op: 'filter_unseen', suggests: 'record_pipeline', why: 'remembers a stream of records across runs' },
    { op: 'stage_records', suggests: 'record_pipeline', why: 'collects many records' },
    { op: 'emit_records', suggests: 'record_pipeline', why: 'publishes a collection of records' },
  ],
  requiredAnyOf: [...ACTING_TYPES, 'draft_message'],
};

/** Works on one record or document a run, with one step for each operation. */
export const singleRecordBinder: Binder = {
  bind(plan, requirements, context) {
    const operations = inBindingOrder(plan.operations);
    const ancestorsOf = ancestorsById(operations);
    const gates = gatesByTarget(operations);
    // An approval that guards nothing stays in, and is reported as one that would be dropped.
    const guarding = new Set([...gates.values()].flat());
    const contract = { ...FIT, archetype: plan.archetype };
    // Only approvals that guard something are taken out before the check. Left in, they would be
    // reported as operations that cannot be bound.
    const findings = checkBinderFit({ operations: operations.filter((op) => !guarding.has(op)) }, contract);
    const binding: Binding = {
      steps: [],
      decisions: [fitDecision(contract, findings)],
      questions: fitFindingsToQuestions(findings, contract),
    };

    for (const op of operations.filter(({ type }) => contract.handledOps.includes(type))) {
      // Only in a cycle is a prerequisite still to come. It is kept for the validation to report.
      const unbound = operations.slice(operations.indexOf(op)).filter(({ id }) => op.dependsOn.includes(id));
      const nearest = [...nearestSteps(op.dependsOn, operations, binding.steps, () => true), ...unbound];
      // When several approvals guard one act, the step carries the last of them in binding order.
      const gate = gates.get(op.id)?.at(-1);
      const isWrittenLater = operations.some(
        ({ id, type }) => type === 'write_artifact' && ancestorsOf(id).has(op.id),
      );
      const work = { requirements, context, binding };
      const place = { isGuarded: Boolean(gate), isWrittenLater };
      // The step itself is not in binding.steps yet, so it cannot be chosen as its own upstream.
      const step = buildStep(op, upstreamsOf(op, operations, binding.steps), place, work);
      binding.steps.push({
        ...step,
        ...(HANDS_ON.has(op.type) && op.onEmpty !== 'continue' && { onEmpty: op.onEmpty }),
        ...(nearest.length > 0 && { dependsOn: nearest.map(({ id }) => id) }),
        ...(gate && {
          approvalRequired: true,
          humanApproval: { operationId: gate.id, title: gate.title, instructions: gate.goal },
        }),
      });
      // A guarded send gets this decision in place of the one judged by its recipient, so the
      // approval holds even when the message goes to the owner.
      if (gate) {
        const detail = `${gate.title} requires a human decision before ${op.title}.`;
        const target = { operationId: gate.id, stepId: op.id };
        binding.decisions.push({
          kind: 'approval_set',
          ...target,
          detail,
          silent: false,
          overridable: false,
        });
      } else if (op.type === 'send_message') {
        binding.decisions.push(sendApprovalDecision(op, step.staticInputs?.to, context.selfAddresses));
      }
    }
    return { ...binding, steps: allowingInferredTools(binding.steps, operations, context.availableTools) };
  },
};

/** An approval guards the acts that wait for it or, when none does, all that follow it. */
function gatesByTarget(operations: readonly SemanticOperation[]): Map<string, SemanticOperation[]> {
  const ancestorsOf = ancestorsById(operations);
  const gates = new Map<string, SemanticOperation[]>();
  operations.forEach((gate, index) => {
    if (gate.type !== 'ask_approval') return;
    // The slice starts at the approval itself, which is no acting type and so drops out. Take ask,
    // send<ask, edit: `send` waits for the approval, so it alone is guarded. Were `send` not to
    // depend on `ask`, both would be.
    const later = operations.slice(index).filter(({ type }) => ACTING_TYPES.includes(type));
    const waiting = later.filter(({ id }) => ancestorsOf(id).has(gate.id));
    for (const { id } of waiting.length > 0 ? waiting : later)
      gates.set(id, [...(gates.get(id) ?? []), gate]);
  });
  return gates;
}

/** The steps of these operations that pass the test; for any other, the nearest that do behind it. */
function nearestSteps(
  ids: readonly string[],
  operations: readonly SemanticOperation[],
  steps: readonly PhysicalStep[],
  passes: (step: PhysicalStep) => boolean,
): PhysicalStep[] {
  const found: PhysicalStep[] = [];
  const visited = new Set(ids);
  // A Set also yields what is added while it is iterated, so this loop walks back through the
  // prerequisites level by level. Each id is seen once, which ends the walk even in a cycle. A
  // step that passes stops its branch, and an id that no operation has adds nothing.
  for (const id of visited) {
    const step = steps.find((bound) => bound.id === id);
    if (step && passes(step)) found.push(step);
    else for (const next of operations.find((op) => op.id === id)?.dependsOn ?? []) visited.add(next);
  }
  return found;
}

const handsOn = ({ outputKey }: PhysicalStep): boolean => outputKey !== undefined;

function upstreamsOf(
  { dependsOn }: SemanticOperation,
  operations: readonly SemanticOperation[],
  steps: readonly PhysicalStep[],
): StepOutput[] {
  const declared = nearestSteps(dependsOn, operations, steps, handsOn);
  // The fallback also applies when prerequisites are declared but none of them leads to an output.
  // It takes the latest bound step that has one; with no such step the list stays empty and
  // nothing is wired.
  const upstreams = declared.length > 0 ? declared : steps.filter(handsOn).slice(-1);
  return upstreams.flatMap(({ id, outputKey }) => (outputKey ? { id, field: outputKey } : []));
}

interface Work {
  requirements: AuthoringRequirements;
  context: CompileContext;
  /**
   * Passed on by reference, not copied, so that whatever a helper adds to it is part of the result
   * of `bind`.
   */
  binding: Binding;
}

function buildStep(
  op: SemanticOperation,
  upstreams: readonly StepOutput[],
  { isGuarded, isWrittenLater }: { isGuarded: boolean; isWrittenLater: boolean },
  { requirements, context, binding }: Work,
): PhysicalStep {
  const { availableTools, health } = context;
  // For steps that take a single text. The latest draft wins over a later output of another kind:
  // of one.draft and b.context it is one.draft. Without a draft the last upstream serves, as when
  // a message is sent straight from find.context.
  const text = upstreams.findLast(({ field }) => field === 'draft') ?? upstreams.at(-1);
  switch (op.type) {
    case 'search_records':
    case 'fetch_records': {
      const selection = selectRecordTool(op, requirements.sources, availableTools, { health });
      // Asked even when binding is not strict: the step would read the workspace in place of its source.
      return buildReadStep(op, requirements, note(selection, binding, { strict: true }));
    }
    case 'read_artifact':
      // Without a tool named by the plan the selection is empty, and the step reads the workspace.
      return buildReadStep(
        op,
        requirements,
        note(resolveInferredTool(op, availableTools) ?? {}, binding, context),
      );
    case 'verify':
      return buildVerifyStep(op);
    case 'draft_artifact':
      // When a later write_artifact builds on this draft, only the text is composed here.
      // Otherwise the run would produce two artifacts, one from each step.
      return isWrittenLater
        ? buildDraftMessageStep(op, requirements)
        : buildDraftArtifactStep(op, requirements, isGuarded);
    case 'write_artifact':
      return buildDraftArtifactStep(op, requirements, isGuarded);
    case 'draft_message':
      return buildDraftMessageStep(op, requirements);
    case 'edit_artifact':
      return buildEditStep(op, text, isGuarded);
    case 'send_message':
      // The wire is spread last, so the upstream text takes the place of any inputSources that the
      // send step brings along.
      return { ...buildSendStep(op, requirements, context, binding), ...wiredFrom(text, 'body') };
    case 'create_todo': {
      const inputSources = upstreams.map((from) => wire(from, from.field === 'draft' ? 'draft' : 'records'));
      return { ...buildTodoStep(op), ...(inputSources.length > 0 && { inputSources }) };
    }
    // Of the handled types normalize_records, rank_records and aggregate end up here. A type added
    // to handledOps without a case of its own would become a model judgment too.
    default:
      return buildEnrichStep(op, upstreams);
  }
}
