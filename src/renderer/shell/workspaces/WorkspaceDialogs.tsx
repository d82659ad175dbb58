/*
 * Shows at most one workspace dialog, chosen by a shared store, so that any caller can open one by
 * name. Edit leads on to archive or delete by writing another name to that store, which replaces
 * the form with the next dialog. Creating and archiving can change which workspace is open, so
 * they run inside the change guard; a plain edit does not. Each of these actions closes its dialog
 * after the server call has succeeded, so a failure stays visible where it happened.
 */
import { toast } from 'sonner';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { api } from '../procedures/index.ts';
import { DeleteWorkspaceDialog } from './DeleteWorkspaceDialog.tsx';
import { changeProject } from './projectChangeGuard.ts';
import { useEnterWorkspace, useReopenWorkspace } from './useEnterWorkspace.ts';
import { useWorkspaces, type Workspace } from './useWorkspaces.ts';
import { useWorkspaceDialog } from './workspaceDialog.ts';
import { WorkspaceFormDialog, type WorkspaceFields } from './WorkspaceFormDialog.tsx';

/** The dialog about workspaces that is open, if any. All but the first are about the open workspace. */
export function WorkspaceDialogs() {
  const { shown, show } = useWorkspaceDialog();
  const { workspaces, active } = useWorkspaces();
  const close = () => show(null);
  // Handled before the check for an open workspace, because creating one needs none.
  if (shown === 'new') return <NewWorkspaceDialog onClose={close} />;
  // The open workspace is undefined until its query has answered; a dialog asked for earlier
  // appears once it is known.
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

interface NewWorkspaceDialogProps {
  onClose: () => void;
}

function NewWorkspaceDialog({ onClose }: NewWorkspaceDialogProps) {
  const enterWorkspace = useEnterWorkspace();
  const { mutateAsync: create, isPending, error } = api.projects.create.useMutation();
  // The guard is asked before anything is created, so declining leaves no workspace behind.
  const save = (fields: WorkspaceFields) =>
    changeProject(async () => {
      // The new id comes from the server's answer. A rejection skips the two steps below and
      // travels through the guard, which releases its lock, to the catch at the form.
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

interface EditWorkspaceDialogProps {
  workspace: Workspace;
  /** There is nowhere to go from the only one. */
  isOnly: boolean;
  onArchive: () => void;
  onDelete: () => void;
  onClose: () => void;
}

function EditWorkspaceDialog({ workspace, isOnly, onArchive, onDelete, onClose }: EditWorkspaceDialogProps) {
  const utils = api.useUtils();
  const update = api.projects.update.useMutation({
    // Invalidating the whole projects router also refreshes the separately fetched workspace, not
    // just the list.
    onSuccess: () => {
      void utils.projects.invalidate();
      onClose();
    },
  });
  // The id stays out of the form's values and is joined to them again on save, so the form can
  // serve new workspaces too.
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

interface ArchiveWorkspaceDialogProps {
  workspace: Workspace;
  onClose: () => void;
}

function ArchiveWorkspaceDialog({ workspace: { id, name }, onClose }: ArchiveWorkspaceDialogProps) {
  const enterWorkspace = useEnterWorkspace();
  const reopen = useReopenWorkspace();
  const utils = api.useUtils();
  const { mutateAsync: archive, isPending, error } = api.projects.archive.useMutation();

  // The toast outlives the dialog, so it works from the id and name captured here. Undo starts a
  // guarded change of its own, later, when the one that archived has normally ended; during
  // another change it would do nothing.
  const offerUndo = () =>
    toast(
      `“${name}” is archived.`,
      offer('Undo', () => void reopen(id)),
    );

  // The order matters: archive, ask which workspace is active now, close, enter it, then offer the
  // undo. If archiving or the query fails, the dialog stays open and no toast claims success.
  const confirm = () =>
    changeProject(async () => {
      await archive({ id });
      // Asked through the plain client, past the query cache, because a cached answer may still
      // name the workspace that was just archived. A null answer skips the switch.
      const next = await utils.client.projects.getActive.query();
      onClose();
      if (next) enterWorkspace(next.id);
      offerUndo();
    });
  return (
    <ConfirmDialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={`Archive “${name}”?`}
      description="It leaves your list of workspaces. Nothing in it is deleted, and its schedules keep running. The workspace menu opens it again."
      confirmLabel="Archive workspace"
      pending={isPending}
      // The dialog shows why it failed.
      onConfirm={() => void confirm().catch(() => {})}
    >
      {error && (
        <p role="alert" className="mt-2 text-ui text-failed-ink">
          {error.message}
        </p>
      )}
    </ConfirmDialog>
  );
}
