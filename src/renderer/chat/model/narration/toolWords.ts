import { readableName } from '#shared/readableName.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** How a tool is spoken of: its label in lists, and what it does while it works and once it is done. */
interface ToolWords {
  label: string;
  running: string;
  done: string;
  /** The argument that says what it is about; "query" arguments are quoted after "for". */
  about?: string;
  /** Stands for it where the call does not say, after a verb that cannot stand alone. */
  unnamed?: string;
}

const words = (
  label: string,
  running: string,
  done: string,
  about?: string,
  unnamed?: string,
): ToolWords => ({
  label,
  running,
  done,
  about,
  unnamed,
});

/** Tools that agents have from the start. Everything else is called by its readable name. */
const TOOL_WORDS: Readonly<Record<string, ToolWords>> = {
  llm_judgment: words('Tavrin judgment', 'Judging', 'Judged'),
  web_search: words('Web search', 'Searching the web', 'Searched the web', 'query'),
  fetch_web: words('Read web page', 'Reading', 'Read', 'url', 'a web page'),
  search_workspace: words('Search notes', 'Searching our notes', 'Searched our notes', 'query'),
  search_artifact_content: words('Search documents', 'Searching documents', 'Searched documents', 'query'),
  search_evidence: words('Search evidence', 'Searching the evidence', 'Searched the evidence', 'query'),
  list_evidence: words('List evidence', 'Listing the evidence', 'Listed the evidence'),
  read_evidence: words('Read evidence', 'Reviewing the evidence', 'Reviewed the evidence'),
  note_evidence: words('Note evidence', 'Noting evidence', 'Noted evidence', 'title'),
  get_entity: words('Open record', 'Opening a record', 'Opened a record'),
  list_entities: words('List records', 'Listing records', 'Listed records'),
  list_collections: words('List collections', 'Listing collections', 'Listed collections'),
  query_records: words('Look up records', 'Looking up records', 'Looked up records'),
  stage_record: words('Collect record', 'Collecting a record', 'Collected a record'),
  finalize_records: words('Finish records', 'Finishing the records', 'Finished the records'),
  filter_unseen: words('Find new items', 'Looking for new items', 'Looked for new items'),
  describe_dataset: words('Describe data', 'Looking at the data', 'Looked at the data'),
  query_dataset: words('Query data', 'Querying the data', 'Queried the data'),
  create_sourced_claim: words('Link to source', 'Linking to its source', 'Linked to its source'),
  mcp_list_resources: words('List resources', 'Listing resources', 'Listed resources'),
  mcp_read_resource: words('Read resource', 'Reading a resource', 'Read a resource'),
  search_integration_tools: words('Find tools', 'Looking for tools', 'Looked for tools', 'query'),
  health_check_connection: words('Check connection', 'Checking a connection', 'Checked a connection'),
  use_credential: words('Use sign-in', 'Using a saved sign-in', 'Used a saved sign-in'),
  run_code: words('Run code', 'Running code', 'Ran code'),
  run_playbook: words('Run workflow', 'Running a workflow', 'Ran a workflow'),
  spawn_sub_agent: words('Delegate', 'Delegating', 'Delegated', 'task', 'a task'),
  consult_room_specialist: words('Ask a specialist', 'Asking a specialist', 'Asked a specialist'),
  ask_user: words('Question', 'Asking you', 'Asked you'),
  request_review: words('Review', 'Asking for your review', 'Asked for your review'),
  output: words('Create', 'Creating', 'Created', 'name', 'an item'),
  output_artifact: words('Save document', 'Drafting', 'Saved', 'name', 'a document'),
  output_context_file: words('Save to knowledge', 'Saving to knowledge', 'Saved to knowledge', 'title'),
  create_document_spec: words('Plan document', 'Planning', 'Planned', 'name', 'a document'),
  create_document_outline: words('Outline document', 'Outlining the document', 'Outlined the document'),
  update_document_outline: words('Change outline', 'Changing the outline', 'Changed the outline'),
  draft_document_section: words('Draft section', 'Drafting a section', 'Drafted a section'),
  patch_document: words('Edit document', 'Editing the document', 'Edited the document'),
  edit: words('Edit document', 'Editing', 'Edited', 'name', 'an item'),
  update_todo: words('Change to-do', 'Changing a to-do', 'Changed a to-do'),
  save_file: words('Save file', 'Saving', 'Saved', 'filename', 'a file'),
  export_excel: words('Export to Excel', 'Exporting to Excel', 'Exported to Excel'),
  get_costs: words('Look up costs', 'Looking up costs', 'Looked up costs'),
  // A room's.
  publish_room_result: words('Prepare card', 'Preparing a card', 'Prepared a card'),
  publish_room_artifact: words('Write document', 'Writing', 'Wrote', 'title', 'a document'),
  record_room_answers: words('Note answers', 'Noting the answers', 'Noted the answers'),
  send_room_reply: words('Send reply', 'Sending the reply', 'Sent the reply'),
  submit_expense_action: words('Post to QuickBooks', 'Posting to QuickBooks', 'Posted to QuickBooks'),
  finish_card_action: words('Finish task', 'Finishing the task', 'Finished the task'),
  save_room_next_action: words('Suggest next step', 'Suggesting a next step', 'Suggested a next step'),
  propose_room_goal_task: words('Suggest task', 'Suggesting a task', 'Suggested a task'),
  start_source_review: words('Start review', 'Starting a review', 'Started a review'),
  begin_program_work_session: words('Begin review', 'Beginning the review', 'Began the review'),
  scan_source: words('Read source', 'Reading the source', 'Read the source'),
  commit_program_work_batch: words('Sort items', 'Sorting the items', 'Sorted the items'),
  complete_program_work_session: words('Finish review', 'Finishing the review', 'Finished the review'),
  render_stock_brief: words('Lay out brief', 'Laying out the brief', 'Laid out the brief'),
};

/** The agent's own bookkeeping, which the plan and the sources show already. */
export const SUPPRESSED_TOOLS: ReadonlySet<string> = new Set([
  'create_plan',
  'update_plan',
  'complete_step',
  'revisit_step',
  'report_progress',
  'activate_tools',
  'cite_sources',
  // A room's set-up: the card under the reply tells it.
  'ask_setup_question',
  'request_room_connection',
  'propose_room_settings',
  'propose_company_facts',
  'end_room_setup',
]);

export const wordsOf = (toolName: string): ToolWords | undefined =>
  Object.hasOwn(TOOL_WORDS, toolName) ? TOOL_WORDS[toolName] : undefined;

/** The label of a connection's tool; undefined when its name is none that a connection gives. */
export function getMcpToolLabel(toolName: string): string | undefined {
  const known = wordsOf(toolName)?.label;
  const bare = bareToolName(toolName);
  return known ?? (bare === toolName || bare === '' ? undefined : readableName(bare));
}

export const getToolLabel = (toolName: string): string =>
  getMcpToolLabel(toolName) ?? readableName(toolName.replace(/^custom_/, ''));
