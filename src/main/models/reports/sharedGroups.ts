import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { AGENT_BUILDER_ID_PREFIX, PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';

export const SHARED_GROUP_NAMES = {
  workflows: 'Agents and workflows outside rooms',
  documents_chat: 'Home chat and documents',
  building: 'Building and testing in Studio',
  upkeep: 'Tavrin upkeep',
} as const;

export type SharedGroupKind = keyof typeof SHARED_GROUP_NAMES;

/** What is called for while the owner makes or tests something in Studio. */
const BUILDING_TYPES: ReadonlySet<string> = new Set([
  'agent_generate',
  'authoring_alternatives',
  'compile_agent',
  'custom_tool_generate',
  'guardrails_improve',
  'output_preview',
  'plan_critique',
  'program_proposal',
]);

const buildsPlaybooks = (agentId: string) =>
  [PLANNER_ID_PREFIX, AGENT_BUILDER_ID_PREFIX].some((prefix) => agentId.startsWith(prefix));

/** Where a cost belongs that is no single agent's; null for an agent's own. */
export function sharedGroupFor(
  agentId: string | null,
  usageType: string | null,
  hasSession: boolean,
): Exclude<SharedGroupKind, 'workflows'> | null {
  if (agentId) {
    if (buildsPlaybooks(agentId)) return 'building';
    return agentId === DEFAULT_ASSISTANT_AGENT_ID ? 'documents_chat' : null;
  }
  if (usageType && BUILDING_TYPES.has(usageType)) return 'building';
  return usageType === 'artifact_generate' || hasSession ? 'documents_chat' : 'upkeep';
}
