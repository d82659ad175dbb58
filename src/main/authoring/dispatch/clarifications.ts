/*
 * Takes a physical plan whose required inputs are partly unfilled, fills what it can, and turns
 * what remains into questions. The plan passes through wiring, goal prefill, run input templates
 * and wiring again, and each stage returns the plan that the next one reads. The invariants then
 * run on the final plan, and each unwired-input error for a known step and tool becomes a
 * clarification with suggested picks. The caller gets the new plan, the questions and the ids of
 * the errors they replace, and has to use all three together, since the questions refer to that
 * plan.
 */
import {
  FIELD_ALIASES,
  getOutputFieldNames,
  getRequiredInputFields,
  hasTrustedSchema,
  propagateWiring,
  propertiesOf,
  runInvariants,
  toolOf,
  toSnakeCase,
  type AvailableTools,
  type ToolCatalog,
  type WiringResult,
} from '#main/plans/index.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompilerClarification } from '#shared/schemas/compileDiagnostics.ts';
import type { LogicalPlan } from '#shared/schemas/logicalPlan.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';
import { prefillFromGoal, TO_FIELD_BINDING_PRIORITY } from '../subgraph/prefillFromGoal.ts';
import { isSlotTaken, writeStaticInput } from '../subgraph/staticInputs.ts';
import { suggestWorkspaceValues } from './valueSuggestions.ts';

/**
 * Bounds the passes of a fixed point, so that a plan which keeps changing cannot loop forever.
 */
const MAX_WIRING_ROUNDS = 5;
const MAX_MATCHES = 3;
const MIN_TOKEN_CHARS = 3;

type RunInputs = Readonly<Record<string, unknown>>;

/** Tries once more to fill what is unwired, and makes a question for the owner of what is left. */
export function promoteUnwiredInputErrors(
  input: AvailableTools & {
    logicalPlan: LogicalPlan;
    physicalPlan: PhysicalPlan;
    workSpec: WorkSpec;
    /**
     * Just the keys are used for the template bindings; the values never reach the plan from
     * there.
     */
    runInputs: RunInputs;
    playbookName: string;
    workspaceId: string;
  },
): { plan: PhysicalPlan; promoted: CompilerClarification[]; promotedErrorIds: Set<string> } {
  const { workSpec, runInputs, playbookName, workspaceId, availableTools } = input;
  // The order sets precedence: outputs of other steps come first, then what the goal yields, and
  // run inputs get just the slots still untaken.
  const wired = wiringFixedPoint(input.physicalPlan, availableTools);
  const context = { workSpec, runInputs: workSpec.context.runInputs, playbookName };
  const filled = prefillFromGoal(wired, context, availableTools).plan;
  const bound = applyRunInputTemplateBindings(filled, runInputs, availableTools);
  // The fills above change the plan, so wiring runs once more before anything is judged to be
  // missing.
  const plan = wiringFixedPoint(bound, availableTools);

  // This call serves for its list of ambiguous fields alone; the plan it returns is not used.
  const { ambiguous } = propagateWiring(plan, availableTools);
  // Checking the filled plan means that an input mended above raises no question. Errors that
  // cannot be asked about yield an empty list here and stay with the caller.
  const promoted = runInvariants({ ...input, physicalPlan: plan }).flatMap((error) => {
    const ambiguousEntry = ambiguous.find(
      ({ stepId, field }) => stepId === error.stepId && field === error.field,
    );
    return buildClarificationForError({ error, plan, workspaceId, availableTools, ambiguousEntry }) ?? [];
  });
  return { plan, promoted, promotedErrorIds: new Set(promoted.map(({ errorId }) => errorId)) };
}

function wiringFixedPoint(original: PhysicalPlan, availableTools: ToolCatalog): PhysicalPlan {
  let plan = original;
  for (let round = 0; round < MAX_WIRING_ROUNDS; round++) {
    const result = propagateWiring(plan, availableTools);
    plan = result.plan;
    // A round that neither wired nor repaired anything would repeat itself, so the plan is
    // settled.
    if (result.wired.length + result.repaired.length === 0) break;
  }
  return plan;
}

/**
 * A placeholder, not the value in hand, goes into the plan, because while authoring that value is
 * a mere sample.
 */
export const runInputTemplate = (key: string): string => `{{ inputs.${key} }}`;

/** Binds each unfilled required field to the run input that is named like it, where there is just one. */
export function applyRunInputTemplateBindings(
  original: PhysicalPlan,
  runInputs: RunInputs,
  availableTools: ToolCatalog,
): PhysicalPlan {
  let plan = original;
  // The loop reads the original steps while `plan` gathers the writes, so each binding builds on
  // those before it.
  for (const step of original.steps) {
    const tool = toolOf(step, availableTools);
    if (!hasTrustedSchema(tool)) continue;
    for (const field of getRequiredInputFields(tool)) {
      // Taking two names from the list tells one match from several. With `client_email` and
      // `backup_email` for the field `email`, `another` is set and the field stays open for a
      // question.
      const [key, another] = isSlotTaken(step, field)
        ? []
        : findMatchingRunInputsForTemplate(runInputs, field);
      if (key && !another) plan = writeStaticInput(plan, step.id, field, runInputTemplate(key));
    }
  }
  return plan;
}

/** Short words say nothing: `date_to` is no recipient, and `order_id` no `account_id`. */
function tokensOf(name: string): string[] {
  const words = toSnakeCase(name).match(/[\p{L}\d]+/gu) ?? [];
  // A name of one word keeps it however short, so the field `to` still yields `to`, whereas
  // `date_to` yields just `date`.
  return words.length > 1 ? words.filter((word) => word.length >= MIN_TOKEN_CHARS) : words;
}

function findMatchingRunInputs(runInputs: RunInputs, field: string): string[] {
  const wanted = new Set(tokensOf(field));
  // One shared word is enough for a match. The cap does no harm to the binding, which needs to
  // know just whether there are none, one or more.
  return Object.keys(runInputs)
    .filter((key) => tokensOf(key).some((token) => wanted.has(token)))
    .slice(0, MAX_MATCHES);
}

/**
 * The field `to` shares no word with a key like `recipient_email`, so it falls back to a list of
 * known aliases. That list decides nothing when two keys are on it: a wrong recipient is worse
 * than a question.
 */
function findMatchingRunInputsForTemplate(runInputs: RunInputs, field: string): string[] {
  const matches = findMatchingRunInputs(runInputs, field);
  if (matches.length > 0 || field.toLowerCase() !== 'to') return matches;
  const aliases = Object.keys(runInputs).filter((key) =>
    TO_FIELD_BINDING_PRIORITY.includes(key.toLowerCase()),
  );
  return aliases.length === 1 ? aliases : [];
}

function buildClarificationForError({
  error: { code, errorId, stepId, field, toolName },
  plan,
  workspaceId,
  availableTools,
  ambiguousEntry,
}: {
  error: CompilationError;
  plan: PhysicalPlan;
  workspaceId: string;
  availableTools: ToolCatalog;
  ambiguousEntry: WiringResult['ambiguous'][number] | undefined;
}): CompilerClarification | undefined {
  // Other errors have no answer that an owner could type in, so they remain errors.
  if (code !== 'required_input_unwired' || !stepId || !field || !toolName) return undefined;
  const tool = availableTools.get(toolName);
  if (!tool || !plan.steps.some(({ id }) => id === stepId)) return undefined;
  const picks =
    ambiguousEntry?.candidates.map((producer) => {
      // Without a known output the field's own name is used, so the pick still has both of its
      // parts.
      const fromField = pickFromFieldForProducer(plan, field, producer, availableTools) ?? field;
      return {
        value: `${producer}|${fromField}`,
        label: `Step ${producer} (${fromField})`,
        description: `Wire ${field} from ${producer}.${fromField}`,
      };
    }) ?? suggestWorkspaceValues({ workspaceId, fieldName: field });
  // The error's id is carried over, which lets the caller remove exactly the error that this
  // question replaces.
  return {
    errorId,
    question: ambiguousEntry
      ? `Step ${stepId} needs "${field}" but multiple upstream steps could supply it. Pick one.`
      : composeQuestion(toolName, field),
    hint: `${stepId} · ${toolName} · ${field}`,
    kind: 'required_user_input',
    ...(picks.length > 0 && { suggestedValues: picks }),
    stepId,
    targetField: field,
    fieldSchema: new Map(propertiesOf(tool.inputSchema)).get(field),
  };
}

function composeQuestion(toolName: string, field: string): string {
  switch (field.toLowerCase()) {
    case 'to':
    case 'recipient':
    case 'recipients':
      return `Who should receive this email (${toolName})?`;
    case 'items':
      return `Which upstream step should supply the list for ${toolName}?`;
    case 'collection':
      return `Which collection should ${toolName} use?`;
    default:
      return `Provide a value for "${field}" on ${toolName}.`;
  }
}

/** By the aliases of the wiring engine, since it was that which found the producer. */
function pickFromFieldForProducer(
  plan: PhysicalPlan,
  field: string,
  producerStepId: string,
  availableTools: ToolCatalog,
): string | undefined {
  const producer = plan.steps.find(({ id }) => id === producerStepId);
  const outputs = getOutputFieldNames(toolOf(producer, availableTools));
  const names = [field, ...(FIELD_ALIASES.get(field.toLowerCase()) ?? [])];
  // An output the tool declares wins over the step's `outputKey`, and a sole output is the last
  // resort. With several outputs and no match the answer is undefined.
  return (
    names.find((name) => outputs.has(name)) ??
    names.find((name) => name === producer?.outputKey) ??
    (outputs.size === 1 ? [...outputs][0] : undefined)
  );
}
