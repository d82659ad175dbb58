import { Copy, Ellipsis, History, Pencil, Share2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useEntityShare } from '#renderer/sharing/ShareEntityDialog.tsx';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { shownPlace } from '#renderer/shell/shownPlaces.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { draftPath } from './authoring/draftPlacement.ts';
import { playbookPath } from './PlaybooksLayout.tsx';
import { UnsentMessages } from './UnsentMessages.tsx';

interface Named {
  id: string;
  name: string;
}

/** The menu of a workflow, wherever it stands. The caller places the dialog. */
export function usePlaybookActions(onDeleted?: () => void) {
  const navigate = useNavigate();
  const { playbooks, jobs, hooks, runs } = api.useUtils();
  const [doomed, setDoomed] = useState<Named>();
  const { share, dialog: shareDialog } = useEntityShare();
  const refresh = () => {
    for (const query of [playbooks.list, jobs.list, hooks.list, runs.list]) void query.invalidate();
  };
  const workspaceId = useActiveProjectId();
  const fork = api.authoring.forkPlaybook.useMutation({
    onMutate: fromHere,
    onSuccess({ authoringSessionId }, _sent, leadOn) {
      leadOn('The workflow is ready to edit', () => void navigate(draftPath(authoringSessionId)));
    },
    onError: toastError,
  });
  const duplicate = api.playbooks.duplicate.useMutation({
    onSuccess({ id, name }) {
      refresh();
      toast.success(`Created "${name}"`, {
        ...offer('Open', () => void navigate(playbookPath(id))),
      });
    },
    onError: toastError,
  });
  const remove = api.playbooks.delete.useMutation({
    onMutate: shownPlace,
    onSuccess(_done, _sent, place) {
      refresh();
      setDoomed(undefined);
      toast.success('Workflow deleted');
      if (place === shownPlace()) onDeleted?.();
    },
    onError: toastError,
  });
  return {
    menuOf: ({ id, name }: Named) => (
      <Menu
        align="end"
        trigger={<IconButton icon={Ellipsis} label={`Actions for ${name}`} className="relative" />}
      >
        <MenuItem
          icon={Pencil}
          disabled={fork.isPending}
          onSelect={() => fork.mutate({ workspaceId, playbookId: id, createdBy: 'user' })}
        >
          Edit
        </MenuItem>
        <MenuItem icon={History} onSelect={() => void navigate(`/jobs/${encodeURIComponent(id)}`)}>
          Open history
        </MenuItem>
        <MenuItem icon={Copy} disabled={duplicate.isPending} onSelect={() => duplicate.mutate({ id })}>
          Duplicate
        </MenuItem>
        <MenuItem icon={Share2} onSelect={() => share('playbook', id, name)}>
          Share
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={Trash2} destructive onSelect={() => setDoomed({ id, name })}>
          Delete
        </MenuItem>
      </Menu>
    ),
    dialog: doomed ? (
      <ConfirmDialog
        open
        onOpenChange={() => setDoomed(undefined)}
        title={`Delete "${doomed.name}"?`}
        description="Its runs, its schedule and the automations that start it are deleted with it, and a run in progress is cancelled. This cannot be undone."
        confirmLabel="Delete workflow"
        variant="danger"
        pending={remove.isPending}
        onConfirm={() => remove.mutate({ id: doomed.id })}
      >
        <UnsentMessages of={{ playbookId: doomed.id }} />
      </ConfirmDialog>
    ) : (
      shareDialog
    ),
  };
}
