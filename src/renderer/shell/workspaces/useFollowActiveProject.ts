import { useEffect, useRef } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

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
