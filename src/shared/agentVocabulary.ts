import { toolsWhere } from './tools/index.ts';

/** What an agent may be allowed to do. */
export const BUILT_IN_PERMISSIONS = [
  { id: 'read_artifacts', label: 'Read documents' },
  { id: 'write_artifacts', label: 'Write documents' },
  { id: 'execute_playbooks', label: 'Run workflows' },
  { id: 'manage_connections', label: 'Use connections' },
  { id: 'send_external', label: 'Send messages to others' },
] as const;

/** The built-in tools that an agent may be given. */
export const BUILT_IN_TOOL_IDS = toolsWhere(({ isGivenToAgents }) => isGivenToAgents);
