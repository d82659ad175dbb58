import { useCallback } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';

/** Shows a workspace that the main process has made the active one, from its Home. */
export function useEnterWorkspace(): (projectId: string) => void {
  const navigate = useNavigate();
  const utils = api.useUtils();
  return useCallback(
    (projectId) => {
      const { setActiveProjectId, setActiveChatSessionId } = useUIStore.getState();
      setActiveProjectId(projectId);
      setActiveChatSessionId(null);
      void navigate('/');
      void utils.projects.invalidate();
    },
    [navigate, utils],
  );
}
