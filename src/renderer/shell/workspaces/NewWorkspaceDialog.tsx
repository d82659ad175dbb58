/*
 * Creates a workspace from the shared form and then opens it, all inside one guarded workspace
 * change.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { changeProject } from './projectChangeGuard.ts';
import { useEnterWorkspace } from './useEnterWorkspace.ts';
import { WorkspaceFormDialog, type WorkspaceFields } from './WorkspaceFormDialog.tsx';

interface NewWorkspaceDialogProps {
  onClose: () => void;
}

export function NewWorkspaceDialog({ onClose }: NewWorkspaceDialogProps) {
  const enterWorkspace = useEnterWorkspace();
  const { mutateAsync: create, isPending, error } = api.projects.create.useMutation();
  const save = (fields: WorkspaceFields) =>
    changeProject(async () => {
      // A failed create throws here, so the form stays open with its input and nothing is entered.
      // While a guard declines or another change runs, this callback is not reached and no
      // workspace is created.
      const { id } = await create(fields);
      onClose();
      enterWorkspace(id);
    });
  return (
    <WorkspaceFormDialog
      title="New workspace"
      description="It starts empty, with its own rooms, documents and agents."
      initial={{ name: '', emoji: null, color: null }}
      saveLabel="Create workspace"
      pending={isPending}
      error={error?.message}
      // The form shows why it failed.
      onSave={(fields) => void save(fields).catch(() => {})}
      onClose={onClose}
    />
  );
}
