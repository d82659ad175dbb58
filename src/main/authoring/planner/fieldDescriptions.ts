/**
 * What the planner is told of the fields that it writes, by dotted path; the empty one is the root's. Null hides a field
 * that is not the planner's to write: the compiler, the owner or another kind of plan fills it.
 */
export type FieldDescriptions = Readonly<Record<string, string | null>>;

/**
 * A path joins field names with dots and writes "items" for the elements of a list, so
 * "sources.items.connectionId" concerns that field in each source. Null and a missing key differ:
 * asWritten drops a null field together with all below it, but keeps a field that has no entry.
 * The type accepts any text as a key, so the compiler does not notice when a schema field is
 * renamed; its entry must be renamed too, or a null stops hiding it.
 */
export const REQUIREMENTS_FIELD_DESCRIPTIONS: FieldDescriptions = {
  cadence: '"schedule" needs cron and humanLabel; "manual" runs when the owner starts it.',
  'cadence.timezone': "Only when it is not the owner's own.",
  'cadence.humanLabel': 'The schedule as the owner would say it.',
  sources: 'Where the information comes from.',
  'sources.items.id': 'For the sourceRefs of operations.',
  'sources.items.kind': 'A tool of a connection, the web, or what the owner supplies for each run.',
  'sources.items.toolName': 'For mcp_tool: the tool that reads it, as it is called among the connections.',
  'sources.items.connectionId': null,
  'sources.items.selectedByUser': null,
  entity: 'The kind of record that the work handles.',
  'entity.type': 'A noun, such as "invoice".',
  'entity.collectionName': null,
  'entity.dedupStream': null,
  'entity.dedupUnit': null,
  'entity.identityHint':
    'The field by which a record is known again, such as its number or name: one that stays when others change.',
  'entity.changesIn':
    'For monitoring_watcher: the fields whose change is to be told, such as ["price"]. The run then has the earlier values in `before`. [] when only new records matter.',
  'entity.schemaRef': null,
  'entity.fieldShape': 'The fields that later operations need.',
  'entity.fieldShape.items.source': 'Read, worked out by the run, or the same for all.',
  window: 'How far back a run looks.',
  'window.description': null,
  'output.destination.kind':
    '"feed" is the Home page, "workspace" the documents: only there a document is kept. What goes to people besides is a send_message with its own toolArgs.',
  'output.destination.target': 'The address or channel, as the owner gave it.',
  'output.destination.packId': null,
  'output.destination.recordType': null,
  inputs: 'Values that differ between runs. On a schedule each needs a defaultValue.',
  'inputs.items.sampleValue': null,
  constraints: "What must always or never happen, in the owner's words.",
  examples: 'Good results that the owner gave.',
};

/**
 * The keys are bare because the table below uses each entry twice: as it stands, for an operation
 * by itself, and under "operations.items." for one inside a plan. "onEmpty" thus also becomes
 * "operations.items.onEmpty". The bare keys share the root level with the plan's own fields, so a
 * null here also hides a field of that name on the plan, unless the plan's entries, which are
 * spread later, name it again. In type, each line pairs one operation type with its use; a new
 * type stays undescribed to the planner until a line is added.
 */
const OPERATION_FIELDS: FieldDescriptions = {
  id: 'In snake case. It stays when the plan changes.',
  type: [
    'search_records: find by words',
    'fetch_records: read what is known, whole',
    'filter_unseen: drop what earlier runs had',
    'rank_records: keep only those that…, or the best',
    'aggregate: join, count or sum up',
    'normalize_records: bring into the same fields',
    'stage_records: collect many for later operations',
    'draft_message: write a mail, reply or post',
    'send_message: send what was drafted',
    "create_todo: put it on the owner's To-dos; behind filter_unseen once for each thing",
    'draft_artifact: write a text for a document',
    'write_artifact: make the resulting list or document',
    "read_artifact, edit_artifact: one of Tavrin's documents",
    "ask_approval: wait for the owner's yes",
    'verify: check the results again',
  ].join('\n'),
  title: 'A few words for the owner, beginning with a verb.',
  goal: 'What is true when it is done, with all that the step must know: it will not see this chat.',
  query: 'For a search: what to look for, as the tool wants it.',
  toolArgs: 'Fixed arguments of its tool, such as a folder; for send_message "to" and "subject".',
  inferredTools: 'Only to insist on a tool, by its exact name.',
  sourceRefs: 'For a search or fetch: ids of requirements.sources.',
  destinationRef: 'For send_message: "requirements.output.destination", unless toolArgs name the recipient.',
  entityType: null,
  dependsOn: 'Ids of the operations whose results it needs.',
  constraints: null,
  unresolvedSlots: null,
  outputContract: null,
  onEmpty: 'When it yields nothing. "skip_downstream" ends the run there.',
  stageDefinitionId: null,
  completionGuidance: null,
  approvalTarget: 'For ask_approval: the operation that waits for it, which must depend on it.',
  inputBindings: null,
  userEditedFields: null,
};

/** They describe a plan, and one operation by itself. */
export const SEMANTIC_PLAN_FIELD_DESCRIPTIONS: FieldDescriptions = {
  ...OPERATION_FIELDS,
  ...Object.fromEntries(
    Object.entries(OPERATION_FIELDS).map(([key, text]) => [`operations.items.${key}`, text]),
  ),
  version: null,
  archetype: [
    'single_call_delivery: read, judge, write and deliver, afresh in every run. The usual one',
    'record_pipeline: many records, of which each is reported only once',
    'monitoring_watcher: the same, and again when something about it has changed',
    'fanout_aggregate: joins several sources',
    'document_update: changes a document',
    'human_approval: an act that waits for the owner',
  ].join('\n'),
  objective: 'One sentence for the owner: what it does, and when.',
  operations: 'In the order in which they happen.',
};
