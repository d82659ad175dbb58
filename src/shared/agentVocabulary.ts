import { toolsWhere } from './tools/index.ts';

/** What an agent may be allowed to do. */
export const BUILT_IN_PERMISSIONS = [
  { id: 'read_artifacts', label: 'Read artifacts' },
  { id: 'write_artifacts', label: 'Create/edit artifacts' },
  { id: 'execute_playbooks', label: 'Execute playbooks' },
  { id: 'manage_connections', label: 'Use connections' },
  { id: 'send_external', label: 'Send external communications' },
] as const;

/** The built-in tools that an agent may be given. */
export const BUILT_IN_TOOL_IDS = toolsWhere(({ isGivenToAgents }) => isGivenToAgents);
