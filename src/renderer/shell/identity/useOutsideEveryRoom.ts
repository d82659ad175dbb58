import { api } from '../procedures/index.ts';
import { useActiveProjectId } from '../uiStore.ts';

/** Whether an agent works in no room. False as well while that is not known, or where rooms are not led by one. */
export function useOutsideEveryRoom(agentId: string | null | undefined): boolean {
  const workspaceId = useActiveProjectId();
  const { data: oneTeammate } = api.settings.getOneTeammateEnabled.useQuery({ workspaceId });
  const asks = oneTeammate === true && Boolean(agentId);
  const { data: rooms } = api.programs.crewDirectory.useQuery({ workspaceId }, { enabled: asks });
  if (!asks || !rooms) return false;
  return !rooms.some(({ crew }) => crew.some((member) => member.agentId === agentId));
}
