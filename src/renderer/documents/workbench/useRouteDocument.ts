/*
 * Makes the workbench tabs follow the id in the address. An effect runs `follow` on each visit, on
 * a new id and once the list has arrived. A listed document opens directly; another is looked up
 * by its id, and the project is changed first if it lives elsewhere. Where nothing can be opened,
 * the address goes back to the active tab.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { changeProject } from '#renderer/shell/workspaces/projectChangeGuard.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { documentPath } from '../library/documentActions.ts';
import type { ListedDocument } from '../library/documentList.ts';

const NOT_FOUND = 'Could not open that file — it may have been deleted or is unavailable.';

/** The address says which document is shown, and the tabs follow it. `rows` is missing while the list loads. */
export function useRouteDocument(
  routeId: string | undefined,
  rows: readonly ListedDocument[] | undefined,
): void {
  const workspaceId = useActiveProjectId();
  // The key is new at each navigation, so following the same link twice runs the effect twice.
  const { key: visit } = useLocation();
  const navigate = useNavigate();
  const utils = api.useUtils();
  // Keeps a missing document from being reported again until another one is opened.
  const reportedId = useRef<string>(undefined);
  const openedVisit = useRef<string>(undefined);

  // A layout effect runs before the effect below, so the tabs belong to the right workspace when
  // `follow` touches them.
  useLayoutEffect(() => useWorkbenchTabs.getState().setWorkspace(workspaceId), [workspaceId]);

  // Replaces the history entry, or Back would lead to the address that just failed.
  const turnBack = () =>
    void navigate(documentPath(useWorkbenchTabs.getState().activeTabId), { replace: true });

  const open = ({ id, name, type }: Pick<ListedDocument, 'id' | 'name' | 'type'>) => {
    reportedId.current = undefined;
    openedVisit.current = visit;
    const opened = useWorkbenchTabs.getState().openInPreview(id, { name, type });
    if (!opened.refused) return;
    toast.error(opened.reason);
    turnBack();
  };

  const follow = useEffectEvent(async (signal: AbortSignal) => {
    if (routeId === undefined || routeId === 'new') return useWorkbenchTabs.getState().showHome();
    const listed = rows?.find(({ id }) => id === routeId);
    if (listed) return open(listed);
    // Nothing is decided while the list loads; `isListed` runs the effect again.
    if (!rows) return;

    const found = await utils.client.artifacts.getById.query({ id: routeId });
    if (signal.aborted) return;
    if (!found) {
      if (reportedId.current !== routeId) toast.error(NOT_FOUND);
      reportedId.current = routeId;
      // Closed before turning back, as `turnBack` reads the active tab, which may be this very
      // one.
      useWorkbenchTabs.getState().close(routeId);
      return turnBack();
    }
    if (found.workspaceId !== workspaceId) {
      // No link to follow: the owner has left for another workspace, whose first screen is still loading.
      if (openedVisit.current === visit) return;
      await changeProject(async () => {
        // The main process goes first: if it refuses, the tabs and the store stay where they are.
        await utils.client.projects.setActive.mutate({ id: found.workspaceId });
        useWorkbenchTabs.getState().setWorkspace(found.workspaceId);
        useUIStore.setState({ activeProjectId: found.workspaceId, activeChatSessionId: null });
        void utils.projects.invalidate();
      });
    }
    if (!signal.aborted) open(found);
    void utils.artifacts.list.invalidate();
  });

  // Not at every change of the list, which would open a tab again that was closed a moment ago.
  const isListed = rows !== undefined;
  useEffect(() => {
    const lookup = new AbortController();
    follow(lookup.signal).catch(toastError);
    // The query itself is not cancelled. The signal makes `follow` drop an answer that comes too
    // late.
    return () => lookup.abort();
  }, [visit, routeId, isListed]);
}
