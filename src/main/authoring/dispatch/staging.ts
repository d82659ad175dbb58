/*
 * Edits a plan so that fetched records pass through a staging step, and keeps the collection names
 * of writer and readers in agreement. insertStagingForFetch adds the step and returns its id,
 * collection and list field; rewireConsumers needs these, with the plan that came along, to move
 * later readers onto a query step. alignStagingCollection renames the collection of a staging step
 * already in the plan, and inferTargetCollection can supply the name for it. The given plan is not
 * changed in place: a change comes back as a new plan, and insert and align return undefined where
 * there is nothing to do.
 */
import {
  FIELD_ALIASES,
  getOutputFieldNames,
  isArtifactStep,
  STAGING_CONSUMER_TOOLS,
  staticText,
  type CatalogTool,
} from '#main/plans/index.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

/**
 * Words of one or two letters are not listed, because deriveCollectionName drops them by length.
 */
const STOP_WORDS: ReadonlySet<string> = new Set(
  'the and for from with that this each all any new latest recent find fetch search get list look into about'.split(
    ' ',
  ),
);
/**
 * The order is the precedence: a tool that outputs both `id` and `url` gets `url`, unless it
 * declares a recordIdentity.
 */
const KEY_FIELDS = ['url', 'id', 'link', 'href', 'key', 'slug'];
const MAX_STAGED_FIELDS = 20;

const isStage = ({ toolName }: PhysicalStep): boolean => toolName === 'stage_record';

const collectionReadBy = (step: PhysicalStep): string | undefined =>
  STAGING_CONSUMER_TOOLS.has(step.toolName ?? '') ? staticText(step, 'collection') : undefined;

/**
 * An empty outputKey counts as none, so it cannot become a collection name.
 */
const judgmentKey = ({ stepType, outputKey }: PhysicalStep): string | undefined =>
  (stepType === 'judgment' && outputKey) || undefined;

const indexOf = ({ steps }: PhysicalPlan, stepId: string): number =>
  steps.findIndex(({ id }) => id === stepId);

/**
 * For an unknown id the index is -1, the slice starts at 0 and the whole plan comes back.
 */
const stepsAfter = (plan: PhysicalPlan, stepId: string): PhysicalStep[] =>
  plan.steps.slice(indexOf(plan, stepId) + 1);

/** The first later step that reads from the fetch or writes a document; -1 without one. */
function findDownstreamConsumerIndex(plan: PhysicalPlan, fetchStepId: string): number {
  const fetchIndex = indexOf(plan, fetchStepId);
  return plan.steps.findIndex(
    (step, index) =>
      index > fetchIndex &&
      (isArtifactStep(step) || step.inputSources?.some(({ fromStepId }) => fromStepId === fetchStepId)),
  );
}

function inferCollectionFromConsumers(plan: PhysicalPlan, fetchStepId: string): string | undefined {
  const later = stepsAfter(plan, fetchStepId);
  // A collection that a later consumer names outright wins over judgment keys, wherever the steps
  // stand. A judgment key counts only when it is the sole one: with `leads` and `risks` neither is
  // preferred, and the caller derives a name from the fetch.
  const keys = later.flatMap((step) => judgmentKey(step) ?? []);
  return later.map(collectionReadBy).find(Boolean) ?? (keys.length === 1 ? keys[0] : undefined);
}

function deriveCollectionName({ outputKey, goal, toolName }: PhysicalStep): string {
  // `job_posts` is taken as it is; `jobPosts` fails the pattern and the goal decides.
  if (outputKey && /^[a-z][a-z0-9_]*$/.test(outputKey)) return outputKey;
  const words = goal
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length > 2 && !STOP_WORDS.has(word));
  // "Find the latest job postings" leaves `job` and `postings`, which gives `job_postings`.
  if (words.length > 0) return words.slice(-2).join('_');
  // Reached when the goal has no usable word: `web.search` becomes `web_search_records`.
  return toolName ? `${toolName.replaceAll(/\W/g, '_').toLowerCase()}_records` : 'records';
}

function deriveKeyTemplate(fetchStepId: string, tool: CatalogTool | undefined): string {
  const outputs = getOutputFieldNames(tool);
  const field = tool?.recordIdentity?.[0] ?? KEY_FIELDS.find((name) => outputs.has(name)) ?? 'id';
  return `{{${fetchStepId}.${field}}}`;
}

function deriveFieldsTemplate(fetchStepId: string, tool: CatalogTool | undefined): Record<string, string> {
  const names = [...getOutputFieldNames(tool)].slice(0, MAX_STAGED_FIELDS);
  return Object.fromEntries(names.map((name) => [name, `{{${fetchStepId}.${name}}}`]));
}

/** Not every fetch calls its list `results`. */
function listFieldOf(tool: CatalogTool | undefined): string {
  const outputs = getOutputFieldNames(tool);
  // `results` itself is tried before its aliases, and is also the fallback, so the wire has a
  // field name in either case.
  return ['results', ...(FIELD_ALIASES.get('results') ?? [])].find((name) => outputs.has(name)) ?? 'results';
}

/** Puts a staging step right after the fetch. The later steps still read from the fetch. */
export function insertStagingForFetch({
  plan,
  fetchStepId,
  fetchToolDef,
  collection: given,
}: {
  plan: PhysicalPlan;
  fetchStepId: string;
  fetchToolDef?: CatalogTool | undefined;
  collection?: string;
}) {
  const fetchIndex = indexOf(plan, fetchStepId);
  const fetch = plan.steps[fetchIndex];
  const consumerIndex = findDownstreamConsumerIndex(plan, fetchStepId);
  const insertedStepId = `stage_${fetchStepId}`;
  // A missing fetch has index -1 and thus no step. The check of the inserted id makes a second
  // call for the same fetch do nothing.
  if (!fetch || consumerIndex < 0 || indexOf(plan, insertedStepId) >= 0) return undefined;
  // The first consumer may be the staging step itself.
  if (plan.steps.slice(fetchIndex + 1, consumerIndex + 1).some(isStage)) return undefined;
  // `??` passes over null and undefined only, so a blank `given` is not replaced by an inferred
  // name: it trims to nothing and ends the call.
  const collection = (
    given ??
    inferCollectionFromConsumers(plan, fetchStepId) ??
    deriveCollectionName(fetch)
  ).trim();
  if (!collection) return undefined;

  const fromField = listFieldOf(fetchToolDef);
  const spoken = collection.replaceAll('_', ' ');
  const stage: PhysicalStep = {
    id: insertedStepId,
    goal: `Stage each ${spoken} record before downstream steps consume it.`,
    actionType: 'create',
    stepType: 'tool_call',
    toolName: 'stage_record',
    toolTier: 'builtin',
    riskLevel: 'low',
    approvalRequired: false,
    optional: false,
    staticInputs: {
      collection,
      key: deriveKeyTemplate(fetchStepId, fetchToolDef),
      fields: deriveFieldsTemplate(fetchStepId, fetchToolDef),
    },
    inputSources: [{ fromStepId: fetchStepId, fromField, toField: '_source' }],
    successCriteria: [],
    rationale:
      'Auto-inserted by the compile agent to satisfy the data-staging invariant — every fetch must flow through stage_record before an artifact is written.',
  };
  return {
    plan: { ...plan, steps: plan.steps.toSpliced(fetchIndex + 1, 0, stage) },
    insertedStepId,
    collection,
    fromField,
    actionVerb: `Added a step to remember each ${spoken} before writing the report.`,
  };
}

/** A staging step hands on no records, so those who read the fetch's get a step that reads them back. */
export function rewireConsumers(
  plan: PhysicalPlan,
  fetchStepId: string,
  {
    insertedStepId,
    collection,
    fromField,
  }: { insertedStepId: string; collection: string; fromField: string },
): { plan: PhysicalPlan; rewired: string[] } {
  const queryId = `query_${fetchStepId}`;
  const rewired = new Set<string>();
  // Only wires that carry the list field move; one that reads, say, `total` stays on the fetch.
  // Staging steps keep their wires, since the query can return only what they have stored.
  const steps = plan.steps.map((step) => {
    const inputSources = step.inputSources?.map((wire) => {
      if (isStage(step) || wire.fromStepId !== fetchStepId || wire.fromField !== fromField) return wire;
      rewired.add(step.id);
      return { ...wire, fromStepId: queryId, fromField: 'records' };
    });
    // The inner map has filled the set for this step by now, so this test must come after it.
    return rewired.has(step.id) ? { ...step, inputSources } : step;
  });
  if (rewired.size === 0 || indexOf(plan, queryId) >= 0) return { plan, rewired: [] };
  // It has no inputSources, so dependsOn alone puts it after the staging step. Its outputKey is
  // the `records` that the moved wires name.
  const query: PhysicalStep = {
    id: queryId,
    goal: `Read all staged ${collection.replaceAll('_', ' ')} for this run`,
    actionType: 'query',
    stepType: 'tool_call',
    toolName: 'query_records',
    toolTier: 'builtin',
    riskLevel: 'low',
    approvalRequired: false,
    staticInputs: { collection },
    dependsOn: [insertedStepId],
    outputKey: 'records',
    successCriteria: [],
  };
  // `steps` has the order and length of plan.steps, so an index found in the plan fits it. The
  // staging step must be in the plan: an index of -1 would put the query first.
  return {
    plan: { ...plan, steps: steps.toSpliced(indexOf(plan, insertedStepId) + 1, 0, query) },
    rewired: [...rewired],
  };
}

/** The collection that the next reader after the staging step expects. */
export const inferTargetCollection = (plan: PhysicalPlan, stageStepId: string): string | undefined =>
  stepsAfter(plan, stageStepId)
    .map((step) => collectionReadBy(step) ?? judgmentKey(step))
    .find(Boolean);

export function alignStagingCollection({
  plan,
  stageStepId,
  targetCollection,
}: {
  plan: PhysicalPlan;
  stageStepId: string;
  targetCollection: string;
}) {
  const stageIndex = indexOf(plan, stageStepId);
  const stage = plan.steps[stageIndex];
  const oldCollection = stage && isStage(stage) ? staticText(stage, 'collection') : undefined;
  const newCollection = targetCollection.trim();
  if (!oldCollection || !newCollection || oldCollection === newCollection) return undefined;

  let cascadeCount = 0;
  const steps = plan.steps.map((step, index) => {
    // Steps before the staging step, and later ones on another collection, keep their names. With
    // `jobs` renamed to `leads`, one later query of `jobs` gives a cascadeCount of 1; the staging
    // step itself is not counted.
    const reads = index > stageIndex && collectionReadBy(step) === oldCollection;
    const names = index > stageIndex && judgmentKey(step) === oldCollection;
    cascadeCount += Number(reads) + Number(names);
    return {
      ...step,
      ...((reads || step === stage) && { staticInputs: { ...step.staticInputs, collection: newCollection } }),
      ...(names && { outputKey: newCollection }),
    };
  });
  const actionVerb = 'Linked staging to the right downstream query.';
  return { plan: { ...plan, steps }, oldCollection, newCollection, cascadeCount, actionVerb };
}
