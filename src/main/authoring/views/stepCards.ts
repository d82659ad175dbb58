/*
 * Turns three loosely typed forms of a plan, namely step rows, a compiled plan and a semantic
 * plan, into the same kind of card. Each source has its own entry function for key, status and
 * origin, and they share one reader for label, tool and detail. The small readers at the top
 * narrow unknown values, so the code after them needs no checks of its own. Cards of steps can
 * then be joined with the cards of operations by key, which brings in the approval gates.
 */
import { parseConnectionId } from '#main/connections/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AuthoringStepState } from '#shared/schemas/authoringState.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { PlanStepDetail, PlanStepStatus, PlanStepView } from '#shared/schemas/planView.ts';
import { sideEffectOf } from '../stepTests/dispatchStepTool.ts';

// Whatever is missing or of the wrong kind counts as absent: one odd step must not take the plan off the screen.

type Fields = Record<string, unknown>;

/**
 * The keys are looked up as plain text and not run as expressions, so a pattern has to match one
 * of them character for character to get its label.
 */
const CHECK_LABELS: ReadonlyMap<string | undefined, string> = new Map([
  ['artifact_created', 'Artifact created'],
  ['sent|delivered', 'Delivery reported'],
  ['.*', 'Step completion response'],
  ['.+', 'Step completion response'],
]);

const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * A string of blanks counts as absent, but a string that is kept comes back untrimmed.
 */
const text = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() !== '' ? value : undefined;
const texts = (value: unknown): string[] => listOf(value).flatMap((each) => text(each) ?? []);

/**
 * Staleness matters only for a step that passed: a validated step that went stale drops from
 * "ready" to "planned", while a failed one still needs its fix.
 */
function statusFromStepState(state: AuthoringStepState, isStale: boolean): PlanStepStatus {
  if (state === 'testing') return 'testing';
  if (state === 'failed' || state === 'blocked') return 'needs_fix';
  return (state === 'validated' || state === 'repaired') && !isStale ? 'ready' : 'planned';
}

function connIdOf({ connectionId, toolName }: Fields): string | undefined {
  // No ids are handed over, so that no card reads the database.
  return text(connectionId) ?? parseConnectionId(text(toolName) ?? '', []);
}

/** By the rule of the step's test, not by what the planner calls the step. */
const writes = ({ stepType, toolName, connectionId }: Fields): boolean =>
  stepType === 'tool_call' && sideEffectOf(text(toolName), text(connectionId)) === 'write';

/**
 * The two lists can differ in length. An entry with neither label nor pattern gives no criterion
 * but still gives a check with the general label. If no entry gives a criterion, both lists are
 * left out. The plain string ".+" becomes the criterion ".+" and a non-blocking check called "Step
 * completion response".
 */
function criteriaOf(source: Fields): Pick<PlanStepDetail, 'successCriteria' | 'completionChecks'> {
  const entries = listOf(source.successCriteria).map((entry) =>
    typeof entry === 'string' ? { pattern: entry } : fieldsOf(entry),
  );
  const successCriteria = entries.flatMap((entry: Fields) => text(entry.label) ?? text(entry.pattern) ?? []);
  if (successCriteria.length === 0) return {};
  const completionChecks = entries.map(({ label, pattern, blocking }: Fields) => ({
    label: text(label) ?? CHECK_LABELS.get(text(pattern)) ?? 'Compiler completion check',
    blocking: blocking === true,
  }));
  return { successCriteria, completionChecks };
}

/**
 * Drops undefined, null, empty lists and empty objects, but keeps false. That is why an explicit
 * approvalRequired of false reaches the card, and why the writes flag has to be turned from false
 * into undefined to stay off it.
 */
const hasValue = (value: unknown): boolean =>
  value !== undefined && (typeof value !== 'object' || Object.keys(value ?? {}).length > 0);

/**
 * Reads the members of all the plan forms at once, and a member that a form lacks simply falls out
 * in the filter at the end.
 */
function extractDetail(source: Fields): PlanStepDetail | undefined {
  const outputFields = listOf(source.outputFields)
    .map(fieldsOf)
    .flatMap((field) => {
      const name = text(field.name);
      return name ? { name, type: text(field.type) ?? 'unspecified', required: field.required === true } : [];
    });
  const inputSources = listOf(source.inputSources)
    .map(fieldsOf)
    .flatMap((wire) => {
      // A wire is shown only when both its ends are complete, since half a wire says nothing about
      // where a value goes.
      const [fromStepId, fromField, toField] = [wire.fromStepId, wire.fromField, wire.toField].map(text);
      return fromStepId && fromField && toField ? { fromStepId, fromField, toField } : [];
    });
  const filled = Object.entries({
    outputKind: text(fieldsOf(source.outputContract).produces),
    outputKey: text(source.outputKey),
    outputFields,
    outputFieldsSource: outputFields.length > 0 ? text(source.outputFieldsSource) : undefined,
    completionGuidance: texts(source.completionGuidance),
    allowedTools: texts(source.allowedTools),
    instructions: text(source.goal),
    rationale: text(source.rationale) ?? text(source.description),
    riskLevel: text(source.riskLevel),
    approvalRequired: typeof source.approvalRequired === 'boolean' ? source.approvalRequired : undefined,
    writes: writes(source) || undefined,
    approvalTarget: text(source.approvalTarget),
    ...criteriaOf(source),
    stepType: text(source.stepType),
    operationType: text(source.type),
    actionType: text(source.actionType),
    connectionId: connIdOf(source),
    staticInputs: fieldsOf(source.staticInputs),
    inputSources,
    onEmpty: text(source.onEmpty),
  }).filter(([, value]) => hasValue(value));
  // Undefined instead of an empty object, so that the card gets no detail member at all.
  return filled.length > 0 ? Object.fromEntries(filled) : undefined;
}

const depsFromDependsOn = ({ dependsOn }: Fields): string[] => [...new Set(texts(dependsOn))];

/**
 * Takes the source step even from a wire that is otherwise incomplete. Wires from a and b with a
 * dependsOn of b and c give a, b, c: sources first, each once.
 */
const depsFromInputSources = (step: Fields): string[] => [
  ...new Set([
    ...texts(listOf(step.inputSources).map((wire) => fieldsOf(wire).fromStepId)),
    ...depsFromDependsOn(step),
  ]),
];

/**
 * The label falls from title to goal to id, and only then to the caller's text.
 */
function describe(
  source: Fields,
  fallbackLabel: string,
): Pick<PlanStepView, 'label' | 'toolName' | 'detail'> {
  const toolName = text(source.toolName);
  const detail = extractDetail(source);
  return {
    label: text(source.title) ?? text(source.goal) ?? text(source.id) ?? fallbackLabel,
    ...(toolName && { toolName }),
    ...(detail && { detail }),
  };
}

export const fromValidatedSteps = (rows: readonly AuthoringStepStateRecord[]): PlanStepView[] =>
  rows.map(({ stepId, state, staleReason, physicalStepSnapshot }) => ({
    key: stepId,
    ...describe(fieldsOf(physicalStepSnapshot), stepId),
    status: statusFromStepState(state, staleReason !== undefined),
    origin: 'validated',
    ...(staleReason && { staleReason }),
    dependsOn: depsFromInputSources(fieldsOf(physicalStepSnapshot)),
  }));

/**
 * An entry that is not an object still becomes a card and keeps its place in the count. The
 * made-up key counts from 0 and the label from 1, so a first step without id or title is "phys_0"
 * and "Step 1".
 */
export const fromCompiledPlan = (physicalPlan: unknown): PlanStepView[] =>
  listOf(fieldsOf(physicalPlan).steps)
    .map(fieldsOf)
    .map((step, at) => ({
      key: text(step.id) ?? `phys_${at}`,
      ...describe(step, `Step ${at + 1}`),
      status: step.state === 'blocked' ? 'needs_fix' : 'planned',
      origin: 'compiled',
      dependsOn: depsFromInputSources(step),
    }));

/**
 * The operation's id serves as key because withOperations finds an operation's card by it.
 */
export const fromSemanticPlan = (semanticPlan: unknown): PlanStepView[] =>
  listOf(fieldsOf(semanticPlan).operations)
    .map(fieldsOf)
    .map((operation, at) => ({
      key: text(operation.id) ?? `op_${at}`,
      ...describe(operation, `Step ${at + 1}`),
      status: 'planned',
      origin: 'semantic',
      dependsOn: depsFromDependsOn(operation),
    }));

/** Adds what compiling leaves out: the type of each step's operation, and the approval gates, which get no step. */
export function withOperations(cards: PlanStepView[], operations: PlanStepView[]): PlanStepView[] {
  // With cards a and b, and a gate g that targets b and depends on a, the result is a, g, b: g
  // keeps its link to a, and b gains one to g. A gate whose target has no card is left out.
  const keys = new Set(cards.map(({ key }) => key));
  const types = new Map(operations.map(({ key, detail }) => [key, detail?.operationType]));
  return cards.flatMap((card) => {
    const operationType = types.get(card.key);
    // A gate that already has a card under its own key is not added a second time.
    const gates = operations
      .filter(({ key, detail }) => detail?.approvalTarget === card.key && !keys.has(key))
      .map((gate) => ({
        ...gate,
        // There is nothing in a gate to test: it is as far as the step that it guards.
        status: card.status === 'ready' ? card.status : gate.status,
        dependsOn: gate.dependsOn.filter((key) => keys.has(key)),
      }));
    return [
      ...gates,
      {
        ...card,
        ...(operationType && { detail: { ...card.detail, operationType } }),
        dependsOn: [...card.dependsOn, ...gates.map(({ key }) => key)],
      },
    ];
  });
}
