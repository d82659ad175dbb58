/*
 * Checks the wires between the steps of a physical plan: that the field read exists, that required
 * inputs are supplied, that raw output does not run straight into a typed tool, and that the types
 * at both ends fit. Each check takes the context, returns its errors or an empty list, and keeps
 * nothing between calls. Three of them walk `wiresOf`, which has already left out wires from steps
 * that don't exist; the check of required inputs walks the steps themselves. Checks that rely on
 * field names or types stay silent when the tool is not in the catalog or its schema is guessed.
 */
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { FieldSourcePolicy } from '#shared/schemas/toolContract.ts';
import { makeError } from '../compileErrors.ts';
import { toolOf, type CatalogTool } from '../context/toolCatalog.ts';
import { RUNTIME_INJECTED_FIELDS, shapesFit } from '../rules/fieldRules.ts';
import { EXTRACTOR_TOOLS, isArtifactStep, outputClassOf } from '../rules/toolRoles.ts';
import {
  getOutputFieldNames,
  getRequiredInputFields,
  hasTrustedSchema,
  readFieldShape,
  sourcePolicyOf,
} from '../toolSchemas.ts';
import { wiresOf, type Invariant } from './invariantContext.ts';

export const checkFromFieldReachability: Invariant = ({ physicalPlan, availableTools }) =>
  wiresOf(physicalPlan.steps).flatMap(({ step, source, fromStepId, fromField }) => {
    const tool = toolOf(source, availableTools);
    // A step's `outputKey` can be read although no schema lists it: with `outputKey: 'bids'`, a
    // wire from `bids` passes whatever the tool declares.
    if (source.outputKey === fromField || !hasTrustedSchema(tool)) return [];
    const declared = getOutputFieldNames(tool);
    // An empty set means that no output field could be read, not that the tool gives nothing, so
    // it is no ground for an error.
    if (declared.size === 0 || declared.has(fromField)) return [];
    return makeError(
      'fromfield_unreachable',
      `Step ${step.id} reads "${fromField}" from step ${fromStepId} (tool "${source.toolName}"), but that field is not in the tool's declared output schema. Available fields: ${[...declared].join(', ')}. Update inputSources.fromField to one of the declared keys, or add an outputKey to the source step if it produces a hydrated named output.`,
      { stepId: step.id, field: fromField, fromStepId, toolName: source.toolName },
    );
  });

/** The required inputs that have neither a value nor a wire. A wire to `inputs.a` supplies `inputs`. */
export function unwiredInputs(
  { staticInputs = {}, inputSources = [] }: PhysicalStep,
  tool: CatalogTool,
): string[] {
  // Only the presence of a key counts, so an empty text in `staticInputs` supplies its input. The
  // wires are read straight from the step, so one from an unknown step supplies its input here as
  // well.
  const wired = new Set([
    ...Object.keys(staticInputs),
    ...inputSources.flatMap(({ toField }) => [toField, toField.split('.')[0]]),
  ]);
  // What the runtime fills in is taken off too, or a tool that requires such a field would be
  // reported in plans that are right. `difference` keeps the order of the tool's `required` list,
  // and so the order of the errors.
  return [...getRequiredInputFields(tool).difference(wired).difference(RUNTIME_INJECTED_FIELDS)];
}

/**
 * There is no default branch: under strict null checks, a policy added to the type stops this
 * function from compiling until it gets a hint.
 */
function sourcePolicyHint(field: string, policy: FieldSourcePolicy | undefined): string {
  switch (policy) {
    case 'static':
      return `Expected source: static constant — add staticInputs.${field} with the fixed value.`;
    case 'upstream':
      return `Expected source: upstream step output — add an inputSources entry with toField: "${field}" pointing at the step that produces it.`;
    case 'user':
      return `Expected source: user-supplied run input — declare "${field}" as a playbook run input so users provide it at run time.`;
    case 'derived':
      return 'Expected source: derived from upstream data — add an inputSources entry that maps the identity field, or let the staging injector auto-derive it.';
    case 'record_map':
      return `Expected source: record field mapping — add staticInputs.${field} as an object mapping field names to {{stepId.field}} template references.`;
    case undefined:
      return `Either add staticInputs.${field} (for constants), or add an inputSources entry with toField: "${field}" pointing at an earlier step that produces it.`;
  }
}

export const checkRequiredInputsWired: Invariant = ({ physicalPlan, availableTools }) =>
  physicalPlan.steps.flatMap((step) => {
    const { id: stepId, toolName } = step;
    const tool = toolOf(step, availableTools);
    // A judgment is passed over even when it names a tool. The guard also narrows `tool`, which
    // the calls below rely on.
    if (step.stepType === 'judgment' || !hasTrustedSchema(tool)) return [];
    return unwiredInputs(step, tool).map((field) =>
      makeError(
        'required_input_unwired',
        `Step ${stepId} (tool "${toolName}") requires input "${field}", but no staticInputs entry or inputSources mapping provides it. The runtime will dispatch the tool with this field undefined, causing it to fail. ${sourcePolicyHint(field, sourcePolicyOf(tool, field))}`,
        { stepId, field, toolName },
      ),
    );
  });

export const checkRawWithoutExtractor: Invariant = ({ physicalPlan, availableTools }) => {
  // Holds the raw steps reported so far in this call. When `page` feeds both `source0` and
  // `source1` of step `m`, only the first wire yields an error.
  const reported = new Set<string>();
  return wiresOf(physicalPlan.steps).flatMap(({ step, source, toField }) => {
    const { toolName, stepType } = step;
    // Readers that may take raw output are let go before the source is marked, so they don't use
    // up its one error: a later reader that needs typed input is still reported.
    if (!toolName || stepType === 'judgment' || EXTRACTOR_TOOLS.has(toolName) || isArtifactStep(step))
      return [];
    const tool = toolOf(source, availableTools);
    if (!tool || reported.has(source.id) || outputClassOf(tool) !== 'raw') return [];
    reported.add(source.id);
    // Pinned to the raw source and not to its reader, because the missing step belongs right after
    // the source. Only `field` comes from the reader's side.
    return makeError(
      'raw_without_extractor',
      `Step ${step.id} reads from raw-output step ${source.id} (tool "${source.toolName}") with no normalizer or stage_record between them. Raw outputs (web fetch, search, file read) have heterogeneous shape; feeding them directly into a typed consumer leads to silent shape mismatches. Insert a normalize_text / normalize_json / stage_record step after ${source.id}.`,
      { stepId: source.id, fromStepId: source.id, toolName: source.toolName, field: toField },
    );
  });
};

export const checkDataflowShapeCompatibility: Invariant = ({ physicalPlan, availableTools }) =>
  wiresOf(physicalPlan.steps).flatMap(({ step, source, fromStepId, fromField, toField }) => {
    const upstream = toolOf(source, availableTools);
    const downstream = toolOf(step, availableTools);
    // Both ends must be declared, as a guess on either side could produce a false mismatch.
    if (!hasTrustedSchema(upstream) || !hasTrustedSchema(downstream)) return [];
    const have = readFieldShape(upstream.outputSchema, fromField);
    // Fields are looked up by their whole name among the top-level ones, so a target such as
    // `inputs.a` normally reads as `unknown`, which raises no error. An array `hits` wired into a
    // string `url` is a mismatch.
    const want = readFieldShape(downstream.inputSchema, toField);
    if (shapesFit(have, want)) return [];
    return makeError(
      'dataflow_shape_mismatch',
      `Step ${step.id} reads ${fromField}:${have} from step ${fromStepId} into input ${toField}:${want}. The types are not compatible — the runtime may crash or silently coerce. Either reshape the upstream output (insert a normalizer / map step) or update the downstream input.`,
      { stepId: step.id, field: toField, fromStepId, toolName: step.toolName },
    );
  });
