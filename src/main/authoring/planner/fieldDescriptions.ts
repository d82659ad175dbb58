/** By dotted path; the empty one is the root's. */
export type FieldDescriptions = Readonly<Record<string, string>>;

export const REQUIREMENTS_FIELD_DESCRIPTIONS: FieldDescriptions = {
  '': 'What the owner wants: when the work runs, what it reads and what comes out.',
  cadence: 'When it runs. "schedule" needs cron and humanLabel; "manual" runs when the owner starts it.',
  'cadence.cron': 'Five fields: minute, hour, day of month, month, weekday. "0 8 * * 1" is Monday at 8:00.',
  'cadence.timezone': "An IANA name. Leave it out for the owner's own zone.",
  'cadence.humanLabel': 'The schedule as the owner would say it.',
  sources: 'Where the information comes from, one entry for each source.',
  'sources.items.id': 'A short name, by which the sourceRefs of operations refer to it.',
  'sources.items.kind': 'A tool of a connection, the web, or something that the owner supplies for each run.',
  'sources.items.toolName': 'The tool that reads it, exactly as it is offered to you. Never invent one.',
  'sources.items.selectedByUser': 'True when the owner named this source.',
  entity: 'The kind of record. A record_pipeline, fanout_aggregate or monitoring_watcher needs it.',
  'entity.type': 'One noun in snake case, such as "invoice".',
  'entity.identityHint': 'The field by which a record is known again in a later run.',
  'entity.fieldShape': 'The fields that later steps need of each record.',
  'entity.fieldShape.items.source': 'Read from the record, worked out by the run, or the same for all.',
  window: 'How far back a run looks. "lookback_days" needs days.',
  output: 'What a run produces, and where it goes.',
  'output.destination.target': 'The address or channel, as the owner gave it. Never invent one.',
  inputs:
    'Values that can differ between runs. On a schedule each needs a defaultValue: nobody is there to ask.',
  constraints: "What must always or never happen, in the owner's words.",
  examples: 'Examples of a good result that the owner gave.',
};

const OPERATION_FIELDS: FieldDescriptions = {
  id: 'Unique, in snake case. It becomes the id of the step: keep it when you change the plan.',
  type: 'What it does. Writing a message (draft_message) and sending it (send_message) are two operations.',
  title: 'A few words for the owner, beginning with a verb.',
  goal: 'What is true when it is done, with every detail that the step needs: it will not see this chat.',
  query: 'For a search: the words to search for.',
  toolArgs: "Fixed arguments of the operation's tool that the owner has named, such as a folder.",
  inferredTools: 'Only to insist on a tool: its exact name. Otherwise the compiler chooses.',
  sourceRefs: 'For a search or a fetch: the id of its entry in requirements.sources.',
  destinationRef: 'For a delivery: "requirements.output.destination".',
  entityType: 'The type of requirements.entity, when it handles such records.',
  dependsOn: 'The ids of the operations whose results it needs.',
  unresolvedSlots: 'What is still unknown. Ask the owner rather than leave one.',
  outputContract: 'What it hands on.',
  onEmpty: 'What happens when it yields nothing. "skip_downstream" ends the run without an empty message.',
  completionGuidance: 'How the agent can tell that it is done.',
  approvalTarget: 'For ask_approval: the id of the operation that must wait for the approval.',
  stageDefinitionId: 'Only in an evidence_document: the managed stage that it runs.',
  inputBindings: "The owner's own wires. Keep them as they are; write none.",
  userEditedFields: 'What the owner has changed by hand. Keep it as it is.',
};

/** For a plan, and for one operation by itself. */
export const SEMANTIC_PLAN_FIELD_DESCRIPTIONS: FieldDescriptions = {
  ...OPERATION_FIELDS,
  ...Object.fromEntries(
    Object.entries(OPERATION_FIELDS).map(([key, text]) => [`operations.items.${key}`, text]),
  ),
  '': 'The work as operations with goals. The compiler chooses the tools and wires them.',
  archetype:
    'The shape of the work. record_pipeline: find records, keep the new ones, report them. fanout_aggregate: join several sources. monitoring_watcher: report only changes. single_call_delivery: read one thing, write, deliver. document_update: change a document. human_approval: an act that waits for the owner. evidence_document: managed stages. custom cannot be compiled.',
  objective: 'One sentence for the owner: what it does, and when.',
  operations: 'As few as the work needs, in the order in which they happen.',
};
