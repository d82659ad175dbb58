/*
 * Hooks with which library screens change, delete and share documents and skills. Each pairs a
 * server call with the refresh of the lists it affects, so callers need not do that themselves.
 * Deleting and sharing also hand back a dialog, which does nothing until the caller renders it.
 */
import { useState, type ReactNode } from 'react';
import { useHasOrganization } from '#renderer/sharing/queries.ts';
import { useEntityShare } from '#renderer/sharing/ShareEntityDialog.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { factsOf, type LibraryItem } from './model.ts';
import { useRefreshLibrary } from './queries.ts';

/** Changes the fields of a document; the lists show it when the call has settled. */
export function useUpdateDoc() {
  // Runs on failure too, so the lists go back to what the server holds.
  const refresh = useRefreshLibrary();
  return api.knowledgeDocs.update.useMutation({ onError: toastError, onSettled: refresh });
}

/**
 * Returning the invalidation keeps the mutation pending until the skill list has been fetched
 * again.
 */
export function useUpdateSkill() {
  const { skills } = api.useUtils();
  return api.skills.update.useMutation({ onError: toastError, onSettled: () => skills.list.invalidate() });
}

/** Deletes a document or a skill once the owner has confirmed. The caller places `dialog`. */
export function useDeleteItem(onDeleted?: (id: string) => void) {
  // The item is also the open state: null means no dialog, and asking for another item replaces
  // it.
  const [item, setItem] = useState<LibraryItem | null>(null);
  const { skills } = api.useUtils();
  const refresh = useRefreshLibrary();
  // Shared by both mutations. The id comes from the call's own variables and not from `item`,
  // which may be null by the time the answer arrives.
  const outcome = {
    onError: toastError,
    onSuccess: (_answer: unknown, { id }: { id: string }) => {
      setItem(null);
      onDeleted?.(id);
      void refresh();
      void skills.list.invalidate();
    },
  };
  const deleteDoc = api.knowledgeDocs.delete.useMutation(outcome);
  const deleteSkill = api.skills.delete.useMutation(outcome);
  // Also gives `deleteDoc` when nothing is asked, which has no effect, as the dialog is not drawn
  // then.
  const deletion = item?.kind === 'skill' ? deleteSkill : deleteDoc;
  const dialog = item && (
    <ConfirmDialog
      open
      onOpenChange={() => setItem(null)}
      title={`Delete “${factsOf(item).name}”?`}
      description={
        item.kind === 'doc' && item.doc.sourceVaultId
          ? 'The file on your computer stays, and the next sync brings it back. Pause it to keep agents from reading it.'
          : 'Agents can no longer use it. This cannot be undone.'
      }
      confirmLabel="Delete"
      variant="danger"
      pending={deletion.isPending}
      onConfirm={() => deletion.mutate({ id: factsOf(item).id })}
    />
  );
  return { askToDelete: setItem, dialog };
}

/** Without `share` no screen offers it: a document needs an organization, a skill can also leave as a file. */
export function useKnowledgeShare(kind: LibraryItem['kind'] = 'doc'): {
  share: ((item: LibraryItem) => void) | undefined;
  dialog: ReactNode;
} {
  const { share, dialog } = useEntityShare();
  const shareItem = (item: LibraryItem) =>
    share(item.kind === 'doc' ? 'knowledgeDoc' : 'skill', factsOf(item).id, factsOf(item).name);
  // `useHasOrganization` stands on the left of `||` so that it runs on every render; behind `kind
  // === 'skill'` it would be skipped for skills, which breaks the rule of hooks.
  return { share: useHasOrganization() || kind === 'skill' ? shareItem : undefined, dialog };
}
