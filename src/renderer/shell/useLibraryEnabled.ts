import { api } from './procedures/index.ts';
import { useActiveProjectId } from './uiStore.ts';

/** False until the main process has answered. */
export const useLibraryEnabled = (): boolean =>
  api.settings.getLibraryEnabled.useQuery({ workspaceId: useActiveProjectId() }).data ?? false;
