/*
 * Asks before a workspace is archived, then moves the window to whichever one is active afterwards
 * and offers to undo it. Archiving and undoing both run through `changeProject`. When archiving
 * fails, the steps after it are skipped, so the dialog stays open and shows the error.
 */
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { changeProject } from './projectChangeGuard.ts';
import { useEnterWorkspace } from './useEnterWorkspace.ts';
import type { Workspace } from './useWorkspaces.ts';

interface ArchiveWorkspaceDialogProps {
  workspace: Workspace;
  onClose: () => void;
}

export function ArchiveWorkspaceDialog({ workspace: { id, name }, onClose }: ArchiveWorkspaceDialogProps) {
  const enterWorkspace = useEnterWorkspace();
  const utils = api.useUtils();
  const { mutateAsync: archive, isPending, error } = api.projects.archive.useMutation();

  const bringBack = async () => {
    // Restored first, then made active, and entered only when both calls have succeeded.
    await utils.client.projects.update.mutate({ id, archivedAt: null });
    await utils.client.projects.setActive.mutate({ id });
    enterWorkspace(id);
  };
  const offerUndo = () =>
    toast(`“${name}” is archived.`, {
      action: {
        label: 'Undo',
        // The dialog is closed by now, so a failure can only be told in another toast.
        onClick: () => void changeProject(bringBack).catch((failure: Error) => toast.error(failure.message)),
      },
    });

  const confirm = () =>
    changeProject(async () => {
      await archive({ id });
      // Asked after archiving, since the answer may differ from before; without an active
      // workspace the window enters none.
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
      description="It leaves your list of workspaces. Nothing in it is deleted, and its schedules keep running."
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
