/*
 * The ways to an agent's direct chat: its path, the rooms it works in and a hook that opens the
 * chat on Home. That hook gets the session from the server and refreshes the list of chats before
 * it selects the session and navigates.
 */
import { useMutation } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';

/**
 * Encoded, so that an id with a slash would still be one segment of the path.
 */
export const directChatPath = (agentId: string): string => `/programs/direct/${encodeURIComponent(agentId)}`;

/** The rooms that an agent works in; undefined until they are known. */
export function useMembership(workspaceId: string, agentId: string) {
  const { data, isError, refetch } = api.programs.directAgentMembership.useQuery({ workspaceId, agentId });
  return { rooms: data?.programs, isError, retry: refetch };
}

export function useOpenAgentChatOnHome() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { client, chat } = api.useUtils();
  const { mutate, isPending, isError } = useMutation({
    async mutationFn(agentId: string) {
      const { sessionId } = await client.programs.getDirectAgentSession.mutate({ workspaceId, agentId });
      // The chat leaves a session that its list does not hold.
      await chat.listSessions.invalidate({ workspaceId }, { refetchType: 'all' });
      return sessionId;
    },
    onError: toastError,
  });
  return {
    pending: isPending,
    isRefused: isError,
    open: (agentId: string, { replace = false } = {}) =>
      mutate(agentId, {
        // Given to this one call and not to the hook: React Query skips it once the component is
        // gone, so a late answer does not pull the owner away from another page.
        onSuccess(sessionId) {
          useUIStore.getState().setActiveChatSessionId(sessionId);
          void navigate('/?view=chat', { replace });
        },
      }),
  };
}
