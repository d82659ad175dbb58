import { useMemo } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';

export type AgentsMap = ReadonlyMap<string, { name: string; avatar?: string | null }>;

/** Everybody who may run a workflow, by id. */
export function useAgentsMap(workspaceId: string): AgentsMap {
  const { data: agents } = api.agents.list.useQuery({ workspaceId });
  return useMemo(() => {
    const assistant = { id: DEFAULT_ASSISTANT_AGENT_ID, name: DEFAULT_ASSISTANT_AGENT_NAME };
    return new Map([assistant, ...(agents ?? [])].map((agent) => [agent.id, agent]));
  }, [agents]);
}
