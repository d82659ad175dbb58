/*
 * Builds the arguments a step is tested with, from fixed inputs, sample values and the outputs of
 * earlier steps. Placeholders such as `{{inputs.topic}}` are filled by groundInputBindings, which
 * resolveRehearsalToolArgs runs on the fixed inputs before it lays the samples over them. Values
 * from earlier steps take another path: resolveInputSources picks single fields and has setByPath
 * write them into a new object. Lookups by name go through `own`, so that inherited properties are
 * not taken for inputs.
 */
import { isEmptyValue } from '#shared/isEmptyValue.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import { RESERVED_FIELD_NAMES } from '#shared/schemas/stepConfiguration.ts';

export type Args = Record<string, unknown>;
type WithRequirements = Pick<AuthoringSession, 'requirements'>;

/**
 * The g flag is needed twice: matchAll throws without it, and replace would fill just the first
 * placeholder. The captured name may end in spaces, so its users trim it.
 */
const RUN_INPUT = /\{\{\s*inputs\.([^{}]+)\}\}/g;
/**
 * Has no g flag, because test() on a global pattern remembers its position and could miss a match
 * on the next call.
 */
const PER_RECORD = /\{\{\s*(?:record\.|derived:)[^{}]+\}\}/;

/** All tests of a session stage into one scope, so that a step finds what the one before has staged. */
export const stagingScopeOf = (authoringSessionId: string): string => `authoring:${authoringSessionId}`;

/**
 * A name such as `constructor` gives undefined here, where plain indexing would find the member of
 * Object.prototype.
 */
export const own = (holder: unknown, key: string): unknown =>
  typeof holder === 'object' && holder !== null && Object.hasOwn(holder, key)
    ? (holder as Args)[key]
    : undefined;

export const resolvesPerRecord = (step: PhysicalStep): boolean =>
  PER_RECORD.test(JSON.stringify(step.staticInputs ?? {}));

export const unfilledRunInputs = (value: Args): string[] =>
  [...JSON.stringify(value).matchAll(RUN_INPUT)].map(([, name = '']) => name.trim());

/**
 * Returns new lists and records and leaves the given value as it was. Placeholders in keys are not
 * filled.
 */
export function groundInputBindings(value: unknown, runInputs: Args): unknown {
  if (Array.isArray(value)) return value.map((item) => groundInputBindings(item, runInputs));
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([key, member]) => [key, groundInputBindings(member, runInputs)]),
    );
  }
  if (typeof value !== 'string') return value;
  return value.replace(RUN_INPUT, (written, name: string) => {
    // An input that is null or absent leaves the placeholder as written, so unfilledRunInputs can
    // still find it. The result stays text: 'Top {{inputs.limit}}' with a limit of 5 becomes 'Top
    // 5'.
    const input = own(runInputs, name.trim()) ?? written;
    return typeof input === 'string' ? input : JSON.stringify(input);
  });
}

/** The samples fill the placeholders and are laid over the fixed inputs, but an empty one hides no value. */
export function resolveRehearsalToolArgs(sampleInputs: Args = {}, staticInputs: Args = {}): Args {
  const grounded = groundInputBindings(staticInputs, sampleInputs) as Args;
  // Samples that filled a placeholder are also passed on under their own names: { q: 'on
  // {{inputs.topic}}' } with { topic: 'tea' } gives { q: 'on tea', topic: 'tea' }.
  const overrides = Object.entries(sampleInputs).filter(
    ([key, value]) => !isEmptyValue(value) || isEmptyValue(own(grounded, key)),
  );
  return { ...grounded, ...Object.fromEntries(overrides) };
}

export const seedFromRequirements = ({ requirements }: WithRequirements): Args =>
  Object.fromEntries(
    (requirements?.inputs ?? [])
      .filter(({ name, sampleValue }) => name && sampleValue !== undefined && sampleValue !== null)
      .map(({ name, sampleValue }) => [name, sampleValue]),
  );

/** A model wrote the path. The records on the way are copied: they may be part of another step's output. */
export function setByPath(target: Args, path: string, value: unknown): void {
  const segments = path.split('.');
  // Checked before the first write, so a refused path leaves the target unchanged.
  if (segments.some((segment) => RESERVED_FIELD_NAMES.has(segment))) return;
  const last = segments.pop() ?? path;
  let holder = target;
  for (const segment of segments) {
    const current = own(holder, segment);
    // A list or a text on the way is replaced by an empty record. On an empty target, 'a.b' with
    // the value 1 gives { a: { b: 1 } }.
    const copy = isRecord(current) ? { ...current } : {};
    holder[segment] = copy;
    holder = copy;
  }
  holder[last] = value;
}

/** What a step receives from the steps before it, by their ids. */
export function resolveInputSources(step: PhysicalStep, upstreamOutputs: ReadonlyMap<string, unknown>): Args {
  const inputs: Args = {};
  for (const { fromStepId, fromField, toField } of step.inputSources ?? []) {
    const value = own(upstreamOutputs.get(fromStepId), fromField);
    // A null is handed on, and a missing field is skipped. When two sources write the same path,
    // the later one wins.
    if (value !== undefined) setByPath(inputs, toField, value);
  }
  return inputs;
}

/** The requirements as a model reads them. */
export function renderRequirements({ requirements }: WithRequirements): string {
  if (!requirements) return '';
  const { entity, sources, constraints, output, inputs } = compilerRequirementsOf(requirements);
  const { kind, target } = output.destination;
  const labelled = (lead: string, entries: readonly { label?: string | undefined }[]) => {
    const labels = entries.flatMap(({ label }) => label || []);
    return labels.length > 0 && `${lead}: ${labels.join(', ')}`;
  };
  const rules = constraints.map((rule) => rule.trim()).filter(Boolean);
  const destination = kind === 'none' ? '' : ` → ${kind}${target ? ` (${target})` : ''}`;
  return [
    entity && `Entity: ${entity.type}${entity.pluralLabel ? ` (${entity.pluralLabel})` : ''}`,
    labelled('Sources', sources),
    rules.length > 0 && ['Constraints:', ...rules.map((rule) => `  - ${rule}`)].join('\n'),
    `Output: ${output.shape}${destination}`,
    labelled('Inputs', inputs),
  ]
    .filter(Boolean)
    .join('\n');
}
