/*
 * Builds the physical steps of a record pipeline and hands them back without adding them to a
 * plan. A builder takes an operation, or an id and goal made up from the collection, and mostly
 * the output of the step before. The collection ties the steps together: staging, querying,
 * emitting and verifying go by its name, filtering and marking by its stream, and its identity
 * field is the key throughout. The output keys set here are the names by which later steps are
 * wired to earlier ones, so a change to one has to be followed wherever it is read.
 */
import { JUDGMENT_WRITER } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import { getRequiredInputFields, readFields, sourcePolicyOf } from '../toolSchemas.ts';
import type { StepOutput } from './binder.ts';
import type { CollectionInfo } from './collection.ts';
import {
  agentStep,
  answerNamed,
  CRITERIA,
  toolCallStep,
  usingTool,
  wire,
  wiredFrom,
  withPlannerIntent,
} from './stepParts.ts';
import { searchToolQueryField } from './toolPools.ts';

/**
 * The builders below default it to an empty list, which then means that no fields were declared.
 */
type FieldShape = NonNullable<AuthoringRequirements['entity']>['fieldShape'];

/** Every other type of field is a text. */
const JSON_TYPES: ReadonlySet<string> = new Set(['number', 'integer', 'boolean', 'array', 'object']);

/** Arguments that the tool does not declare are left out, and asked about. */
export function buildSearchStaticInputs(op: SemanticOperation, tool: CatalogTool): Record<string, unknown> {
  const queryField = searchToolQueryField(tool);
  // A blank query counts as none. The goal stands in for it only where the tool requires the
  // field, so a tool with an optional query is called without one.
  const query = op.query?.trim() || (queryField && getRequiredInputFields(tool).has(queryField) && op.goal);
  const declared = readFields(tool.inputSchema);
  // An empty schema declares nothing to check against, so then all arguments pass.
  const given = Object.entries(op.toolArgs ?? {}).filter(
    ([name]) => name === queryField || declared.size === 0 || declared.has(name),
  );
  // The order lets `toolArgs` win: with query field `q`, the query `solar` and `toolArgs: { q:
  // 'wind' }`, the tool gets `wind`.
  return { ...(queryField && query && { [queryField]: query }), ...Object.fromEntries(given) };
}

/** A built-in tool's list has the name that it declares. */
function outputFieldOf({ connectionId, outputSchema }: CatalogTool): string {
  // The schema of a connection's tool is not looked at; its list is taken to be `results`. A
  // built-in tool that declares `total` as a number and `items` as an array gives `items`, and one
  // without an array gives `results` too.
  const list = connectionId
    ? undefined
    : readFields(outputSchema)
        .entries()
        .find(([, shape]) => shape === 'array');
  return list?.[0] ?? 'results';
}

/**
 * `outputKey` has to be the name under which the tool returns its list, or the next step would be
 * wired to a field that is not there.
 */
export const buildSearchStep = (
  op: SemanticOperation,
  tool: CatalogTool,
  staticInputs: Record<string, unknown>,
): PhysicalStep =>
  toolCallStep(op, 'search', tool.name, {
    staticInputs,
    outputKey: outputFieldOf(tool),
    onEmpty: op.onEmpty,
  });

/** A fetch whose arguments are only known in the run: the agent writes them, for one record after another. */
export function buildFetchEachStep(
  op: SemanticOperation,
  toolName: string | undefined,
  staticInputs: Record<string, unknown>,
  upstream: StepOutput | undefined,
): PhysicalStep {
  // With an upstream and the tool `fetch_web` the scope begins "Read each of the items using
  // fetch_web". Without an upstream the agent is pointed to the run inputs, and without a tool
  // name that part of the sentence drops out.
  const what = upstream ? 'each of the items' : 'the records that the run inputs name';
  const scope = `Read ${what}${toolName ? ` using ${toolName}` : ''}, and hand on one record for each.`;
  return agentStep(op, 'read', CRITERIA.anything, {
    ...usingTool(toolName),
    staticInputs,
    ...wiredFrom(upstream, 'items'),
    ...answerNamed('results'),
    judgmentScope: withPlannerIntent(scope, op.goal),
    onEmpty: op.onEmpty,
  });
}

/**
 * Shared by the filter and the closing step, because both must use the same stream and key. A
 * record remembered under another key would come up as unseen again.
 */
const seenInputs = ({ streamName, identityField }: CollectionInfo) => ({
  stream: streamName,
  keyField: identityField,
});

/**
 * An empty `changesIn` is left out, so the tool is then given nothing but the stream, the key and
 * the items.
 */
export const buildFilterUnseenStep = (
  op: SemanticOperation,
  upstream: StepOutput | undefined,
  collection: CollectionInfo,
): PhysicalStep =>
  toolCallStep(op, 'query', 'filter_unseen', {
    staticInputs: {
      ...seenInputs(collection),
      ...(collection.changesIn.length > 0 && { changesIn: collection.changesIn }),
    },
    ...wiredFrom(upstream, 'items'),
    outputKey: 'unseen',
    onEmpty: op.onEmpty,
  });

/**
 * No operation of the plan need stand for a merge, so id and goal come from the collection. Three
 * sources are wired as `source0`, `source1` and `source2`, in the order given, and duplicates are
 * told by the identity field.
 */
export function buildMergeRecordsStep(
  sources: readonly StepOutput[],
  { name, identityField }: CollectionInfo,
): PhysicalStep {
  const goal = `Merge ${sources.length} ${name} sources into a single list`;
  return toolCallStep({ id: `merge_${name}`, goal }, 'transform', 'merge_records', {
    staticInputs: { dedupBy: identityField },
    inputSources: sources.map((source, index) => wire(source, `source${index}`)),
    outputKey: 'results',
  });
}

/**
 * Gives a placeholder and not a value: `ofRecord('title')` is the text `{{record.title}}`.
 */
export const ofRecord = (field: string): string => `{{record.${field}}}`;

function buildStageFields(identityField: string, fieldShape: FieldShape = []): Record<string, unknown> {
  const identity = ofRecord(identityField);
  // With no declared fields a record is staged with its identity and a title.
  if (fieldShape.length === 0) return { [identityField]: identity, title: ofRecord('title') };
  const fields = new Map(
    fieldShape.map(({ name, source, examples }) => {
      // A derived field is not copied from the record, so it gets a marker of its own: `score`
      // becomes `{{derived:score}}`. A static field takes its first example as the value, so
      // `currency` with the examples `['EUR']` becomes `EUR`, and a marker only if it has none.
      if (source === 'derived') return [name, `{{derived:${name}}}`];
      return [name, source === 'static' ? (examples?.[0] ?? `{{static:${name}}}`) : ofRecord(name)];
    }),
  );
  // The identity has to be among the fields whatever was declared. A declared field of that name
  // keeps its own entry.
  if (!fields.has(identityField)) fields.set(identityField, identity);
  return Object.fromEntries(fields);
}

/**
 * Stages through `stage_record` with a template of fields, unless another tool is pinned. That one
 * gets no template, only the collection's name if it has an input for it, and the upstream.
 */
export function buildStageRecordStep(
  op: Pick<SemanticOperation, 'id' | 'goal' | 'onEmpty'>,
  upstream: StepOutput | undefined,
  { name, identityField }: CollectionInfo,
  fieldShape: FieldShape,
  pinned?: CatalogTool,
): PhysicalStep {
  if (!pinned || pinned.name === 'stage_record') {
    const fields = buildStageFields(identityField, fieldShape);
    return toolCallStep(op, 'create', 'stage_record', {
      staticInputs: { collection: name, key: ofRecord(identityField), fields },
      ...wiredFrom(upstream, 'results'),
      onEmpty: op.onEmpty,
    });
  }
  // The input that the tool marks as `upstream` is the one to wire, and `items` serves where none
  // is marked.
  const inputs = [...readFields(pinned.inputSchema).keys()];
  return toolCallStep(op, 'create', pinned.name, {
    staticInputs: inputs.includes('collection') ? { collection: name } : {},
    ...wiredFrom(upstream, inputs.find((input) => sourcePolicyOf(pinned, input) === 'upstream') ?? 'items'),
    // Such a tool has the agent add its own fields afterwards, and those calls belong to this step.
    allowedTools: [pinned.name, 'stage_record'],
    optional: false,
    onEmpty: op.onEmpty,
  });
}

/**
 * Stands for no operation of the plan, so its id is made up: `query_tenders` for a collection
 * named `tenders`. The name must be the one that the records were staged under.
 */
export const buildQueryRecordsStep = ({ name }: CollectionInfo): PhysicalStep =>
  toolCallStep(
    { id: `query_${name}`, goal: `Read all staged ${name} for this run` },
    'query',
    'query_records',
    {
      staticInputs: { collection: name },
      outputKey: 'records',
    },
  );

/**
 * The wording carries the condition under which the step is to be skipped, so changing it changes
 * when records are offered again. `none` has no outcome to check and therefore no condition.
 */
const MARK_SEEN_GOALS = {
  delivery: (name: string) =>
    `Only after the message was sent: record the ${name} processed this run so the next run skips them. If the message was not sent (held, skipped or failed), skip this step so they are offered again.`,
  artifact: (name: string) =>
    `Only after the result was saved: record the ${name} processed this run so the next run skips them. If nothing was saved, skip this step so they are offered again.`,
  none: (name: string) => `Record the ${name} processed this run so the next run skips them`,
};

export function buildAutoMarkSeenStep(
  upstream: StepOutput,
  collection: CollectionInfo,
  predecessorId: string | undefined,
  predecessorKind: keyof typeof MARK_SEEN_GOALS,
): PhysicalStep {
  const purpose = {
    id: `mark_${collection.name}_seen`,
    goal: MARK_SEEN_GOALS[predecessorKind](collection.name),
  };
  // Two earlier steps matter here: the records come from the filter, while the moment is set by
  // the step that delivered or saved. `dependsOn` is spread last so that it holds over whatever
  // the wiring may set.
  return toolCallStep(purpose, 'update', 'mark_seen', {
    title: 'Remember what was handled',
    staticInputs: seenInputs(collection),
    ...wiredFrom(upstream, 'items'),
    ...(predecessorId && { dependsOn: [predecessorId] }),
  });
}

/** The records that a judgment gives back. Later steps read them by these names, and a model would make up its own. */
export function deriveJudgmentOutputSchema(
  fields: FieldShape = [],
  identityField: string,
): Record<string, unknown> | undefined {
  // Without a schema `buildJudgmentStep` leaves the input out altogether.
  if (fields.length === 0) return undefined;
  const typed = fields.map(({ name, type }) => [name, { type: JSON_TYPES.has(type) ? type : 'string' }]);
  // Only derived fields are demanded, since the judgment makes them itself, while a copied one may
  // be absent from the source. With the identity `url`, a required `price` from the record and a
  // required derived `score`, `required` is `['url', 'score']`. The set below keeps an identity
  // that is itself derived from being listed twice.
  const needed = fields.filter(({ source, required }) => source === 'derived' && required);
  return {
    type: 'array',
    description: 'Each input record returned with the derived fields (e.g. score, rationale) added.',
    items: {
      type: 'object',
      properties: { [identityField]: { type: 'string' }, ...Object.fromEntries(typed) },
      required: [...new Set([identityField, ...needed.map(({ name }) => name)])],
    },
  };
}

/** The inputs are named after their steps, so that the model knows which is which. */
export const buildJudgmentStep = (
  op: SemanticOperation,
  upstreams: readonly StepOutput[],
  outputSchema?: Record<string, unknown>,
  collection?: string,
): PhysicalStep =>
  toolCallStep(op, 'transform', 'llm_judgment', {
    staticInputs: {
      goal: op.goal,
      ...(outputSchema && { outputSchema }),
      ...(collection && { collection }),
      // The owner signs what it writes.
      ...(op.type === 'draft_message' && { model: JUDGMENT_WRITER }),
    },
    inputSources: upstreams.map((upstream) => wire(upstream, `inputs.${upstream.id}`)),
    outputKey: 'results',
    ...(op.onEmpty !== 'continue' && { onEmpty: op.onEmpty }),
  });

export function buildEmitRecordsStep(
  op: SemanticOperation,
  { output: { destination } }: AuthoringRequirements,
  { name, streamName }: CollectionInfo,
): PhysicalStep {
  // The operation's arguments go before the destination in the requirements, each on its own: a
  // plan may name the pack and take the record type from the destination.
  const args = op.toolArgs ?? {};
  const packId = typeof args.packId === 'string' ? args.packId : destination.packId;
  const recordType = typeof args.recordType === 'string' ? args.recordType : destination.recordType;
  // With `{ minScore: 70 }` alone `where` is left out, and with neither argument it is `{}`.
  // `emitAs` needs both halves, so a pack without a record type is not passed on.
  return toolCallStep(op, 'create', 'finalize_records', {
    staticInputs: {
      collection: name,
      ...(typeof args.minScore === 'number' && { minScore: args.minScore }),
      promoteToSeenStream: streamName,
      ...((isRecord(args.where) || args.minScore === undefined) && { where: args.where ?? {} }),
      ...(packId && recordType && { emitAs: { packId, recordType } }),
    },
    optional: false,
    outputKey: 'finalized',
  });
}

/**
 * No upstream is wired in: the collection's name is all that the tool is given to find the
 * records.
 */
export const buildVerifyRecordsStep = (op: SemanticOperation, { name }: CollectionInfo): PhysicalStep =>
  toolCallStep(op, 'verify', 'verify_records', {
    staticInputs: { collection: name },
    optional: false,
    outputKey: 'verified',
  });
