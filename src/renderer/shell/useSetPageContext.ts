import { useEffect } from 'react';
import { useUIStore } from './uiStore.ts';

/** Tells the rest of the window, above all the chat, what the calling screen shows while it is mounted. */
export function useSetPageContext(
  page: string,
  entityType?: string,
  entityId?: string | null,
  editorPhase?: string,
): void {
  useEffect(() => {
    const { setPageContext } = useUIStore.getState();
    setPageContext({
      page,
      ...(entityType === undefined ? {} : { entityType }),
      ...(entityId == null ? {} : { entityId }),
      ...(editorPhase === undefined ? {} : { editorPhase }),
    });
    return () => setPageContext(null);
  }, [page, entityType, entityId, editorPhase]);
}
