import { api } from '#renderer/shell/procedures/api.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

const REFRESH_MS = 5000;
const NEWEST = 50;

/** The workspace's newest runs, kept current; nothing until they are known. */
export function useRuns() {
  const workspaceId = useActiveProjectId();
  const { data } = api.runs.list.useQuery({ workspaceId, limit: NEWEST }, { refetchInterval: REFRESH_MS });
  return data;
}
