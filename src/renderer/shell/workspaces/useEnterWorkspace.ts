import { useCallback, useEffect, useRef } from 'react';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { changeProject } from './projectChangeGuard.ts';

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

/** Brings an archived workspace back and opens it. */
export function useReopenWorkspace(): (projectId: string) => Promise<void> {
  const enterWorkspace = useEnterWorkspace();
  const utils = api.useUtils();
  return (id) =>
    changeProject(async () => {
      await utils.client.projects.update.mutate({ id, archivedAt: null });
      await utils.client.projects.setActive.mutate({ id });
      enterWorkspace(id);
    }).catch(toastError);
}

/** Opens another workspace from a switcher, which `close` closes. After a failure the switcher stays as it is. */
export function usePerformSwitch(close: () => void): (projectId: string) => Promise<void> {
  const enterWorkspace = useEnterWorkspace();
  const utils = api.useUtils();
  const { mutateAsync: setActive } = api.projects.setActive.useMutation();
  const isPending = useRef(false);
  return async (projectId) => {
    if (isPending.current) return;
    if (projectId === useUIStore.getState().activeProjectId) {
      close();
      return;
    }
    isPending.current = true;
    try {
      await changeProject(async () => {
        await setActive({ id: projectId });
        close();
        enterWorkspace(projectId);
      });
    } catch {
      // The workspace is not there any more: the list says so when it is read again.
      void utils.projects.list.invalidate();
    } finally {
      isPending.current = false;
    }
  };
}

/**
 * At the start of the window: what it remembers may be a workspace that is gone, or that was left when the
 * application ended in the middle of a switch.
 */
export function useFollowActiveProject(): void {
  const { data: active } = api.projects.getActive.useQuery(undefined, { staleTime: Infinity });
  const isCompared = useRef(false);
  useEffect(() => {
    if (active === undefined || isCompared.current) return;
    isCompared.current = true;
    const { activeProjectId, setActiveProjectId, setActiveChatSessionId } = useUIStore.getState();
    const id = active?.id ?? DEFAULT_WORKSPACE_ID;
    if (id === activeProjectId) return;
    setActiveProjectId(id);
    setActiveChatSessionId(null);
  }, [active]);
}
