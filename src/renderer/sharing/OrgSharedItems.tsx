/** What the organization shares: to add to this project, or, for one's own, to take back. */
import { Building2, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { ItemKind } from '#shared/organizationItems.ts';
import { AddConfirm } from './AddConfirm.tsx';
import { type ListedItem, useHasOrganization } from './queries.ts';

/**
 * A full record, so a new kind without a plural does not compile. 'doc' and 'document' are two
 * different kinds and easily mixed up.
 */
const PLURALS: Record<ItemKind, string> = {
  doc: 'knowledge documents',
  document: 'documents',
  agent: 'agents',
  skill: 'skills',
  workflow: 'workflows',
};

/** The button for a screen's heading, with its dialog. Draws nothing for an owner without an organization. */
export function FromOrganizationButton({
  kind,
  ...look
}: {
  kind: ItemKind;
  size?: 'sm';
  className?: string;
}) {
  // Stands before the early return, since React needs the same hooks in the same order on every
  // render.
  const [isOpen, setOpen] = useState(false);
  if (!useHasOrganization()) return null;
  // The dialog is mounted only while open, so the shared items are not asked for until someone
  // presses the button, and each opening starts without a leftover confirmation.
  return (
    <>
      <Button {...look} onClick={() => setOpen(true)}>
        <Building2 />
        From your organization
      </Button>
      {isOpen && <OrgSharedItemsDialog kind={kind} onClose={() => setOpen(false)} />}
    </>
  );
}

/**
 * Adding an item closes the dialog just as dismissing it does. The id of a new knowledge document
 * is not used here; a caller that needs it draws `OrgSharedItems` itself.
 */
export function OrgSharedItemsDialog({ kind, onClose }: { kind: ItemKind; onClose: () => void }) {
  return (
    <Dialog
      open
      onOpenChange={onClose}
      className="max-w-140"
      title="From your organization"
      description={`The ${PLURALS[kind]} that you and your colleagues have shared.`}
    >
      <OrgSharedItems kind={kind} onAdded={onClose} />
    </Dialog>
  );
}

/** `docId` names a new knowledge document. That kind alone is added without a confirmation. */
export function OrgSharedItems({ kind, onAdded }: { kind: ItemKind; onAdded: (docId?: string) => void }) {
  const workspaceId = useActiveProjectId();
  const { orgSharedDocs, knowledgeDocs } = api.useUtils();
  // With `staleTime: 0` a cached answer is out of date at once, so each opening asks again while
  // the cached list can already be shown.
  const status = api.orgSharedDocs.status.useQuery({ workspaceId, kinds: [kind] }, { staleTime: 0 });
  // This and `doomed` hold the whole item and not its id, so an open confirmation keeps its title
  // even if a refetch drops the item from the list.
  const [confirming, setConfirming] = useState<ListedItem>();
  const [doomed, setDoomed] = useState<ListedItem>();
  // Undefined until there is an answer, and empty when nothing is shared; the code below treats
  // the two differently.
  const items = status.data?.docs.filter((item) => item.kind === kind);
  // The callbacks below get only the variables of their call, so the title is looked up by id. An
  // item that has left the list gives an empty title.
  const titleOf = (sharedId: string) => items?.find(({ id }) => id === sharedId)?.title ?? '';

  // Used for the kind 'doc' alone. The other kinds go through `AddConfirm`, which has its own
  // mutation and sends the version that was looked at.
  const add = api.orgSharedDocs.add.useMutation({
    onSuccess(_added, { sharedId }) {
      toast.success(`Added “${titleOf(sharedId)}”`);
      // Returned so that the mutation waits for the knowledge documents to be fetched again. Only
      // then does the callback given to `mutate` pass on the new id, and whoever opens that
      // document can find it in lists that are on the screen.
      return knowledgeDocs.invalidate();
    },
    onError: ({ message }) => toast.error('Could not add it', { description: message }),
    onSettled: () => void orgSharedDocs.status.invalidate(),
  });
  const remove = api.orgSharedDocs.remove.useMutation({
    // Runs before `onSettled` asks for a new list, so the title of the removed item can still be
    // found.
    onSuccess: (_answer, { sharedId }) => toast.success(`Removed “${titleOf(sharedId)}”`),
    onError: ({ message }) => toast.error('Could not remove it', { description: message }),
    onSettled() {
      // The confirmation closes after a failure as well; the toast then says what went wrong, and
      // the item stays in the list.
      setDoomed(undefined);
      void orgSharedDocs.status.invalidate();
    },
  });
  // React Query drops a callback given to `mutate` once the component has unmounted, while those
  // given to the hook still run. An owner who has left therefore still gets the toast, but
  // `onAdded` is not called.
  const startAdding = (item: ListedItem) =>
    kind === 'doc'
      ? // Only while the list is still open: an owner who has left is not taken away from what they do now.
        add.mutate({ workspaceId, sharedId: item.id }, { onSuccess: ({ docId }) => onAdded(docId) })
      : setConfirming(item);

  // Data is tested before the error, so a failed refetch leaves the present list on the screen.
  // The error takes its place only when there has been no answer at all.
  if (!items) {
    if (!status.error) return <LoadingRows rows={3} />;
    return <ErrorState text={status.error.message} onRetry={() => void status.refetch()} />;
  }
  return (
    <>
      {items.length === 0 && (
        <EmptyState
          icon={Building2}
          title={`No shared ${PLURALS[kind]} yet`}
          text="When you or a colleague share one with the organization, it appears here."
        />
      )}
      <ul className="divide-y divide-line text-ui">
        {items.map((item) => {
          // Compared with the id of the call that is under way, so only the pressed row shows as
          // pending and the other rows are disabled meanwhile. A mutation hook follows just its
          // latest call: a second one in parallel would take over the pending state, and the first
          // would lose its `onAdded`.
          const isAdding = add.isPending && add.variables.sharedId === item.id;
          return (
            <li key={item.id} className="flex items-center gap-2 py-2.5">
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium">{item.title}</p>
                <p className="truncate text-small text-ink-2">
                  Shared by {item.mine ? 'you' : item.sharedBy.name} · {formatTimeAgo(item.sharedAt)}
                </p>
              </div>
              {status.data?.addedHere.includes(item.id) && <Pill tone="done">Added</Pill>}
              {item.mine && (
                <IconButton
                  icon={Trash2}
                  label={`Remove ${item.title}`}
                  disabled={add.isPending}
                  onClick={() => setDoomed(item)}
                />
              )}
              <Button
                size="sm"
                aria-label={`Add ${item.title}`}
                pending={isAdding}
                disabled={add.isPending && !isAdding}
                onClick={() => startAdding(item)}
              >
                Add
              </Button>
            </li>
          );
        })}
      </ul>
      {confirming && (
        <AddConfirm
          item={confirming}
          onClose={(wasAdded) => {
            setConfirming(undefined);
            // No id goes along, as `AddConfirm` reports only whether something was added. After a
            // cancel the list stays open for another choice.
            if (wasAdded) onAdded();
          }}
        />
      )}
      {doomed && (
        <ConfirmDialog
          open
          onOpenChange={() => setDoomed(undefined)}
          title={`Remove “${doomed.title}”?`}
          description="Nobody in your organization can add it any more. Your own, and the copies that were added, stay."
          confirmLabel="Remove"
          variant="danger"
          pending={remove.isPending}
          onConfirm={() => remove.mutate({ sharedId: doomed.id })}
        />
      )}
    </>
  );
}
