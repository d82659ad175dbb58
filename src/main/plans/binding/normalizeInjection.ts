/*
 * Adds a normalising operation where a bound tool does not give records in the schema that the
 * entity names. The tools must therefore be chosen before this runs, keyed by operation id. Each
 * operation is either left alone, with or without a decision that says why, or followed by a new
 * one that depends on it. The plan that is passed in is not changed, and the caller has to
 * redirect later reads with the returned map.
 */
import type { z } from 'zod';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { ObservationEvidence } from '#shared/schemas/observationEvidence.ts';
import { RfpRecordSchema } from '#shared/schemas/rfpRecord.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import type { Observations } from '../validation/invariantContext.ts';
import { toolDecision } from './selectTool.ts';

/** The schemas that an entity can name, each with what a model needs to know to fill it. */
const RECORD_SCHEMAS: ReadonlyMap<string, { schema: z.ZodType; description: string }> = new Map([
  [
    'RfpRecord',
    {
      schema: RfpRecordSchema,
      description:
        "An RfpRecord is one public solicitation: sourceId (the site or service), externalId (the source's own key, else the url), title and url, and where stated agency, type, solicitationNumber, postedDate and responseDeadline (ISO 8601), naicsCodes, pscCodes, setAside, summary, estimatedValue (US dollars), locations, attachmentUrls and contactEmail.",
    },
  ],
]);

/**
 * Only a confident observation counts, and every required field must have been seen by name. The
 * types of the values are not compared.
 */
function observationCoversSchema(
  observation: Pick<ObservationEvidence, 'confidence' | 'fields'> | undefined,
  schema: z.ZodType,
): boolean {
  if (observation?.confidence !== 'confident') return false;
  // Parsing an empty object makes the schema report its missing required fields, and `path[0]` is
  // the name of each. A schema that requires `title` and `url` gives those two, so the list
  // follows the schema by itself.
  const required = schema.safeParse({}).error?.issues.map(({ path }) => path[0]) ?? [];
  // Without the length test, `every` would accept any observation for a schema that reports no
  // required field.
  return (
    required.length > 0 && required.every((field) => observation.fields.some(({ name }) => name === field))
  );
}

/**
 * Keeps the sources and entity type of the operation it follows, insists on no tool, and lets the
 * run go on when nothing was found.
 */
const synthesizeNormalizeOp = (
  id: string,
  upstream: SemanticOperation,
  schemaName: string,
  description: string,
): SemanticOperation => ({
  id,
  type: 'normalize_records',
  title: `Normalize → ${schemaName}`,
  goal: `Extract one ${schemaName} per item from the upstream ${upstream.type} result. ${description} Drop items where required fields (url, title) cannot be extracted. Leave optional date / amount fields null when not present in the source — never invent values.`,
  inferredTools: [],
  sourceRefs: [...upstream.sourceRefs],
  ...(upstream.entityType && { entityType: upstream.entityType }),
  dependsOn: [upstream.id],
  constraints: [],
  unresolvedSlots: [],
  outputContract: { produces: 'records', recordShape: 'entity.fieldShape' },
  onEmpty: 'continue',
});

/**
 * Puts a normalising operation behind every search or fetch whose tool gives another shape than the entity
 * declares. Later operations still name the search: `injectedIds` says where to read instead.
 */
export function injectNormalizeSteps(
  plan: SemanticPlan,
  { entity }: AuthoringRequirements,
  toolsByOperation: ReadonlyMap<string, CatalogTool>,
  observations?: Observations,
): { plan: SemanticPlan; decisions: CompileDecision[]; injectedIds: Map<string, string> } {
  const decisions: CompileDecision[] = [];
  const injectedIds = new Map<string, string>();
  const name = entity?.schemaRef ?? '';
  const registered = RECORD_SCHEMAS.get(name);
  // An entity without a schema, or with one that is not registered, gets its plan back untouched.
  if (!registered) return { plan, decisions, injectedIds };

  // Operations that the planner has already put a normalising one behind, so that none gets a
  // second.
  const normalized = new Set(
    plan.operations.flatMap((op) => (op.type === 'normalize_records' ? op.dependsOn : [])),
  );
  const operations = plan.operations.flatMap((op) => {
    const tool = toolsByOperation.get(op.id);
    if (!tool || tool.outputSchemaRef === name) return op;
    // Tested before `normalized`, so the decision is recorded even where the planner has a
    // normalising operation of its own.
    if (observationCoversSchema(observations?.get(op.id), registered.schema)) {
      const detail = `Skipped normalize_records for ${op.id} (${tool.name}): the step was run and its observed output already carries every required ${name} field. Grounded rebind — the tool's real shape conforms, so no normalization is needed.`;
      decisions.push(toolDecision(op.id, detail, true));
      return op;
    }
    if (normalized.has(op.id)) return op;
    const id = `${op.id}__normalize`;
    // For an operation `search`, the new id is `search__normalize` and the map leads from the
    // first to the second.
    injectedIds.set(op.id, id);
    decisions.push(
      toolDecision(
        id,
        `Injected normalize_records "${id}" between ${op.id} (${tool.name}) and the staging step. Bound tool produces ${tool.outputSchemaRef ?? 'free-text snippets'}; playbook declared schema "${name}". The normalize step maps upstream items into ${name} so curated + open-web results merge into one collection. Drop items missing required fields rather than inventing them.`,
      ),
    );
    // The new operation stands directly behind its source, which keeps the list in dependency
    // order there.
    return [op, synthesizeNormalizeOp(id, op, name, registered.description)];
  });
  // With nothing injected the very same plan object comes back, though there may still be
  // decisions about skipped operations.
  return { plan: injectedIds.size > 0 ? { ...plan, operations } : plan, decisions, injectedIds };
}
