/*
 * Writes one static input at a time into a step of a plan, taking the text either from a single
 * named source or from a template with placeholders. Both ways find the step, refuse a slot that
 * has a value or a wire, resolve the text from the session's context and pass it to
 * writeStaticInput. The given plan is not changed, so a caller must carry on with the returned
 * one. On failure deriveStaticInput returns undefined, while composeValueFromTemplate returns a
 * reason.
 */
import { localDate } from '#shared/localDate.ts';
import { readableName } from '#shared/readableName.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { WorkSpec } from '#shared/schemas/workSpec.ts';

/** Only names and labels: never a recipient, an account or an amount. */
const TEMPLATABLE_FIELDS = new Set(['stream', 'collection', 'subject', 'title', 'name']);
/**
 * Limits only the text shown in the message; the stored value keeps its full length.
 */
const MAX_SHOWN_CHARS = 60;

/** What a session knows before any step has run. */
export interface PrefillContext {
  workSpec: { intent: Pick<WorkSpec['intent'], 'raw' | 'objective'> };
  runInputs: Readonly<Record<string, unknown>>;
  playbookName: string;
}

export type DerivationSource =
  | { kind: 'goal_text' | 'goal_objective' | 'work_spec_objective' }
  | { kind: 'playbook_name' | 'playbook_name_with_date' }
  | { kind: 'run_input'; key: string }
  | { kind: 'tool_default' | 'literal'; value: string };

interface Slot {
  plan: PhysicalPlan;
  stepId: string;
  fieldName: string;
  ctx: PrefillContext;
}

/**
 * Tests for the key, not the value, so an input set to null or to an empty string counts as
 * present.
 */
const hasValue = (step: PhysicalStep, field: string) => Object.hasOwn(step.staticInputs ?? {}, field);
const hasWire = (step: PhysicalStep, field: string) =>
  step.inputSources?.some(({ toField }) => toField === field) ?? false;

/** An empty value takes its slot too: somebody put it there. */
export const isSlotTaken = (step: PhysicalStep, field: string): boolean =>
  hasValue(step, field) || hasWire(step, field);

export const goalOf = ({ workSpec: { intent } }: PrefillContext): string =>
  intent.raw.trim() || intent.objective.trim();

const spoken = (field: string): string => readableName(field).toLowerCase();

function runInputText({ runInputs }: PrefillContext, key: string): string | undefined {
  // The own-property check keeps a key such as "constructor" from finding an inherited member.
  const value = Object.hasOwn(runInputs, key) ? runInputs[key] : undefined;
  if (value === undefined || value === null) return undefined;
  // Other values are written as JSON: 5 becomes "5", and a list keeps its brackets.
  return typeof value === 'string' ? value : JSON.stringify(value);
}

/**
 * Overwrites whatever the field holds, so callers check the slot first. An unknown step returns
 * the same plan object.
 */
export function writeStaticInput(
  plan: PhysicalPlan,
  stepId: string,
  field: string,
  value: unknown,
): PhysicalPlan {
  const at = plan.steps.findIndex(({ id }) => id === stepId);
  const step = plan.steps[at];
  // Must come before `with`, which would take the -1 of a failed search for the last step.
  if (!step) return plan;
  const staticInputs = { ...step.staticInputs, [field]: value };
  return { ...plan, steps: plan.steps.with(at, { ...step, staticInputs }) };
}

function resolveSource(source: DerivationSource, ctx: PrefillContext): string | undefined {
  const name = ctx.playbookName.trim();
  switch (source.kind) {
    case 'goal_text':
      // Unlike goalOf, this does not fall back to the objective. An empty goal text leads to no
      // fill.
      return ctx.workSpec.intent.raw.trim();
    case 'goal_objective':
    case 'work_spec_objective':
      return ctx.workSpec.intent.objective.trim();
    case 'run_input':
      return runInputText(ctx, source.key);
    case 'playbook_name':
      return name;
    case 'playbook_name_with_date':
      // Without a name the result stays empty, so a bare date is never used as a value.
      return name && `${name} — ${localDate(new Date())}`;
    case 'tool_default':
    case 'literal':
      return source.value;
  }
}

/** Tells the owner what was filled in. */
function describeDerivation(fieldName: string, source: DerivationSource, value: string): string {
  const field = spoken(fieldName);
  // A text of 61 characters is shown as its first 57 and an ellipsis; one of exactly 60 is shown
  // whole.
  const shown = value.length > MAX_SHOWN_CHARS ? `${value.slice(0, MAX_SHOWN_CHARS - 3)}…` : value;
  switch (source.kind) {
    case 'goal_text':
    case 'goal_objective':
    case 'work_spec_objective':
      return `Used your goal text as the ${field}.`;
    case 'run_input':
      return `Used the "${source.key}" run input as the ${field}.`;
    case 'playbook_name':
      return `Used the playbook name as the ${field}.`;
    case 'playbook_name_with_date':
      return `Used the playbook name and today's date as the ${field} ("${shown}").`;
    case 'tool_default':
      return `Used the default ${field} ("${shown}").`;
    case 'literal':
      return `Set the ${field} to "${shown}".`;
  }
}

export function deriveStaticInput({
  plan,
  stepId,
  fieldName,
  source,
  ctx,
}: Slot & { source: DerivationSource }) {
  const step = plan.steps.find(({ id }) => id === stepId);
  // A missing step, a taken slot and an empty source all end in the same undefined.
  const derivedValue = step && !isSlotTaken(step, fieldName) && resolveSource(source, ctx);
  if (!derivedValue) return undefined;
  return {
    plan: writeStaticInput(plan, stepId, fieldName, derivedValue),
    derivedValue,
    actionVerb: describeDerivation(fieldName, source, derivedValue),
  };
}

function resolvePlaceholder(key: string, ctx: PrefillContext): string | undefined {
  // "runInputs.city" reads the run input "city". An empty string there counts as resolved, unlike
  // an empty goal or name below.
  if (key.startsWith('runInputs.')) return runInputText(ctx, key.slice('runInputs.'.length));
  const name = ctx.playbookName.trim();
  // "Weekly Job Watch!" becomes "weekly-job-watch". A name with no a-z letter or digit gives an
  // empty slug, which is reported as unresolved.
  const slug = name
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .join('-');
  const known = new Map([
    ['goal', goalOf(ctx)],
    ['date', localDate(new Date())],
    ['playbook', name],
    ['playbookSlug', slug],
  ]);
  return known.get(key) || undefined;
}

function substitute(template: string, ctx: PrefillContext): { text: string; unresolved: string[] } {
  const unresolved: string[] = [];
  // The replacement is a function, so a "$&" in a goal is inserted as it stands. Inserted text is
  // not searched for placeholders again.
  const text = template.replaceAll(/\$\{([^}]+)\}/g, (placeholder, key: string) => {
    const value = resolvePlaceholder(key, ctx);
    if (value === undefined) unresolved.push(placeholder);
    return value ?? '';
  });
  return { text, unresolved };
}

export function composeValueFromTemplate({
  plan,
  stepId,
  fieldName,
  template,
  ctx,
}: Slot & { template: string }) {
  const refuse = (reason: string) => ({ ok: false as const, reason });
  // The field is checked first, so a template cannot fill anything outside the list, whatever the
  // state of the step.
  if (!TEMPLATABLE_FIELDS.has(fieldName))
    return refuse(`field '${fieldName}' is not in the templater allowlist`);
  const step = plan.steps.find(({ id }) => id === stepId);
  if (!step) return refuse(`step '${stepId}' not found`);
  if (hasValue(step, fieldName)) return refuse('step already has a value for this field');
  if (hasWire(step, fieldName)) return refuse('step already has an inputSource for this field');
  const { text, unresolved } = substitute(template, ctx);
  // One unresolved placeholder refuses the whole text, so no sentence with a gap reaches the plan.
  // Only the first one is named.
  if (unresolved.length > 0) return refuse(`placeholder unresolved: ${unresolved[0]}`);
  // Catches a template made up only of run inputs that are empty or blank.
  if (!text.trim()) return refuse('template resolved to whitespace-only');
  return {
    ok: true as const,
    plan: writeStaticInput(plan, stepId, fieldName, text),
    composedValue: text,
    actionVerb: `Composed the ${spoken(fieldName)} from the goal context.`,
  };
}
