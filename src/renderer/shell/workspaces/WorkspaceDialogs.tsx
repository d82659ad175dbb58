import { ArchiveWorkspaceDialog } from './ArchiveWorkspaceDialog.tsx';
import { DeleteWorkspaceDialog } from './DeleteWorkspaceDialog.tsx';
import { EditWorkspaceDialog } from './EditWorkspaceDialog.tsx';
import { NewWorkspaceDialog } from './NewWorkspaceDialog.tsx';
import { useWorkspaces } from './useWorkspaces.ts';
import { useWorkspaceDialog } from './workspaceDialog.ts';

/** The dialog about workspaces that is open, if any. All but the first are about the open workspace. */
export function WorkspaceDialogs() {
  const { shown, show } = useWorkspaceDialog();
  const { workspaces, active } = useWorkspaces();
  const close = () => show(null);
  if (shown === 'new') return <NewWorkspaceDialog onClose={close} />;
  if (!shown || !active) return null;
  switch (shown) {
    case 'edit':
      return (
        <EditWorkspaceDialog
          workspace={active}
          isOnly={workspaces.length < 2}
          onArchive={() => show('archive')}
          onDelete={() => show('delete')}
          onClose={close}
        />
      );
    case 'archive':
      return <ArchiveWorkspaceDialog workspace={active} onClose={close} />;
    case 'delete':
      return <DeleteWorkspaceDialog workspace={active} onClose={close} />;
  }
}
