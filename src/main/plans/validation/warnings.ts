/*
 * Collects advisories about plans that can run but may not do what was meant. One entry point
 * looks for missing success criteria, prose in value fields, goals that contradict the compiled
 * inputs, and templates that name fields their producer was not seen to produce. For the
 * templates, the static inputs are first flattened into references, which are then compared with
 * the fields observed in earlier runs. The second entry point reports tools whose schema is too
 * sparse to check wiring against.
 */
import { isRecord } from '#shared/isRecord.ts';
import type { Advisory } from '#shared/schemas/compileDiagnostics.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { toolOf } from '../context/toolCatalog.ts';
import { FREE_TEXT_VALUE_FIELDS, PROSE_THRESHOLD } from '../rules/fieldRules.ts';
import { confidentFields, type InvariantContext } from './invariantContext.ts';

const MISSING_CRITERIA =
  'This playbook has no success criteria — goal_check will be vacuously satisfied. Add measurable outcomes (e.g. "draft is at most 200 words", "report cites at least 3 sources") so the verifier can confirm the run actually delivered what you asked for.';

/**
 * `toolName` is left out altogether, not set to undefined, for a step without a tool.
 */
const warning = (code: string, { id, toolName }: PhysicalStep, message: string): Advisory => ({
  code,
  message,
  stepId: id,
  ...(toolName && { toolName }),
});

/** Signs that a plan will not do what was asked. None of them holds up a run. */
export function runInvariantWarnings(context: InvariantContext): Advisory[] {
  const { steps } = context.physicalPlan;
  const hasCriteria = context.workSpec.successCriteria.length > 0;
  return [
    ...(hasCriteria ? [] : [{ code: 'missing_criteria', message: MISSING_CRITERIA }]),
    ...steps.flatMap(checkProseInValueFields),
    ...steps.flatMap(checkProseValueContradiction),
    ...steps.flatMap((step) => checkStaticTemplateReachability(step, context)),
  ];
}

function checkProseInValueFields(step: PhysicalStep): Advisory[] {
  return Object.entries(step.staticInputs ?? {}).flatMap(([key, value]) => {
    // Only strings directly under `staticInputs` are measured, and one exactly as long as the
    // threshold still passes.
    if (typeof value !== 'string' || value.length <= PROSE_THRESHOLD) return [];
    // The key is lowered before the lookup, so the set has to hold its names in lower case.
    if (FREE_TEXT_VALUE_FIELDS.has(key.toLowerCase())) return [];
    return warning(
      'prose_in_value_field',
      step,
      `Step "${step.id}" compiles staticInputs.${key} = ${value.length} characters — this looks like goal prose in a value field, not a real value. A value slot (a date, a collection name, a threshold) is short; instruction prose belongs in the goal, and the agent constructs the value at runtime.`,
    );
  });
}

function checkProseValueContradiction(step: PhysicalStep): Advisory[] {
  return ['stream', 'collection'].flatMap((key) => {
    // Finds the first quoted value after the key, in any case of letters. A goal with `collection:
    // "leads"` gives leads, and a compiled "contacts" then draws the warning.
    const named = new RegExp(String.raw`\b${key}[:\s]+['"]([^'"]+)['"]`, 'i').exec(step.goal)?.[1];
    const compiled = step.staticInputs?.[key];
    // Both sides must be present to contradict each other. The values are compared exactly, so a
    // difference in case counts.
    if (named === undefined || typeof compiled !== 'string' || compiled === named) return [];
    return warning(
      'prose_value_contradiction',
      step,
      `Step "${step.id}" goal names ${key} "${named}" but compiles staticInputs.${key} = "${compiled}". The agent sees both and one is wrong. Name the value in one place — the compiled staticInput — and drop the contradicting mention from the goal prose.`,
    );
  });
}

export interface StaticTemplateRef {
  /** Where in the static inputs the template stands, such as `items[0].url`. */
  keyPath: string;
  /** None for a field of the record that a call is working on. */
  stepId?: string;
  /**
   * The first name after the step or `record`. Deeper parts of a path are dropped:
   * `{{fetch.items.url}}` gives `items`.
   */
  field: string;
}

/** Appends what the templates in double braces refer to, at any depth of the value. */
export function collectStaticTemplateRefs(value: unknown, keyPath: string, out: StaticTemplateRef[]): void {
  if (Array.isArray(value)) {
    value.forEach((item, index) => collectStaticTemplateRefs(item, `${keyPath}[${index}]`, out));
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value)) {
      // At the root the path is empty, and the test keeps it from starting with a dot.
      collectStaticTemplateRefs(member, keyPath ? `${keyPath}.${key}` : key, out);
    }
  } else if (typeof value === 'string') {
    // The lazy match ends at the nearest closing braces, so two templates in one string stay
    // apart. The `s` flag lets one run over a line break.
    for (const [, inner = ''] of value.matchAll(/\{\{(.*?)\}\}/gs)) {
      // Parts are trimmed and empty ones dropped. `{{ record.url }}` gives field `url` without a
      // step, while `{{steps.fetch.url}}` and `{{fetch.url}}` both give step `fetch` and field
      // `url`.
      const [first, second, third] = inner.split('.').flatMap((part) => part.trim() || []);
      // A single name has no field to look up.
      if (!first || !second) continue;
      if (first === 'record') out.push({ keyPath, field: second });
      else if (first === 'steps' && third) out.push({ keyPath, stepId: second, field: third });
      else out.push({ keyPath, stepId: first, field: second });
    }
  }
}

function checkStaticTemplateReachability(
  step: PhysicalStep,
  { physicalPlan, observations }: InvariantContext,
): Advisory[] {
  const refs: StaticTemplateRef[] = [];
  // Without observations there is nothing to compare with, so `refs` stays empty and no warning
  // follows.
  if (observations?.size) collectStaticTemplateRefs(step.staticInputs, '', refs);
  return refs.flatMap(({ keyPath, stepId, field }) => {
    // A first name that is no step of this plan cannot be judged here and is passed over.
    if (stepId && !physicalPlan.steps.some(({ id }) => id === stepId)) return [];
    // A `record` reference may be met by any of the step's input sources, so all of them are
    // gathered.
    const producers = stepId ? [stepId] : (step.inputSources ?? []).map(({ fromStepId }) => fromStepId);
    const observed = producers.map((id) => confidentFields(id, observations));
    // One producer without confident fields is enough to stay silent, as it might supply the
    // field.
    if (observed.length === 0 || observed.includes(undefined)) return [];
    // The fields of all producers are pooled. If one gives id and title and another gives url, a
    // reference to `url` passes.
    const names = new Set(observed.flatMap((fields = []) => fields.map(({ name }) => name)));
    if (names.has(field)) return [];
    const [producer, advice] = stepId
      ? [
          `step "${stepId}"`,
          `Reference a field the step actually produces, or add a step that materializes "${field}".`,
        ]
      : ['its upstream', `Reference a produced field, or materialize "${field}" upstream.`];
    return warning(
      'unreachable_static_template',
      step,
      `Step "${step.id}" reads staticInputs.${keyPath} = "{{${stepId ?? 'record'}.${field}}}", but ${producer} was run and observed to produce {${[...names].join(', ')}} — never "${field}". The template resolves to empty at runtime and the tool will get a bad value. ${advice}`,
    );
  });
}

/** The steps whose wiring could not be checked at all. */
export function runMcpSchemaAdvisories({ physicalPlan, availableTools }: InvariantContext): Advisory[] {
  const reported = new Set<string>();
  return physicalPlan.steps.flatMap((step) => {
    // A step without a known tool, or a tool that states no confidence, counts as declared and
    // gets no advisory.
    const confidence = toolOf(step, availableTools)?.schemaConfidence ?? 'declared';
    if (confidence === 'declared' || reported.has(step.id)) return [];
    // Steps that share an id are reported once.
    reported.add(step.id);
    return warning(
      'mcp_schema_unverified',
      step,
      `Step ${step.id} uses MCP tool "${step.toolName}" whose declared schema is too sparse to verify wiring at compile time (confidence: ${confidence}). The LLM may have authored inputSources / staticInputs correctly, but the compiler cannot tell. Watch the first run for runtime errors on this step.`,
    );
  });
}
