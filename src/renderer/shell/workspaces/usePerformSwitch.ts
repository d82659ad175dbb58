import { useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { changeProject } from './projectChangeGuard.ts';
import { useEnterWorkspace } from './useEnterWorkspace.ts';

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
