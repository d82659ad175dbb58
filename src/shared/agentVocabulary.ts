/** What an agent may be allowed to do. */
export const BUILT_IN_PERMISSIONS = [
  { id: 'read_artifacts', label: 'Read artifacts' },
  { id: 'write_artifacts', label: 'Create/edit artifacts' },
  { id: 'execute_playbooks', label: 'Execute playbooks' },
  { id: 'manage_connections', label: 'Use connections' },
  { id: 'send_external', label: 'Send external communications' },
] as const;

/** The built-in tools that an agent may be given. */
export const BUILT_IN_TOOL_IDS = [
  'create_plan',
  'update_plan',
  'report_progress',
  'spawn_sub_agent',
  'ask_user',
  'search_workspace',
  'run_playbook',
  'get_costs',
  'list_entities',
  'web_search',
  'update_todo',
  'update_playbook',
  'update_agent',
  'fetch_web',
  'compare_artifacts',
  'mcp_list_resources',
  'mcp_read_resource',
] as const;
