/*
 * Turns the zod schemas of requirements, plans and single operations into the JSON schemas a model
 * is shown, and holds the strict schema for a proposed operation. Each JSON schema takes the same
 * path: transform flattens unions and removes defaults, then layerDescriptions adds texts and
 * takes out hidden fields. The results are built on first use and kept, so callers share one
 * object and must not change it.
 */
import { z } from 'zod';
import { toolSchemaOf } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { PlanArchetypeSchema, SemanticOperationTypeSchema } from '#shared/schemas/planVocabulary.ts';
import { SemanticOperationSchema, SemanticPlanSchema } from '#shared/schemas/semanticPlan.ts';
import {
  REQUIREMENTS_FIELD_DESCRIPTIONS,
  SEMANTIC_PLAN_FIELD_DESCRIPTIONS,
  type FieldDescriptions,
} from './fieldDescriptions.ts';

type JsonSchema = Record<string, unknown>;

/** Records of a pack are published by the pack's own workflows. */
export const PLANNED_OPERATION_TYPES = SemanticOperationTypeSchema.exclude(['emit_records']);

/** Of the others, one needs managed stages, which the planner does not know, and one does not compile. */
const PLANNED_ARCHETYPES = PlanArchetypeSchema.exclude(['evidence_document', 'custom']);

/** Without these: an edit of the owner's, and the id by which the step is known. */
export const revisableFields = (): string[] =>
  Object.keys(SemanticOperationSchema.shape).filter((field) => !FIXED_FIELDS.has(field));

/**
 * Declared below revisableFields, which works because that function reads it only when called. A
 * call while the module is still loading above this line would throw.
 */
const FIXED_FIELDS = new Set(['id', 'inputBindings', 'userEditedFields']);

/** A field under a name that nobody knows would be lost without a word. */
export const ProposedOperationSchema = z.strictObject(SemanticOperationSchema.shape, {
  // Answers an unknown key with the list of valid ones, so that the model can correct itself. For
  // other faults it returns undefined, which leaves zod's own message in place.
  error: ({ code, keys }) =>
    code === 'unrecognized_keys' && Array.isArray(keys)
      ? `${keys.join(', ')}: no such field. The fields are: id, ${revisableFields().join(', ')}`
      : undefined,
});

/**
 * Narrows only what the model is shown; ProposedOperationSchema above still takes the full set of
 * types.
 */
const PlannedOperationSchema = SemanticOperationSchema.extend({ type: PLANNED_OPERATION_TYPES });
const PlannedPlanSchema = SemanticPlanSchema.extend({
  archetype: PLANNED_ARCHETYPES,
  operations: z.array(PlannedOperationSchema),
});

/**
 * Returns the node's own properties, not a copy, and layerDescriptions relies on that when it
 * deletes from them.
 */
const propertiesOf = (node: unknown): JsonSchema =>
  isRecord(node) && isRecord(node.properties) ? node.properties : {};

/**
 * Gives the fixed kind of an object branch, or undefined if the branch is no object or its kind is
 * not a constant.
 */
function kindOf(branch: unknown): unknown {
  const { kind } = propertiesOf(branch);
  return isRecord(branch) && branch.type === 'object' && isRecord(kind) ? kind.const : undefined;
}

/**
 * One branch without a fixed text as its kind is enough to leave the union as it is.
 */
const isDiscriminatedKindUnion = (branches: unknown): branches is unknown[] =>
  Array.isArray(branches) && branches.length >= 2 && branches.every((one) => typeof kindOf(one) === 'string');

/** Models fill one flat object more reliably than a union, and not every vendor takes a union. */
function flattenKindUnion(branches: unknown[]): JsonSchema {
  // If two branches share a field name, the later branch's version is kept. Only the kind stays
  // required: a union of "manual" and "schedule" with a cron becomes a kind with two choices and
  // an optional cron, and which fields go together is left to the validator.
  const others = branches
    .flatMap((branch) => Object.entries(propertiesOf(branch)))
    .filter(([name]) => name !== 'kind')
    .map(([name, property]) => [name, transform(property)]);
  const kind = { type: 'string', enum: branches.map(kindOf) };
  return { type: 'object', required: ['kind'], properties: { kind, ...Object.fromEntries(others) } };
}

/**
 * Works on a copy of each node it visits, so the schema passed in keeps its defaults and its
 * required lists.
 */
function transform(given: unknown): unknown {
  if (!isRecord(given)) return given;
  if (isDiscriminatedKindUnion(given.oneOf)) return flattenKindUnion(given.oneOf);
  const node = { ...given };
  if (isRecord(node.properties)) {
    // What has a default is optional for the model; the validator supplies it.
    const defaulted = new Set<unknown>();
    const properties = Object.entries(node.properties).map(([name, original]) => {
      // The child is transformed before its default is looked at, so nested defaults are gone as
      // well.
      const property = transform(original);
      if (!isRecord(property) || !('default' in property)) return [name, property];
      const { default: _default, ...rest } = property;
      defaulted.add(name);
      return [name, rest];
    });
    node.properties = Object.fromEntries(properties);
    // A field with a default can still be listed as required. With required "type" and "limit" and
    // a default on "limit", only "type" remains, and a list that ends up empty is removed.
    const required = Array.isArray(node.required) ? node.required.filter((name) => !defaulted.has(name)) : [];
    if (required.length > 0) node.required = required;
    else delete node.required;
  }
  if (isRecord(node.items)) node.items = transform(node.items);
  // Unions that are not split by kind stay, but their branches are transformed one by one.
  for (const list of ['oneOf', 'anyOf', 'allOf']) {
    if (Array.isArray(node[list])) node[list] = node[list].map(transform);
  }
  return node;
}

/**
 * The table is keyed by dotted paths, with "items" for the elements of a list, as in
 * "operations.items.goal".
 */
function layerDescriptions(node: JsonSchema, path: string, table: FieldDescriptions): void {
  const below = (key: string) => (path ? `${path}.${key}` : key);
  const properties = propertiesOf(node);
  for (const [key, property] of Object.entries(properties)) {
    const description = table[below(key)];
    // Null in the table hides the field, while a missing entry merely adds no text. The name must
    // leave the required list as well, or the model would be asked for a field it is not shown.
    if (description === null) {
      delete properties[key];
      if (Array.isArray(node.required)) node.required = node.required.filter((name) => name !== key);
      continue;
    }
    if (!isRecord(property)) continue;
    // A description from the schema itself wins over the table's.
    if (description) property.description ??= description;
    layerDescriptions(property, below(key), table);
  }
  if (isRecord(node.items)) layerDescriptions(node.items, below('items'), table);
}

function postProcess(schema: z.ZodType, descriptions: FieldDescriptions): JsonSchema {
  // Flattening comes first, because the paths of the table are looked up in the flattened shape,
  // where a field such as cadence.humanLabel sits directly under its parent.
  const root = transform(toolSchemaOf(schema)) as JsonSchema;
  // The root has no name, so its text stands under the empty key.
  if (descriptions['']) root.description ??= descriptions[''];
  layerDescriptions(root, '', descriptions);
  return root;
}

let cachedRequirementsSchema: JsonSchema | undefined;
let cachedSemanticPlanSchema: JsonSchema | undefined;
let cachedSemanticOperationSchema: JsonSchema | undefined;

export const getRequirementsJsonSchema = (): JsonSchema =>
  (cachedRequirementsSchema ??= postProcess(AuthoringRequirementsSchema, REQUIREMENTS_FIELD_DESCRIPTIONS));

export const getSemanticPlanJsonSchema = (): JsonSchema =>
  (cachedSemanticPlanSchema ??= postProcess(PlannedPlanSchema, SEMANTIC_PLAN_FIELD_DESCRIPTIONS));

/**
 * Here the paths start at the operation itself, so its goal is looked up as "goal".
 */
export const getSemanticOperationJsonSchema = (): JsonSchema =>
  (cachedSemanticOperationSchema ??= postProcess(PlannedOperationSchema, SEMANTIC_PLAN_FIELD_DESCRIPTIONS));
