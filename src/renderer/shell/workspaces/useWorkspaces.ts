import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

export type Workspace = inferRouterOutputs<AppRouter>['projects']['list'][number];

/** The owner's workspaces, the one used last first, and the one that is open. */
export function useWorkspaces(): { workspaces: readonly Workspace[]; active: Workspace | undefined } {
  const activeId = useActiveProjectId();
  const { data: workspaces = [] } = api.projects.list.useQuery();
  const listed = workspaces.find(({ id }) => id === activeId);
  // The last workspace can be archived and stays open.
  const { data: unlisted } = api.projects.getById.useQuery(
    { id: activeId },
    { enabled: workspaces.length > 0 && !listed },
  );
  return { workspaces, active: listed ?? unlisted ?? undefined };
}
