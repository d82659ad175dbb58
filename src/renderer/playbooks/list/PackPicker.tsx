/*
 * Offers the ready-made packs in a dialog and installs the chosen one into the active workspace.
 * The dialog is mounted only while it is open and loads the list when it mounts. A successful
 * install refreshes the cached data, closes the dialog and goes on to the pack's landing playbook,
 * if it has one. A failed install leaves the dialog open with the reason next to Cancel.
 */
import { Package } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { Refusal } from '#renderer/sharing/notices.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';

interface PackPickerProps {
  /** The page to go on to, where the pack asks its questions. */
  pathOf: (playbookId: string) => string;
}

/** The way to the ready-made packs after the first run, and in every further workspace. */
export function PackPicker(props: PackPickerProps) {
  // Closing unmounts the dialog, so an error from an earlier install is gone when it is opened
  // again.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>
        <Package />
        Packs
      </Button>
      {isOpen && <PackDialog {...props} onClose={() => setIsOpen(false)} />}
    </>
  );
}

function PackDialog({ pathOf, onClose }: PackPickerProps & { onClose: () => void }) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  // With a stale time of 0 a cached list is loaded again on each opening, so the installed marks
  // do not rest on old data.
  const { data, error, refetch } = api.solutionPacks.list.useQuery({ workspaceId }, { staleTime: 0 });
  const install = api.solutionPacks.install.useMutation({
    async onSuccess({ landingPlaybookId, missingCredential }) {
      // The missing key does not undo the install; it only adds a hint to the toast.
      toast.success('Pack added', {
        description: missingCredential && 'It still needs a key. Add it under Credentials in Settings.',
      });
      // The whole cache is marked stale because a pack brings an agent as well as workflows, so
      // more than this list changes. It is not awaited, so the dialog does not wait for the
      // reloads.
      void utils.invalidate();
      onClose();
      // Without a landing playbook the owner stays on the current page.
      if (landingPlaybookId) await navigate(pathOf(landingPlaybookId));
    },
  });
  // Packs that carry a listedWith value get no row of their own. The result stays undefined until
  // data arrives, which tells loading apart from an empty list.
  const packs = data?.filter(({ listedWith }) => !listedWith);
  // While an install is pending the dialog ignores requests to close, and every pack's button but
  // the one in progress is disabled, so installs go one at a time. An unavailable pack shows its
  // reason in place of the tagline and has no button. The error state appears only if there is no
  // list at all; a failed reload keeps the rows already loaded.
  return (
    <Dialog
      open
      onOpenChange={() => install.isPending || onClose()}
      title="Ready-made packs"
      description="A pack brings an agent and its workflows. Nothing runs until you start or schedule it."
      actions={
        <>
          {install.error && <Refusal text={install.error.message} />}
          <Button variant="quiet" disabled={install.isPending} onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      {!packs &&
        (error ? <ErrorState detail={error.message} onRetry={() => void refetch()} /> : <LoadingRows />)}
      <ul className="divide-y divide-line">
        {packs?.map(({ id: packId, name, tagline, installed, unavailableReason }) => (
          <li key={packId} className="flex items-center gap-3 py-2.5 text-ui">
            <div className="min-w-0 flex-1">
              <p className="font-medium">{name}</p>
              <p className="text-ink-2">{unavailableReason ?? tagline}</p>
            </div>
            {installed && <Pill tone="done">Added</Pill>}
            {!unavailableReason && (
              <Button
                size="sm"
                aria-label={`${installed ? 'Reinstall' : 'Add'} ${name}`}
                disabled={install.isPending && install.variables.packId !== packId}
                pending={install.isPending && install.variables.packId === packId}
                onClick={() => install.mutate({ workspaceId, packId })}
              >
                {installed ? 'Reinstall' : 'Add'}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
