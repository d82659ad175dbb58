/*
 * Turns a declared plan about records into physical steps, along with the decisions and questions
 * that came up on the way. The collection is worked out first, then a tool is picked for each
 * retrieval, then normalising operations may be added, and only then are the operations bound one
 * after another. Selection, the record flow and the closing steps share one `binding` object, and
 * a question put there does not stop the rest from being bound. The steps that remember handled
 * records come last, because they hang on whatever step delivered or saved the result.
 */
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import { ancestorsById, inBindingOrder, isRetrieval, note, type Binder, type Binding } from './binder.ts';
import { alignCollectionMentions, buildCollectionInfo } from './collection.ts';
import { injectNormalizeSteps } from './normalizeInjection.ts';
import { RecordFlow } from './recordFlow.ts';
import { bindOperation, type Pipeline } from './recordOperations.ts';
import { buildAutoMarkSeenStep } from './recordSteps.ts';
import { allowingInferredTools, selectRecordTool } from './selectTool.ts';

const OUTPUT_TYPES: ReadonlySet<SemanticOperationType> = new Set([
  'draft_artifact',
  'write_artifact',
  'draft_message',
  'send_message',
  'create_todo',
]);

const NO_ENTITY: CompileQuestion = {
  id: 'entity_type',
  prompt:
    'The plan handles records but does not say of what kind. Declare the entity in the requirements, with its type and the field that identifies a record.',
  target: { field: 'entity' },
  audience: 'planner',
};

/** Without them a known record would never be told of again, whatever happened to it. */
const NO_WATCHED_FIELDS: CompileQuestion = {
  id: 'watched_fields',
  prompt:
    'The plan watches for changes and does not say of what. Name in entity.changesIn the fields whose change is to be told, such as the price, or give [] when only new records matter.',
  target: { field: 'entity.changesIn' },
  audience: 'planner',
};

/** Finds records, drops those of earlier runs, judges the rest and makes a document, a message or cards of them. */
export const recordPipelineBinder: Binder = {
  bind(declared, requirements, context) {
    const collection = buildCollectionInfo(declared, requirements);
    // The collection gives later steps their name and key field, so without one the binding ends
    // here with a single question.
    if (!collection) return { steps: [], decisions: [], questions: [NO_ENTITY] };
    // An absent `changesIn` leaves the matter open, while an empty list is an answer. The question
    // is put in strict mode only, and binding goes on either way.
    const isOpen =
      declared.archetype === 'monitoring_watcher' &&
      requirements.entity?.changesIn === undefined &&
      declared.operations.some(({ type }) => type === 'filter_unseen');
    const questions = isOpen && context.strict ? [NO_WATCHED_FIELDS] : [];
    const binding: Binding = { steps: [], decisions: [], questions };
    const { availableTools, availableMcpToolNames, health, observations } = context;

    // Keyed by operation id. A retrieval without a usable tool has no entry, and its question is
    // in the binding instead.
    const tools = new Map<string, CatalogTool>();
    for (const op of declared.operations.filter(isRetrieval)) {
      const options = { outputSchemaRef: requirements.entity?.schemaRef, health };
      const entityType = op.entityType ?? collection.entityType;
      const selection = selectRecordTool(
        { ...op, entityType },
        requirements.sources,
        availableTools,
        options,
      );
      const tool = note(selection, binding, context);
      if (tool) tools.set(op.id, tool);
    }
    // Needs the tools chosen above. From here on `plan` replaces `declared`, since it holds the
    // added operations as well.
    const { plan, decisions, injectedIds } = injectNormalizeSteps(
      declared,
      requirements,
      tools,
      observations,
    );
    binding.decisions.push(...decisions);

    const isTool = (name: string) => availableTools.has(name) || availableMcpToolNames.has(name);
    // If search `s` got the normalising operation `n`, whoever had `dependsOn: ['s']` now has
    // `['n']`. Only `n` itself keeps `s`, or it would wait for itself.
    const operations = readingNormalized(plan, injectedIds).map((op) => ({
      ...op,
      // What a search looks for are the source's own words.
      ...(!isRetrieval(op) && { goal: alignCollectionMentions(op.goal, collection.name, isTool) }),
    }));
    // Computed after the rewiring, so that added operations count as ancestors too.
    const ancestorsOf = ancestorsById(operations);
    const flow = new RecordFlow(binding, operations);
    const pipeline = { requirements, context, collection, operations, ancestorsOf, tools, binding, flow };
    for (const op of publishingFirst(pipeline))
      flow.bind(op, (before) => bindOperation(op, before, pipeline));
    // Looks back over the bound steps for the last send, so it cannot run before the loop has
    // ended.
    closeSeenLoop(pipeline);
    return { ...binding, steps: allowingInferredTools(binding.steps, operations, availableTools) };
  },
};

/** Whoever waited for a search now waits for the operation that normalises its records. */
const readingNormalized = ({ operations }: SemanticPlan, injectedIds: ReadonlyMap<string, string>) =>
  operations.map((op) => ({
    ...op,
    dependsOn: op.dependsOn.map((id) => (injectedIds.get(id) === op.id ? id : (injectedIds.get(id) ?? id))),
  }));

/** A document or a message is made of what was published, unless the plan says that it comes first. */
function publishingFirst({ operations, ancestorsOf }: Pipeline): readonly SemanticOperation[] {
  const emits = operations.filter(({ type }) => type === 'emit_records').map(({ id }) => id);
  // An emit that itself comes after the output is left out, since waiting for it would close a
  // circle. With emit `e` and draft `d`, `d` waits for `e` unless `d` is an ancestor of `e`.
  return inBindingOrder(operations, ({ id, type, dependsOn }) =>
    OUTPUT_TYPES.has(type)
      ? [...dependsOn, ...emits.filter((emit) => !ancestorsOf(emit).has(id))]
      : dependsOn,
  );
}

/** Last of all, so that a run that fails before it offers the same records again. */
function closeSeenLoop({ binding: { steps }, collection, flow }: Pipeline): void {
  if (collection.dedupUnit === 'published_only') return;
  // A send outranks a saved artifact, and that outranks the step that merely comes last. A plan
  // that saves a file and then sends it therefore counts as `delivery`.
  const delivery = steps.findLast(({ actionType }) => actionType === 'send');
  const artifact = steps.findLast(({ allowedTools }) => allowedTools?.includes('output'));
  const predecessor = delivery ?? artifact ?? steps.at(-1);
  const kind = delivery ? 'delivery' : artifact ? 'artifact' : 'none';
  // One closing step for each filter, and none without a filter. `filter` makes its own list
  // first, so steps added meanwhile do not disturb the loop.
  for (const { id } of steps.filter(({ toolName }) => toolName === 'filter_unseen')) {
    flow.addOwn(buildAutoMarkSeenStep({ id, field: 'unseen' }, collection, predecessor?.id, kind));
  }
}
