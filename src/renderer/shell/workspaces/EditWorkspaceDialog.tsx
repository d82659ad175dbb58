/*
 * Edits the name, emoji and colour of one workspace: its current values seed the shared form, and
 * what the form hands back is sent as an update. Archiving and deleting are not done here; their
 * buttons call back to the parent, which shows the matching dialog.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { Workspace } from './useWorkspaces.ts';
import { WorkspaceFormDialog } from './WorkspaceFormDialog.tsx';

interface EditWorkspaceDialogProps {
  workspace: Workspace;
  /** There is nowhere to go from the only one. */
  isOnly: boolean;
  onArchive: () => void;
  onDelete: () => void;
  onClose: () => void;
}

export function EditWorkspaceDialog({
  workspace,
  isOnly,
  onArchive,
  onDelete,
  onClose,
}: EditWorkspaceDialogProps) {
  const utils = api.useUtils();
  const update = api.projects.update.useMutation({
    // Runs after a successful update, so a refused save leaves the form open with its message. The
    // refetch is started but not awaited, so the dialog closes without waiting for the new list.
    onSuccess: () => {
      void utils.projects.invalidate();
      onClose();
    },
  });
  const { id, name, emoji, color } = workspace;
  return (
    <WorkspaceFormDialog
      title="Edit workspace"
      initial={{ name, emoji, color }}
      saveLabel="Save"
      pending={update.isPending}
      error={update.error?.message}
      onSave={(fields) => update.mutate({ id, ...fields })}
      onClose={onClose}
      moreActions={
        !isOnly && (
          <span className="ml-auto flex gap-2">
            <Button variant="quiet" onClick={onArchive}>
              Archive…
            </Button>
            {/* The first workspace shares its folder with Tavrin's own data. */}
            {id !== DEFAULT_WORKSPACE_ID && (
              <Button
                variant="quiet"
                onClick={onDelete}
                className="text-failed-ink live:hover:text-failed-ink"
              >
                Delete…
              </Button>
            )}
          </span>
        )
      }
    />
  );
}
