/*
 * Shows the earlier versions of a document and brings one of them back. It has two views, the grid
 * of thumbnails and the comparison of one version with the present text, and both restore through
 * the same `restore`. Each view is a dialog that is open as long as it is mounted, so closing
 * means that the parent takes it away through `onClose`. Restoring runs in a fixed order: save the
 * editor, restore on the server, refresh the page, close.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { PaperThumb } from '../thumbnails/PaperThumb.tsx';
import { VersionChanges } from './VersionChanges.tsx';
import { useRefreshArtifact, type DocumentSaving } from './useDocumentSaving.ts';

interface VersionsDialogProps {
  artifact: ArtifactRow;
  /**
   * Resolves to false when the edits could not be stored, and `restore` then stops.
   */
  saveIfDirty: DocumentSaving['saveIfDirty'];
  onClose: () => void;
}

/** What the document said before an agent, a rewrite or the owner replaced it. */
export function VersionsDialog({ artifact, saveIfDirty, onClose }: VersionsDialogProps) {
  const { id, name, type } = artifact;
  const utils = api.useUtils();
  const refresh = useRefreshArtifact(id);
  // The version now being restored, or undefined. In the grid its button shows the progress, and
  // all Restore buttons are disabled, so two cannot run at once.
  const [restoringId, setRestoringId] = useState<string>();
  // An id and not the version itself: it is looked up in the list at each render, and an id that
  // is no longer there leads back to the grid.
  const [comparedId, setComparedId] = useState<string>();
  // Zero for both times: the list is fetched at every opening and dropped after closing, since
  // versions can be added in between.
  const { data, error, refetch } = api.artifacts.listVersions.useQuery({ id }, { staleTime: 0, gcTime: 0 });

  // Catches its own failures, which is why the buttons can call it with `void`.
  const restore = async (versionId: string) => {
    setRestoringId(versionId);
    try {
      // So that what stands in the editor now is a version afterwards.
      if (!(await saveIfDirty())) return;
      // Called on the plain client, not through a mutation hook, so it is one awaited step among
      // the others and its failure reaches the catch below.
      await utils.client.artifacts.restoreVersion.mutate({ artifactId: id, versionId });
      // Awaited before the dialog goes, so the message and the closing come after the refresh has
      // settled.
      await refresh();
      toast.success('Version restored', { description: 'What stood here before is now a version, too.' });
      onClose();
    } catch (failure) {
      // The dialog stays open after a failure, and the user can try again from where they were.
      toastError(failure);
    } finally {
      // Runs after the early return as well. Without it, a save that did not succeed would leave
      // the buttons disabled.
      setRestoringId(undefined);
    }
  };

  // Undefined while the list is loading and while nothing is chosen, because `comparedId` then
  // matches no version.
  const compared = data?.find((version) => version.id === comparedId);
  if (compared) {
    return (
      <Dialog
        open
        onOpenChange={onClose}
        title={summaryOf(compared.changeSummary)}
        description="Restoring it takes out what is struck through, and brings in what is underlined."
        className="max-w-160"
        actions={
          <>
            <Button
              variant="accent"
              pending={restoringId !== undefined}
              onClick={() => void restore(compared.id)}
            >
              Restore
            </Button>
            <Button onClick={() => setComparedId(undefined)}>All versions</Button>
          </>
        }
      >
        <VersionChanges id={id} versionId={compared.id} />
      </Dialog>
    );
  }

  // Error and loading show only without data. A failed later fetch leaves the list that is already
  // there in place.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Versions"
      description="Tavrin keeps a copy whenever an agent or a rewrite replaces the text, and when you replace somebody else's."
      className="max-w-160"
    >
      {error && !data && <ErrorState text={error.message} onRetry={() => void refetch()} />}
      {!error && !data && <LoadingRows />}
      {data?.length === 0 && (
        <p className="text-ui text-ink-2">There is no earlier version of this document.</p>
      )}
      <ul className="grid grid-cols-3 gap-4">
        {data?.map((version) => (
          <li key={version.id} className="flex min-w-0 flex-col gap-1.5 text-ui">
            <button
              type="button"
              aria-label={`Compare: ${summaryOf(version.changeSummary)}`}
              title="See what it would change"
              className="group rounded-2"
              onClick={() => setComparedId(version.id)}
            >
              <PaperThumb type={type} name={name} preview={version.preview} />
            </button>
            <p className="line-clamp-2 wrap-anywhere" title={summaryOf(version.changeSummary)}>
              {summaryOf(version.changeSummary)}
            </p>
            <div className="mt-auto flex items-center justify-between gap-2 text-small text-ink-3">
              <RelativeTime iso={version.createdAt} />
              <Button
                size="sm"
                aria-label={`Restore: ${summaryOf(version.changeSummary)}`}
                pending={restoringId === version.id}
                disabled={restoringId !== undefined}
                onClick={() => void restore(version.id)}
              >
                Restore
              </Button>
            </div>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}

/** A rewrite is noted by the name of its action. */
const summaryOf = (summary: string | null): string =>
  summary?.replace(
    /^Before: ([a-z]+(?:_[a-z]+)+)$/,
    (_all, action: string) => `Before: ${action.replaceAll('_', ' ')}`,
  ) ?? 'Earlier version';
