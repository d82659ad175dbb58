/*
 * Turns a catalog tool, or a step that needs no tool, into a definition of what it takes, gives
 * and does, with a hash that shows when this contract moves. `definitionForStep` chooses: a named
 * tool is looked up and handed to `definitionFromTool`, while judgments and approvals get one of
 * two fixed definitions. `buildInputPorts` and `buildOutputPorts` feed both the definition and the
 * hash, so a change in the names, order or required flags they give also moves the hashes.
 */
import { createHash } from 'node:crypto';
import { looksSensitive } from '#main/connections/index.ts';
import type { PermissionCategory } from '#main/tools/index.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { WesActionType } from '#shared/schemas/planVocabulary.ts';
import type { FieldSourcePolicy, SideEffectType } from '#shared/schemas/toolContract.ts';
import type { CatalogTool, ToolCatalog } from './context/toolCatalog.ts';
import { isConsequentialField } from './rules/fieldRules.ts';
import { getRequiredInputFields, propertiesOf, readFields, sourcePolicyOf } from './toolSchemas.ts';

export interface InputPort {
  name: string;
  schema: Record<string, unknown>;
  required: boolean;
  sourcePolicy?: FieldSourcePolicy;
  sensitive: boolean;
  /** It decides whom or what a call reaches. */
  consequential: boolean;
}

export interface OutputPort {
  name: string;
  /**
   * `many` is for a field whose shape is `array`; one whose type can't be read counts as `one`.
   */
  cardinality: 'one' | 'many';
}

/** What a compiled step can be pinned to. */
export interface StepDefinition {
  definitionId: string;
  version: string;
  /** Changes when the tool takes, gives or does something else. */
  contractHash: string;
  kind: 'tool_call' | 'judgment' | 'approval';
  actionTypes: WesActionType[];
  capabilityTags: string[];
  toolRef?: string;
  inputs: InputPort[];
  outputs: OutputPort[];
  safety: {
    sideEffectClass?: SideEffectType;
    permissionCategory?: PermissionCategory;
    /**
     * Absent while the tool declares no reliability, which is not the same as `false`.
     */
    idempotent?: boolean;
    reasonCodes: string[];
  };
  /**
   * A tool that doesn't say is recorded as `unknown` here, although `hasTrustedSchema` takes the
   * same silence for `declared`.
   */
  schemaConfidence: NonNullable<CatalogTool['schemaConfidence']>;
}

const VERSION = '1.0.0';
/**
 * Keeps 64 of the 160 bits of a SHA-1. Another length would change each stored hash.
 */
const HASH_DIGITS = 16;

/**
 * Runs once per kind when the module loads. Steps then share the two results, so a caller that
 * altered one would alter it for later steps too.
 */
const withoutTool = (
  kind: 'judgment' | 'approval',
  contractHash: string,
  actionTypes: WesActionType[],
): StepDefinition => ({
  definitionId: `builtin:${kind}`,
  version: VERSION,
  contractHash,
  kind,
  actionTypes,
  capabilityTags: [],
  inputs: [],
  outputs: [],
  safety: { reasonCodes: [] },
  schemaConfidence: 'declared',
});

/** They have no contract that could change, so their hashes are fixed. */
export const NON_TOOL_DEFINITIONS = {
  judgment: withoutTool('judgment', '0000000000000001', []),
  approval: withoutTool('approval', '0000000000000002', ['approve']),
};

/**
 * Ports follow the properties of the schema: a name that is in its `required` list but has no
 * property gets no port.
 */
export function buildInputPorts(tool: CatalogTool): InputPort[] {
  const required = getRequiredInputFields(tool);
  return propertiesOf(tool.inputSchema).map(([name, schema]) => {
    const sourcePolicy = sourcePolicyOf(tool, name);
    return {
      name,
      schema,
      required: required.has(name),
      ...(sourcePolicy && { sourcePolicy }),
      sensitive: looksSensitive(name),
      consequential: isConsequentialField(name),
    };
  });
}

const buildOutputPorts = (tool: CatalogTool): OutputPort[] =>
  Array.from(readFields(tool.outputSchema), ([name, shape]) => ({
    name,
    cardinality: shape === 'array' ? 'many' : 'one',
  }));

/**
 * Covers what wiring depends on and no prose, so that rewording a description never outdates a plan. Stored
 * plans hold these hashes: any change of the material, even of its order, shows all of them as drifted.
 */
export function computeContractHash(tool: CatalogTool): string {
  // An absent value is written as `null`, since `JSON.stringify` would drop an `undefined` key. Of
  // an input's schema only the top-level `type` counts, so a changed enum leaves the hash alone.
  // An output adds its name and cardinality: turning from string to number keeps the hash, turning
  // into an array moves it.
  const material = {
    name: tool.name,
    inputs: buildInputPorts(tool).map(({ name, required, schema }) => ({
      name,
      required,
      type: schema.type ?? null,
    })),
    outputs: buildOutputPorts(tool),
    sideEffects: tool.sideEffects ?? null,
    permissionCategory: tool.permissionCategory ?? null,
    reliability: tool.reliability ?? null,
    schemaConfidence: tool.schemaConfidence ?? null,
  };
  return createHash('sha1').update(JSON.stringify(material)).digest('hex').slice(0, HASH_DIGITS);
}

/**
 * Where a trait is missing, `&&` leaves its falsy left side in the list, and the filter drops it.
 * A tool with nothing but the domain `mail` is tagged `['domain:mail']`.
 */
const textsAmong = (...values: unknown[]): string[] => values.filter((value) => typeof value === 'string');

/**
 * Optional safety keys are spread in only where the tool declares them. Any declared reliability
 * other than `non_idempotent` counts as idempotent.
 */
export function definitionFromTool(tool: CatalogTool): StepDefinition {
  const { name, curationTier, domain, sideEffects, permissionCategory, reliability } = tool;
  return {
    definitionId: `tool:${name}`,
    version: VERSION,
    contractHash: computeContractHash(tool),
    kind: 'tool_call',
    actionTypes: [],
    capabilityTags: textsAmong(
      tool.producesExternalRecords && 'produces_records',
      curationTier ? `curation:${curationTier}` : undefined,
      domain ? `domain:${domain}` : undefined,
    ),
    toolRef: name,
    inputs: buildInputPorts(tool),
    outputs: buildOutputPorts(tool),
    safety: {
      ...(sideEffects && { sideEffectClass: sideEffects }),
      ...(permissionCategory && { permissionCategory }),
      ...(reliability && { idempotent: reliability !== 'non_idempotent' }),
      reasonCodes: textsAmong(
        sideEffects && `side_effects:${sideEffects}`,
        reliability && `reliability:${reliability}`,
      ),
    },
    schemaConfidence: tool.schemaConfidence ?? 'unknown',
  };
}

/** None for a step whose tool is missing, even if an agent could do without it. */
export function definitionForStep(
  { toolName, stepType, actionType }: Pick<PhysicalStep, 'toolName' | 'stepType' | 'actionType'>,
  availableTools: ToolCatalog,
): StepDefinition | undefined {
  // The tool name is tested before the step type, so a judgment that names a tool gets that tool's
  // definition and does not fall back to the built-in one.
  if (toolName) {
    const tool = availableTools.get(toolName);
    return tool && definitionFromTool(tool);
  }
  if (stepType === 'judgment') return NON_TOOL_DEFINITIONS.judgment;
  return actionType === 'approve' ? NON_TOOL_DEFINITIONS.approval : undefined;
}
