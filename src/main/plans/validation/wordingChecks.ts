/*
 * Compares what the texts of a step say with the tools and the order the plan gives it. The checks
 * look for judgment steps that speak of sending without a tool, judgment steps that order one
 * particular tool by name, and deliveries that mention a report built only later. They work by
 * patterns on joined text, so much of the code narrows down when a match counts. The derived
 * judgment scope is also used here to recognize a scope that merely repeats the step's other
 * texts.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { makeError } from '../compileErrors.ts';
import { toolOf } from '../context/toolCatalog.ts';
import { isArtifactStep, isDeliveryTool } from '../rules/toolRoles.ts';
import {
  ACTIVE_SEND,
  ARTIFACT_REFERENCE_PATTERNS,
  DELIVERY_VERB_PATTERNS,
  DRAFTING,
  IMPERATIVE_VERB,
  TOOL_NAME_TOKEN,
} from '../rules/wordingRules.ts';
import { isKnownTool, type Invariant } from './invariantContext.ts';

/** In characters. */
const MAX_SCOPE = 240;
/** Characters to either side of a tool's name in which a verb makes it an order. */
const IMPERATIVE_REACH = 80;

/** The binder's own paragraph. It names a tool only to forbid every call. */
const SKIP_CONDITION = /^SKIP CONDITION .*\n\n/;

/**
 * Missing texts become empty lines, and the line breaks keep the end of one text from merging with
 * the start of the next.
 */
const wordsOf = ({ name, goal, instructions }: PhysicalStep): string => [name, goal, instructions].join('\n');

export const checkUnboundDeliveryJudgment: Invariant = ({ physicalPlan }) =>
  physicalPlan.steps.flatMap((step) => {
    // Any bound or allowed tool ends the check, since the step may then be able to deliver.
    if (step.stepType !== 'judgment' || step.toolName || step.allowedTools?.length) return [];
    // It writes what another step or the owner sends, and may say so.
    if (step.actionType === 'draft') return [];
    const text = wordsOf(step);
    if (!DELIVERY_VERB_PATTERNS.some((pattern) => pattern.test(text))) return [];
    // Drafting words excuse a delivery verb, unless the text also matches `ACTIVE_SEND`.
    if (DRAFTING.test(text) && !ACTIVE_SEND.test(text)) return [];
    return makeError(
      'unbound_delivery_judgment',
      `Step ${step.id} ("${step.name || step.id}") appears to send or deliver externally (name/goal/instructions contain a delivery verb) but has no tool bound (stepType is "judgment"). At runtime the agent produces prose instead of actually sending. Fix: bind a delivery tool (e.g. "gmail_send") and set stepType to "tool_call", or rewrite the step as a drafting/reasoning step that explicitly does not deliver externally.`,
      { stepId: step.id },
    );
  });

/** The scope of a judgment step that has none of its own: the first sentence of its instructions. */
export function deriveJudgmentScope(text: string | undefined): string {
  const trimmed = text?.trim();
  if (!trimmed) return 'Apply judgment per the step instructions.';
  // A stop ends the sentence only before white space or the end of the text. "Use v1.2 data. Then
  // rank." gives "Use v1.2 data.", not "Use v1.". Text without such a stop is taken whole.
  const scope = /^.+?[.!?](?=\s|$)/s.exec(trimmed)?.[0] ?? trimmed;
  // 239 characters and the ellipsis make exactly 240.
  return scope.length > MAX_SCOPE ? `${scope.slice(0, MAX_SCOPE - 1)}…` : scope;
}

/** The names in the step's texts that stand near a verb such as "call". */
function orderedNames({ goal, instructions, judgmentScope }: PhysicalStep): Set<string> {
  // A derived scope repeats the start of the instructions or goal, which are searched anyway. The
  // arguments must stay in step with how the scope is derived, or the comparison fails and the
  // repeated text is searched too.
  const isDerived = judgmentScope === deriveJudgmentScope(instructions?.trim() || goal);
  // The skip paragraph is removed because it names a tool near a verb without ordering its use.
  // The pattern fits only at the very start of the scope.
  const text = [goal, instructions, isDerived ? '' : judgmentScope?.replace(SKIP_CONDITION, '')].join('\n');
  const names = new Set<string>();
  // `matchAll` throws on an expression without the `g` flag, so `TOOL_NAME_TOKEN` must keep it.
  for (const { 0: name, index } of text.matchAll(TOOL_NAME_TOKEN)) {
    // A name at index 10 would give a start of -70, which `slice` counts from the end of the text;
    // `Math.max` holds it at 0.
    const around = text.slice(Math.max(0, index - IMPERATIVE_REACH), index + name.length + IMPERATIVE_REACH);
    if (IMPERATIVE_VERB.test(around)) names.add(name);
  }
  return names;
}

/**
 * Reports a judgment step only when its texts order exactly one known tool that the plan does not
 * use elsewhere.
 */
export const checkJudgmentWithImperativeGoal: Invariant = (context) => {
  const { steps } = context.physicalPlan;
  // Texts name a connection's tool without its connection. A step's own tool is among these too.
  const internal = new Set(
    steps.flatMap(({ id, outputKey, toolName = '' }) => [id, outputKey, toolName, bareToolName(toolName)]),
  );
  return steps.flatMap((step) => {
    // Two or more allowed tools mean a real choice is left to the agent, so naming one of them is
    // no error.
    if (step.stepType !== 'judgment' || (step.allowedTools?.length ?? 0) >= 2) return [];
    const [named, ...others] = [...orderedNames(step)].filter(
      (name) => isKnownTool(name, context) && !internal.has(name),
    );
    // With several different names it is unclear which tool to pin. The same name said twice
    // counts once, as the names come from a set.
    if (named === undefined || others.length > 0) return [];
    const current = step.toolName ? `"${step.toolName}"` : 'unset';
    return makeError(
      'judgment_with_imperative_goal',
      `Step ${step.id} ("${step.goal.slice(0, 60) || step.id}") imperatively names tool "${named}" in its goal/instructions but is classified as "judgment" without pinning that tool (toolName is ${current}). At runtime the agent must rediscover "${named}" from the non-deterministic activated tool set, and may pick a different tool or fail if activation drift drops it. Fix: set stepType to "tool_call" with toolName: "${named}", or pin toolName: "${named}" on the judgment step and align allowedTools.`,
      { stepId: step.id, toolName: named },
    );
  });
};

export const checkDeliveryBeforeArtifact: Invariant = ({ physicalPlan: { steps }, availableTools }) =>
  steps.flatMap((step, index) => {
    const { id: stepId, toolName, staticInputs = {} } = step;
    if (!toolName || !isDeliveryTool(toolName, toolOf(step, availableTools))) return [];
    // Subjects and bodies of a message can stand in the static inputs, so their strings are
    // searched too, though not those nested deeper.
    const values = Object.values(staticInputs).filter((value) => typeof value === 'string');
    const text = [wordsOf(step), ...values].join('\n');
    const artifact = steps.slice(index + 1).find(isArtifactStep);
    // Both must hold: an artifact step after this delivery, and wording that refers to a report. A
    // delivery that mentions no report may well come first.
    if (!artifact || !ARTIFACT_REFERENCE_PATTERNS.some((pattern) => pattern.test(text))) return [];
    return makeError(
      'delivery_before_artifact',
      `Step ${stepId} ("${step.name || step.goal.slice(0, 40)}") sends externally and references a workspace report, but the artifact step ${artifact.id} appears later in the plan. The email may be sent before the report exists. Move the artifact step before this delivery step.`,
      { stepId, fromStepId: artifact.id, toolName },
    );
  });
