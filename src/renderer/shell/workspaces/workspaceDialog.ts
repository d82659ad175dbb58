import { create } from 'zustand';

type WorkspaceDialogName = 'new' | 'edit' | 'archive' | 'delete';

interface WorkspaceDialogState {
  /** The dialog about workspaces that is open. */
  shown: WorkspaceDialogName | null;
  show: (dialog: WorkspaceDialogName | null) => void;
}

/** The menu and the command palette open the same dialogs. */
export const useWorkspaceDialog = create<WorkspaceDialogState>()((set) => ({
  shown: null,
  show: (shown) => set({ shown }),
}));
