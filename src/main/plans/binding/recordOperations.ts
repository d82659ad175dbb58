/*
 * Turns each semantic operation of a record pipeline into physical steps. `bindOperation` picks a
 * binder by the operation's type, and the binder reads the feeds, draft and document id that its
 * prerequisites left, adds steps to the shared `RecordFlow` and returns only what it changes.
 * Operations without a binder, and retrievals without a tool, end in `passOver`, which either
 * drops them or asks the planner. The order of the `add` calls matters, since each added step
 * becomes what the next one waits for. The `staged` mark on a feed decides whether later steps
 * take the records by wire or read them from the collection.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { CatalogTool } from '../context/toolCatalog.ts';
import { readFields } from '../toolSchemas.ts';
import { unwiredInputs } from '../validation/dataflowChecks.ts';
import { isRetrieval, note, type Binding, type CompileContext } from './binder.ts';
import type { CollectionInfo } from './collection.ts';
import { buildSendStep, sendApprovalDecision } from './delivery.ts';
import { feedOf, type Feed, type Outcome, type RecordFlow } from './recordFlow.ts';
import { buildArtifactStep, buildSkipConditionPrefix } from './recordOutputSteps.ts';
import {
  buildEmitRecordsStep,
  buildFetchEachStep,
  buildFilterUnseenStep,
  buildJudgmentStep,
  buildQueryRecordsStep,
  buildSearchStaticInputs,
  buildSearchStep,
  buildStageRecordStep,
  buildVerifyRecordsStep,
  deriveJudgmentOutputSchema,
} from './recordSteps.ts';
import { resolveInferredTool, sourcesOf, toolDecision } from './selectTool.ts';
import { buildDraftArtifactStep, buildTodoStep } from './singleRecordSteps.ts';
import { wire, wiredFrom } from './stepParts.ts';

/** One record pipeline while it is bound. */
export interface Pipeline {
  requirements: AuthoringRequirements;
  context: CompileContext;
  collection: CollectionInfo;
  operations: readonly SemanticOperation[];
  ancestorsOf: (id: string) => ReadonlySet<string>;
  /** Of the searches and fetches, by the operation's id. */
  tools: ReadonlyMap<string, CatalogTool>;
  binding: Binding;
  flow: RecordFlow;
}

/**
 * The result has the form that `RecordFlow.bind` spreads over `before`: a key left out is handed
 * on unchanged, so `{}` passes everything through, while `feeds: []` takes the records away.
 */
type Bind = (op: SemanticOperation, before: Outcome, pipeline: Pipeline) => Partial<Outcome>;

/**
 * Looks downstream through the ancestors of the other operations, so the order in which the plan
 * lists them makes no difference.
 */
const isFollowedBy = (
  op: SemanticOperation,
  { operations, ancestorsOf }: Pipeline,
  ...types: SemanticOperationType[]
) => operations.some(({ id, type }) => types.includes(type) && ancestorsOf(id).has(op.id));

/** The filter before the operation that ends the run when it lets nothing through. */
const skipUpstreamOf = (op: SemanticOperation, { operations, ancestorsOf }: Pipeline): string | undefined =>
  operations.findLast(
    ({ id, type, onEmpty }) =>
      type === 'filter_unseen' && onEmpty === 'skip_downstream' && ancestorsOf(op.id).has(id),
  )?.id;

function pinnedTool(op: SemanticOperation, { binding, context }: Pipeline): CatalogTool | undefined {
  // `note` gets the binding as well, so the call can matter even where the tool itself is not
  // used, as in `bindDocument`.
  return note(resolveInferredTool(op, context.availableTools) ?? {}, binding, context);
}

/**
 * Appends to a copy, so wires that the step already has stay in front. Without an output to wire,
 * the step comes back as it is, which lets callers pass a feed or a draft that may be undefined.
 * It serves records and document ids as well as drafts.
 */
const withWire = (step: PhysicalStep, draft: Outcome['draft'], toField: string): PhysicalStep =>
  draft ? { ...step, inputSources: [...(step.inputSources ?? []), wire(draft, toField)] } : step;

/** The fixed inputs of a search or a fetch. A website's address goes where the tool takes one. */
function retrievalInputs(op: SemanticOperation, tool: CatalogTool, { requirements }: Pipeline) {
  // `URL.parse` gives null instead of throwing, so an operation without a web source, or with an
  // address that does not parse, simply gets no site inputs.
  const site = URL.parse(
    sourcesOf(op, requirements.sources).find(({ kind }) => kind === 'web_source')?.url ?? '',
  );
  const takes = readFields(tool.inputSchema);
  return {
    ...(site && takes.has('url') && { url: site.href }),
    ...(site && takes.has('include_domains') && { include_domains: [site.hostname] }),
    ...buildSearchStaticInputs(op, tool),
  };
}

/**
 * Ends in one of three ways: a single tool call, a fetch over each record of a feed, or, without a
 * tool, a fetch of what the owner supplies or `passOver`.
 */
const bindRetrieval: Bind = (op, { feeds }, pipeline) => {
  const { flow, requirements, tools } = pipeline;
  const tool = tools.get(op.id);
  if (!tool) {
    const sources = sourcesOf(op, requirements.sources);
    // The length check is needed because `every` is true for an empty list, and an operation
    // without sources would then count as fed by the owner.
    const isFromOwner = sources.length > 0 && sources.every(({ kind }) => kind === 'user_input');
    if (isFromOwner)
      return { feeds: [feedOf(flow.add(buildFetchEachStep(op, undefined, {}, undefined)), [])] };
    return passOver(op, pipeline);
  }
  const inputs = retrievalInputs(op, tool, pipeline);
  const call = buildSearchStep(op, tool, inputs);
  // A search never reads the feeds of its prerequisites, it only waits for them. Its own feed is
  // therefore made from nothing, and for `b<a` both searches still count as separate sources in a
  // later `keep<a,b`. A fetch is called once only if it has no feed and the fixed inputs leave
  // nothing unwired.
  if (op.type === 'search_records' || (feeds.length === 0 && unwiredInputs(call, tool).length === 0)) {
    return { feeds: [feedOf(flow.add(call), [])] };
  }
  const feed = flow.single(op, feeds);
  // The goal says what to do, and is no argument.
  const fixed = Object.fromEntries(Object.entries(inputs).filter(([, value]) => value !== op.goal));
  const step = flow.add(buildFetchEachStep(op, tool.name, fixed, feed));
  // Even an `exactly` feed becomes `among` here, so that a later judgment or send takes the
  // fetched records by wire and not the collection's in their place. An unstaged feed stays
  // unstaged.
  return { feeds: [feedOf(step, feed ? [feed] : [], feed?.staged && 'among')] };
};

/**
 * The collection still holds what the filter drops, so staged records are only `among` it
 * afterwards. A judgment behind the filter would otherwise read records again that were already
 * seen.
 */
const bindFilter: Bind = (op, { feeds }, { flow, collection }) => {
  const feed = flow.single(op, feeds);
  const step = flow.add(buildFilterUnseenStep(op, feed, collection));
  return { feeds: [feedOf(step, feed ? [feed] : [], feed?.staged && 'among')] };
};

/** The fields of the records at this point. Where changes matter, the filter adds their earlier values. */
function fieldsAt(op: SemanticOperation, { requirements, collection, operations, ancestorsOf }: Pipeline) {
  const declared = requirements.entity?.fieldShape ?? [];
  const { changesIn } = collection;
  if (changesIn.length === 0) return declared;
  // Only a filter upstream of this operation counts, so the same plan can have different fields
  // before and after the filter.
  const isFiltered = operations.some(
    ({ id, type }) => type === 'filter_unseen' && ancestorsOf(op.id).has(id),
  );
  const isDeclared = (name: string) => declared.some((field) => field.name === name);
  const field = (name: string, type: string) =>
    ({ name, type, source: 'extracted', required: false }) as const;
  // With `name` declared and `price` watched, the fields are name and price, and behind a filter
  // name, price and before. A watched field that is declared already is not added twice and keeps
  // its declared type.
  return [
    ...declared,
    ...changesIn.filter((name) => !isDeclared(name)).map((name) => field(name, 'string')),
    ...(isFiltered ? [field('before', 'object')] : []),
  ];
}

const bindStage: Bind = (op, { feeds }, pipeline) => {
  const { flow, collection } = pipeline;
  const feed = flow.single(op, feeds);
  const fields = fieldsAt(op, pipeline);
  flow.add(buildStageRecordStep(op, feed, collection, fields, pinnedTool(op, pipeline)));
  // Hands on the feed that was staged and not the stage step, so later steps still read the
  // records from their producer while they wait for the staging. An `among` mark is kept, because
  // staging again does not remove the other records. Without a feed the step is still added, but
  // no records go on.
  return { feeds: feed ? [{ ...feed, staged: feed.staged ?? 'exactly' }] : [] };
};

/** For a step that reads the collection: stages its records first where the plan has not. */
function staging(op: SemanticOperation, feeds: readonly Feed[], pipeline: Pipeline): Feed[] {
  // Must run before the step that reads the collection is added, since that step then waits for
  // the staging. A feed that is staged in either way is not staged again.
  const { flow, collection } = pipeline;
  const feed = flow.single(op, feeds);
  if (!feed || feed.staged) return feed ? [feed] : [];
  const { name } = collection;
  const own = {
    id: `stage_${name}`,
    goal: `Stage the ${name} found in this run`,
    onEmpty: 'continue',
  } as const;
  // `addOwn` gives the step another id if an operation or an earlier step has this one. The fields
  // are those at the operation that needs the collection, so a filter before it is taken into
  // account.
  flow.addOwn(buildStageRecordStep(own, feed, collection, fieldsAt(op, pipeline)));
  return [{ ...feed, staged: 'exactly' }];
}

/**
 * Gives the name only if the collection can stand in for all the feeds: a single feed that is
 * unstaged or `among` rules it out. The length check keeps an empty list, for which `every` is
 * true, from counting as staged.
 */
const stagedName = (feeds: readonly Feed[], { name }: CollectionInfo): string | undefined =>
  feeds.length > 0 && feeds.every(({ staged }) => staged === 'exactly') ? name : undefined;

/** A model must not vouch for what `verify_records` checks. */
const VERIFIED_FIELDS: ReadonlySet<string> = new Set([
  'verified',
  'verificationLevel',
  'linkStatus',
  'dueDateStatus',
]);

/** The derived fields that this judgment works out. None when it only joins records for a later ranking. */
function judgedFields(op: SemanticOperation, pipeline: Pipeline) {
  if (op.type === 'aggregate' && isFollowedBy(op, pipeline, 'rank_records')) return [];
  // A verify anywhere in the plan counts, whether it comes before or after this judgment.
  const isVerified = pipeline.operations.some(({ type }) => type === 'verify');
  return (pipeline.requirements.entity?.fieldShape ?? []).filter(
    ({ name, source }) => source === 'derived' && !(isVerified && VERIFIED_FIELDS.has(name)),
  );
}

/** By their own fields records are told apart, in the collection by its key. */
function recordSchema(
  op: SemanticOperation,
  judged: ReturnType<typeof judgedFields>,
  isStaged: boolean,
  pipeline: Pipeline,
) {
  const { type } = op;
  const { requirements, collection } = pipeline;
  // What is joined or counted may be of another kind than the records, and a named schema says more than the fields.
  const isOther =
    type === 'aggregate'
      ? judged.length === 0
      : type === 'normalize_records' && requirements.entity?.schemaRef;
  // Without a schema the shape of the answer is left open. An aggregate ahead of a ranking ends
  // here, because `judgedFields` gives it an empty list.
  if (isOther) return undefined;
  // Derived fields enter only through `judged`. With an extracted title, a derived reply and url
  // as identity, a ranking gives back url, title and reply.
  const read = fieldsAt(op, pipeline).filter(({ source }) => source === 'extracted');
  return deriveJudgmentOutputSchema([...read, ...judged], isStaged ? 'key' : collection.identityField);
}

/**
 * Normalizing reads one list and leaves its result unstaged, even if the input was staged, since
 * the new records are not yet in the collection. An aggregate or a ranking takes all its feeds at
 * once, so several sources raise no question here.
 */
const bindJudgment: Bind = (op, { feeds }, pipeline) => {
  const { flow, collection } = pipeline;
  if (op.type === 'normalize_records') {
    const feed = flow.single(op, feeds);
    const inputs = feed ? [feed] : [];
    const step = buildJudgmentStep(op, inputs, recordSchema(op, [], false, pipeline));
    return { feeds: [feedOf(flow.add(step), inputs)] };
  }
  const fields = judgedFields(op, pipeline);
  const collectionName = stagedName(feeds, collection);
  const schema = recordSchema(op, fields, collectionName !== undefined, pipeline);
  const step = buildJudgmentStep(op, feeds, schema, collectionName);
  // Weaker than the test for `collectionName`: `among` is enough here, since these records do have
  // entries to which scores can be saved, though the collection cannot replace them as input.
  const isStaged = feeds.length > 0 && feeds.every(({ staged }) => staged);
  if (!isStaged) return { feeds: [feedOf(flow.add(step), feeds)] };

  // The tool only answers. Unless its scores reach the collection, publishing selects nothing.
  const derived = fields.map(({ name }) => name);
  // A later stage operation would carry the derived fields into the collection itself, so the
  // extra saving is asked for only without one. The step has to be changed before `flow.add`,
  // which may put a copy into the plan.
  if (derived.length > 0 && !isFollowedBy(op, pipeline, 'stage_records')) {
    step.goal += `\nThen save each record's ${derived.join(', ')} with stage_record: collection "${collection.name}", the record's own key, merge true.`;
    step.allowedTools = ['llm_judgment', 'stage_record'];
  }
  return { feeds: [feedOf(flow.add(step), feeds, stagedName(feeds, collection) ? 'exactly' : 'among')] };
};

/**
 * Leaves the records in place and puts the text beside them, so that a later step can take both.
 * An earlier draft goes in as a further input, after the records, and is then replaced by the new
 * one.
 */
const bindDraft: Bind = (op, { feeds, draft }, { flow, collection }) => {
  const feed = flow.single(op, feeds);
  const records = feed ? [feed] : [];
  const inputs = draft ? [...records, draft] : records;
  const { id } = flow.add(buildJudgmentStep(op, inputs, undefined, stagedName(records, collection)));
  return { feeds: records, draft: { id, field: 'results' } };
};

/** `own` is a document that the plan drafts and never saves. */
function bindDocument(
  op: SemanticOperation,
  { feeds, draft }: Outcome,
  pipeline: Pipeline,
  own?: { id: string; goal: string },
): Partial<Outcome> {
  // Takes one of two ways. Unstaged records are wired straight into a draft, which leaves text and
  // no document id; otherwise the collection is queried and the document made from that, which
  // leaves an `artifactStepId`.
  const { flow, collection, requirements } = pipeline;
  // Asks when the pinned renderer is missing.
  pinnedTool(op, pipeline);
  const feed = flow.single(op, feeds);
  if (feed && !feed.staged) {
    const step = { ...buildDraftArtifactStep(op, requirements, false), ...wiredFrom(feed, 'records') };
    const { id, outputKey: field = 'draft' } = flow.add(withWire(step, draft, 'draft'));
    return { feeds: [feed], draft: { id, field } };
  }
  const staged = staging(op, feeds, pipeline);
  // The query has to be added first, so that the document step waits for it. If an operation is
  // itself called query_bids, this step becomes query_bids_2.
  const query = flow.addOwn(buildQueryRecordsStep(collection));
  const skipAfter = skipUpstreamOf(op, pipeline);
  const built = buildArtifactStep(own ?? op, query.id, collection, requirements.output.shape, skipAfter);
  const step = withWire(built, draft, 'draft');
  // `addOwn` treats the ids of operations as taken and would rename the operation's own step, so
  // it is used only for `own`. The draft is not returned and therefore handed on, which lets a
  // send have both the document's id and the text.
  return { feeds: staged, artifactStepId: (own ? flow.addOwn(step) : flow.add(step)).id };
}

const bindDocumentDraft: Bind = (op, before, pipeline) => {
  // A later write operation saves the document, so in that case this one only drafts, unless it
  // has a pinned tool.
  const isSavedLater = isFollowedBy(op, pipeline, 'write_artifact');
  const isStaged = before.feeds.some(({ staged }) => staged);
  if (!isStaged && !isSavedLater) return bindDocument(op, before, pipeline);
  // A pinned tool builds the document in code, which a model's draft would only contradict.
  if (op.inferredTools.length > 0 || !(pipeline.context.strict || isSavedLater)) {
    return bindDocument(op, before, pipeline);
  }
  // The draft has to come first and be merged into `drafted`, because `bindDocument` wires it into
  // the saving step. For a staged `doc` in strict mode the steps are doc, query_bids and
  // doc__save, the last reading the records and doc's results.
  const drafted = { ...before, ...bindDraft(op, before, pipeline) };
  if (isSavedLater) return drafted;
  const own = { id: `${op.id}__save`, goal: `Save the draft of "${op.title}" as a document, as it is` };
  return { ...drafted, ...bindDocument(op, drafted, pipeline, own) };
};

const bindSend: Bind = (op, { feeds, draft, artifactStepId }, pipeline) => {
  const { flow, collection, requirements, context, binding } = pipeline;
  const feed = flow.single(op, feeds);
  const send = buildSendStep(op, requirements, context, binding);
  const skips = buildSkipConditionPrefix(skipUpstreamOf(op, pipeline), collection.name);
  const document = artifactStepId ? { id: artifactStepId, field: 'id' } : undefined;
  // The prefix goes before the rest of the scope, so the skip condition is read before any
  // instruction to send. It is empty if no such filter lies upstream.
  let step = withWire({ ...send, judgmentScope: `${skips}${send.judgmentScope}` }, document, 'artifactId');
  // The body has one source, by rank: a draft if there is one; else, without a document, the
  // collection if it holds exactly these records; else the feed itself. A document without a draft
  // goes out by its id alone.
  if (draft) step = withWire(step, draft, 'body');
  else if (!artifactStepId && feed?.staged === 'exactly') {
    // The query is added while the wire is built, so before the send, which therefore waits for
    // it.
    step = withWire(
      step,
      { id: flow.addOwn(buildQueryRecordsStep(collection)).id, field: 'records' },
      'records',
    );
  } else if (!artifactStepId) step = withWire(step, feed, 'records');
  flow.add(step);
  binding.decisions.push(sendApprovalDecision(op, step.staticInputs?.to, context.selfAddresses));
  return { feeds: feed ? [feed] : [] };
};

/** What an earlier run has handled comes back only after a failure, and then its to-do may be there. */
const bindTodo: Bind = (op, { feeds, draft }, pipeline) => {
  const { flow, collection, operations, ancestorsOf } = pipeline;
  const feed = flow.single(op, feeds);
  // Only behind a filter does a record come once, and only then is the identity field passed on to
  // tie the to-do to its record.
  const isOnce = operations.some(({ id, type }) => type === 'filter_unseen' && ancestorsOf(op.id).has(id));
  const step = buildTodoStep(op, isOnce ? collection.identityField : undefined);
  flow.add(withWire({ ...step, ...wiredFrom(feed, 'records') }, draft, 'draft'));
  return { feeds: feed ? [feed] : [] };
};

const bindOverCollection: Bind = (op, { feeds }, pipeline) => {
  const { flow, collection, requirements } = pipeline;
  const staged = staging(op, feeds, pipeline);
  // Neither step gets a wire to the records. They work on the collection and rely on having been
  // added after the staging.
  flow.add(
    op.type === 'verify'
      ? buildVerifyRecordsStep(op, collection)
      : buildEmitRecordsStep(op, requirements, collection),
  );
  // The feed goes on marked as staged, so a verify followed by an emit stages the records only
  // once.
  return { feeds: staged };
};

/** An approval is never passed over: what it guards would run unasked. */
function passOver(op: SemanticOperation, { binding, context }: Pipeline): Partial<Outcome> {
  const { id, type } = op;
  // One open question about an operation is enough; a second would only repeat that it cannot be
  // bound.
  if (binding.questions.some(({ target }) => target?.operationId === id)) return {};
  if (!context.strict && type !== 'ask_approval') {
    binding.decisions.push(
      toolDecision(id, `${type} "${id}" could not be bound and is left out of the plan`),
    );
    // No step was added, so whatever depends on this operation gets its feeds and waits for its
    // prerequisites' last steps instead.
    return {};
  }
  const remedy = isRetrieval(op)
    ? 'Name a connected tool in its inferredTools or refer to a source'
    : type === 'ask_approval'
      ? 'Set its approvalTarget to the operation that it guards, which must depend on it'
      : 'Give it a type that works on records, or choose the archetype document_update';
  binding.questions.push({
    id: 'unbindable_op',
    prompt: `Op "${id}" (${type}) has no binding target in a record pipeline. ${remedy}.`,
    target: { operationId: id },
    audience: 'planner',
  });
  return {};
}

/**
 * A type without an entry, such as `edit_artifact` or `ask_approval`, goes to `passOver`.
 */
const BINDS: Partial<Record<SemanticOperationType, Bind>> = {
  search_records: bindRetrieval,
  fetch_records: bindRetrieval,
  filter_unseen: bindFilter,
  stage_records: bindStage,
  normalize_records: bindJudgment,
  aggregate: bindJudgment,
  rank_records: bindJudgment,
  verify: bindOverCollection,
  emit_records: bindOverCollection,
  draft_artifact: bindDocumentDraft,
  write_artifact: bindDocument,
  draft_message: bindDraft,
  send_message: bindSend,
  create_todo: bindTodo,
};

/** Adds the operation's step, and those that it needs before or after it. */
export const bindOperation: Bind = (op, before, pipeline) => {
  const { flow, context, collection } = pipeline;
  const bind = BINDS[op.type];
  if (!bind) return passOver(op, pipeline);
  // A search reads no feeds, so a merge before it would serve nothing. In strict mode several
  // sources stay apart, and `flow.single` asks the planner about them.
  const merges = !context.strict && op.type !== 'search_records';
  return bind(op, merges ? { ...before, feeds: flow.merge(before.feeds, collection) } : before, pipeline);
};
