/*
 * Asks for a preview of a shared item, draws its contents in a confirmation dialog and, on
 * confirming, sends the preview's `sharedAt` along as the expected version. If the server answers
 * with a conflict, the dialog stays open and fetches the preview again, so the owner decides anew
 * on what is there now. `onClose` tells the caller whether anything was added.
 */
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { DocumentFacts, Refusal } from './notices.tsx';
import { PackageContents, SetupChecklist } from './PackageContents.tsx';
import { type ListedItem, ONE_LOOK } from './queries.ts';

/** Shows what a shared item holds, and adds exactly the version that it shows. */
export function AddConfirm({ item, onClose }: { item: ListedItem; onClose: (wasAdded: boolean) => void }) {
  const asked = { workspaceId: useActiveProjectId(), sharedId: item.id };
  const { orgSharedDocs, agents, playbooks, jobs, skills, knowledgeDocs, artifacts, connections } =
    api.useUtils();
  const preview = api.orgSharedDocs.previewAdd.useQuery(asked, ONE_LOOK);
  // React Query keeps handing out the former data during a refetch and after a failed one. Here
  // that counts as nothing, so the old contents vanish and the confirm button stays disabled until
  // a new preview is in.
  const shown = preview.isFetching || preview.error ? undefined : preview.data;
  // The list's item gives the dialog its heading before the preview arrives. Its `sharedAt` is not
  // sent, because the button is disabled without `shown`.
  const { title, sharedBy, sharedAt, kind } = shown ?? item;
  const add = api.orgSharedDocs.add.useMutation({
    // All these lists are marked stale whatever the `kind`, so nothing here has to work out what
    // the package held.
    onSuccess() {
      toast.success(`Added “${title}”`);
      for (const queries of [agents, playbooks, jobs, skills, knowledgeDocs, artifacts, connections])
        void queries.invalidate();
      onClose(true);
    },
    onError({ data, message }) {
      // Other failures are reported and leave the preview as it is. Only a conflict, an item
      // shared again in the meantime, makes it worth fetching once more.
      if (data?.code !== 'CONFLICT') return void toast.error('Could not add it', { description: message });
      toast('Shared again since you looked', { description: 'Here is the new version.' });
      void preview.refetch();
    },
    // After a failure too: a conflict means that the list behind this dialog is out of date as
    // well.
    onSettled: () => void orgSharedDocs.status.invalidate(),
  });

  return (
    <ConfirmDialog
      open
      onOpenChange={() => onClose(false)}
      className="max-w-140"
      title={`Add “${title}” to this project`}
      description={`Shared by ${sharedBy.name} · ${formatTimeAgo(sharedAt)}. You get your own editable ${kind === 'document' ? 'copy' : 'copies'}.`}
      confirmLabel="Add to this project"
      disabled={!(shown?.description ?? shown?.document) || Boolean(shown?.problem)}
      pending={add.isPending}
      onConfirm={() => add.mutate({ ...asked, expectedSharedAt: sharedAt })}
    >
      <div className="mt-4 grid gap-3 text-ui">
        {preview.isFetching ? (
          <p role="status" className="flex items-center gap-2 text-ink-2">
            <Spinner /> Opening the package…
          </p>
        ) : (
          preview.error && <Refusal text={preview.error.message} />
        )}
        {shown?.problem && <Refusal text={shown.problem} />}
        {shown?.description && (
          <div className="rounded-2 bg-well px-3">
            <PackageContents description={shown.description} side="add" />
            <SetupChecklist items={shown.readiness} />
          </div>
        )}
        {shown?.document && <DocumentFacts facts={shown.document} />}
        {shown?.addedBefore && (
          <p className="text-needs-ink">
            You added this {formatTimeAgo(shown.addedBefore)}. Adding again makes a second copy.
          </p>
        )}
      </div>
    </ConfirmDialog>
  );
}
