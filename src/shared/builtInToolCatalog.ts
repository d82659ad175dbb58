export const BUILT_IN_TOOL_CATEGORIES = [
  { id: 'workspace', label: 'Workspace' },
  { id: 'documents', label: 'Documents' },
  { id: 'web', label: 'Web' },
  { id: 'data', label: 'Data and code' },
  { id: 'planning', label: 'Planning' },
  { id: 'connections', label: 'Connections' },
] as const;

export interface BuiltInToolEntry {
  id: string;
  displayName: string;
  description: string;
  category: (typeof BUILT_IN_TOOL_CATEGORIES)[number]['id'];
  /** Exists only while its context is active, and cannot be switched off. */
  contextual: boolean;
}

const tool = (
  category: BuiltInToolEntry['category'],
  id: string,
  displayName: string,
  description: string,
  contextual = false,
): BuiltInToolEntry => ({ id, displayName, description, category, contextual });

/** The built-in tools as the owner reads of them. Those without which a run cannot end are not his to choose. */
// prettier-ignore
export const BUILT_IN_TOOL_CATALOG: readonly BuiltInToolEntry[] = [
  tool('workspace', 'search_workspace', 'Search the workspace', 'Finds documents, knowledge and memories that bear on the work.'),
  tool('workspace', 'list_entities', 'List items', 'Lists the agents, workflows, documents and to-dos of the workspace.'),
  tool('workspace', 'get_entity', 'Read an item', 'Reads one agent, workflow, document or to-do in full.'),
  tool('workspace', 'run_playbook', 'Run a workflow', 'Starts one of your saved workflows.'),
  tool('workspace', 'update_todo', 'Update a to-do', 'Changes or closes a to-do.'),
  tool('workspace', 'update_agent', 'Update an agent', 'Changes the settings of an agent.'),
  tool('workspace', 'save_learning', 'Remember', 'Keeps something it has learned for later work.'),
  tool('workspace', 'get_costs', 'Read costs', 'Looks up what has been spent.'),
  tool('documents', 'output', 'Create documents and items', 'Writes a new document, to-do, agent or other result.'),
  tool('documents', 'edit', 'Edit a document', 'Proposes changes to a document, a slide deck or a spreadsheet.'),
  tool('documents', 'patch_document', 'Patch a document', 'Replaces passages of the document that is being edited.', true),
  tool('documents', 'search_artifact_content', 'Search within documents', 'Finds passages in the text of your documents.'),
  tool('documents', 'compare_artifacts', 'Compare documents', 'Shows how two documents differ.'),
  tool('documents', 'save_file', 'Save a file', 'Keeps a file among your documents.'),
  tool('web', 'web_search', 'Search the web', 'Searches the web and reads the results.'),
  tool('web', 'fetch_web', 'Read a web page', 'Fetches the text of a public page.'),
  tool('web', 'fetch_linked_content', 'Follow links', 'Reads the pages and files that a text links to.'),
  tool('data', 'run_code', 'Run code', 'Calculates with a small program in a sandbox.'),
  tool('data', 'import_dataset', 'Import a dataset', 'Turns a table into a dataset that can be queried.'),
  tool('data', 'describe_dataset', 'Describe a dataset', 'Reads the columns and the size of a dataset.'),
  tool('data', 'query_dataset', 'Query a dataset', 'Answers a question from the rows of a dataset.'),
  tool('planning', 'create_plan', 'Make a plan', 'Lays out the steps of longer work.'),
  tool('planning', 'update_plan', 'Update the plan', 'Marks steps as done, or changes them.'),
  tool('planning', 'report_progress', 'Report progress', 'Tells you how far the work is.'),
  tool('planning', 'ask_user', 'Ask you', 'Stops to ask you a question.'),
  tool('planning', 'spawn_sub_agent', 'Start a helper', 'Hands a part of the work to a helper.'),
  tool('planning', 'draft_agent_config', 'Draft an agent', 'Shows the agent that is being designed with you.', true),
  tool('connections', 'search_integration_tools', 'Find connected tools', 'Looks for the right tool among your connections.'),
  tool('connections', 'activate_tools', 'Take up connected tools', 'Makes the tools of a connection ready for use.'),
  tool('connections', 'health_check_connection', 'Check a connection', 'Tries whether a connection works.'),
  tool('connections', 'mcp_list_resources', 'List resources', 'Lists what a connection offers to read.'),
  tool('connections', 'mcp_read_resource', 'Read a resource', 'Reads one resource of a connection.'),
  tool('connections', 'use_credential', 'Use a credential', 'Calls a service with a key that you have stored.'),
];
