/*
 * Carries out what the folder and vault menus ask for. Menus write a request into a small store,
 * and `LibraryFolderActions`, which must be mounted for that, picks it up. New documents and syncs
 * start at once, deleting and disconnecting wait for a dialog, and renaming is left to
 * `useFolderNaming`. A null action means that nothing is asked. Moves to another place happen only
 * if the owner is still where he was when the call began.
 */
import { FilePlus, Pencil, RefreshCw, Trash2, Unplug } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { toast } from 'sonner';
import { create } from 'zustand';
import { api } from '#renderer/shell/procedures/index.ts';
import { shownPlace } from '#renderer/shell/shownPlaces.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { countOf } from '#shared/countOf.ts';
import { isSystemFolder, selectionKey } from './model.ts';
import { useFolders, useLibraryPlace, useRefreshLibrary } from './queries.ts';

/**
 * One request at a time. `count` and `name` travel along so that a dialog can be worded without
 * looking anything up.
 */
type PanelAction =
  | { kind: 'new' | 'rename'; folder: string }
  | { kind: 'delete'; folder: string; count: number }
  | { kind: 'sync'; vaultId: string }
  | { kind: 'disconnect'; vaultId: string; name: string; count: number };

/** Menus and buttons only ask. The folder column renames in place; `LibraryFolderActions` does the rest. */
export const useLibraryPanelActions = create<{ action: PanelAction | null; syncing: readonly string[] }>(
  () => ({ action: null, syncing: [] }),
);

/**
 * Replaces whatever was asked before; null withdraws it. `setState` merges, so `syncing` is left
 * alone.
 */
export const request = (action: PanelAction | null): void => useLibraryPanelActions.setState({ action });

/**
 * System folders offer only a new document, since renaming or deleting them is not on the menu.
 */
export function LibraryFolderMenu({ folder, count }: { folder: string; count: number }) {
  return (
    <>
      <MenuItem icon={FilePlus} onSelect={() => request({ kind: 'new', folder })}>
        New doc in this folder
      </MenuItem>
      {!isSystemFolder(folder) && (
        <>
          <MenuSeparator />
          <MenuItem icon={Pencil} onSelect={() => request({ kind: 'rename', folder })}>
            Rename folder
          </MenuItem>
          <MenuItem icon={Trash2} destructive onSelect={() => request({ kind: 'delete', folder, count })}>
            Delete folder
          </MenuItem>
        </>
      )}
    </>
  );
}

export function LibraryVaultMenu(vault: { vaultId: string; name: string; count: number }) {
  return (
    <>
      <MenuItem icon={RefreshCw} onSelect={() => request({ kind: 'sync', vaultId: vault.vaultId })}>
        Sync now
      </MenuItem>
      <MenuItem icon={Unplug} onSelect={() => request({ kind: 'disconnect', ...vault })}>
        Disconnect
      </MenuItem>
    </>
  );
}

/**
 * The address form of a folder, compared and navigated to as text: `Prices` gives `manual:Prices`.
 */
const manualKey = (folder: string) => selectionKey({ kind: 'manual', folder });

/**
 * Renames and creates folders by name. Both end by changing the shared request, which closes the
 * naming or starts the first document.
 */
export function useFolderNaming() {
  const workspaceId = useActiveProjectId();
  const { folders } = useFolders();
  const { selection, go } = useLibraryPlace();
  const refresh = useRefreshLibrary();
  const { mutate: rename } = api.knowledgeDocs.renameFolder.useMutation({
    onError: toastError,
    onSuccess: ({ affected }, { oldName, newName }) => {
      void refresh();
      // Only when the renamed folder is the one on screen; otherwise the address would keep a name
      // that no longer holds its documents.
      if (selectionKey(selection) === manualKey(oldName)) go({ folder: manualKey(newName) }, true);
      toast.success(`Renamed to ${newName} (${affected} docs)`);
      // Reached on success only. After a failure the request stands, and the name can be
      // corrected.
      request(null);
    },
  });
  return {
    renameFolder(oldName: string, newName: string) {
      // The comparison is exact, so changing `prices` to `Prices` is sent to the server.
      if (newName === oldName) request(null);
      else rename({ workspaceId, oldName, newName });
    },
    /** False when the name is taken. A folder is there as soon as a document names it. */
    createFolder(folder: string): boolean {
      // Case is ignored here: `prices` is refused when `Prices` exists.
      if (folders.some((other) => other.folder.toLowerCase() === folder.toLowerCase())) {
        toast.error(`Folder "${folder}" already exists`);
        return false;
      }
      // Goes to the folder first and then asks for a document in it, as that document is what
      // brings the folder into being.
      go({ folder: manualKey(folder), doc: null });
      request({ kind: 'new', folder });
      return true;
    },
  };
}

/**
 * How many read errors a toast quotes; the rest are only counted.
 */
const MOST_TOLD = 3;

/**
 * Leaves out zero counts: 2 imported, 0 updated and 5 skipped read `Synced: 2 new, 5 unchanged`.
 * With all three at zero it says that the folder is up to date.
 */
function syncSummary({
  imported,
  updated,
  skipped,
}: Record<'imported' | 'updated' | 'skipped', number>): string {
  const parts = Object.entries({ new: imported, updated, unchanged: skipped })
    .filter(([, count]) => count > 0)
    .map(([word, count]) => `${count} ${word}`);
  return parts.length > 0 ? `Synced: ${parts.join(', ')}` : 'Folder is up to date';
}

/**
 * Draws nothing but the two confirm dialogs; the rest happens in effects and mutation callbacks.
 */
export function LibraryFolderActions() {
  const workspaceId = useActiveProjectId();
  const action = useLibraryPanelActions((state) => state.action);
  const { selection, go } = useLibraryPlace();
  const { knowledgeDocs } = api.useUtils();
  const refresh = useRefreshLibrary();

  // What follows a call is given with it, so that it is left out once the owner has gone to another screen.
  const createDoc = api.knowledgeDocs.create.useMutation({
    onError: toastError,
    // The returned refresh is awaited before the `onSuccess` given with the call, so the lists
    // already know the document when the address changes to it.
    onSuccess: (row) => {
      knowledgeDocs.getById.setData({ id: row.id }, row);
      return refresh();
    },
  });
  const sync = api.knowledgeDocs.syncVault.useMutation({
    // Marks the vault as syncing in the shared store, where other components can see it;
    // `onSettled` takes the mark away.
    onMutate: ({ vaultId }) =>
      useLibraryPanelActions.setState(({ syncing }) => ({ syncing: [...syncing, vaultId] })),
    onError: toastError,
    // Files that failed do not make the sync fail: the counts are shown either way, as a warning
    // when there are errors.
    onSuccess({ errors, ...counts }) {
      if (errors.length === 0) return void toast.success(syncSummary(counts));
      // Each begins with the file's name. What could not be read stays as it was last read.
      toast.warning(`${syncSummary(counts)}. ${countOf(errors.length, 'file')} could not be read`, {
        description: errors.slice(0, MOST_TOLD).join('\n'),
      });
    },
    // Runs after success and failure alike, so a failed sync does not leave its vault marked.
    onSettled: (_counts, _error, { vaultId }) => {
      useLibraryPanelActions.setState(({ syncing }) => ({ syncing: syncing.filter((id) => id !== vaultId) }));
      void knowledgeDocs.invalidate();
    },
  });
  // Common end of deleting and disconnecting. `place` is where the owner was when the call began;
  // he is led back to the whole library only if he is still there and was looking at what has
  // gone.
  const finish = (message: string, wasChosen: boolean, place: string) => {
    void refresh();
    if (wasChosen && place === shownPlace()) go({ folder: null, doc: null }, true);
    toast.success(message);
    request(null);
  };
  // What `onMutate` returns, here the place shown at the start, reaches `onSuccess` as its third
  // argument.
  const deleteFolder = api.knowledgeDocs.deleteFolder.useMutation({
    onMutate: shownPlace,
    onError: toastError,
    onSuccess: ({ deleted }, { folder }, place) =>
      finish(
        `Deleted folder "${folder}" (${deleted} docs)`,
        selectionKey(selection) === manualKey(folder),
        place,
      ),
  });
  const disconnect = api.knowledgeDocs.disconnectVault.useMutation({
    onMutate: shownPlace,
    onError: toastError,
    // Only the vault id is compared, so a selected subfolder of the vault counts as chosen too.
    onSuccess: ({ detached }, { vaultId }, place) =>
      finish(
        `Disconnected folder (${detached} docs kept as manual)`,
        selection.kind === 'vault' && selection.vaultId === vaultId,
        place,
      ),
  });

  // An effect event sees the latest `go`, workspace and mutation state without making them
  // dependencies, so the effect below runs for a new action and not for every render.
  const perform = useEffectEvent(() => {
    // Read from the store and not from the render: if the effect runs twice for one action, the
    // second run finds null and does nothing.
    const asked = useLibraryPanelActions.getState().action;
    if (asked?.kind === 'new') {
      // Cleared before the call, so the request is spent even when the call fails.
      request(null);
      // The second click of a double click.
      if (createDoc.isPending) return;
      createDoc.mutate(
        { workspaceId, title: 'Untitled', content: '', folder: asked.folder },
        { onSuccess: ({ id, folder }) => go({ folder: manualKey(folder), doc: id }) },
      );
    } else if (asked?.kind === 'sync') {
      request(null);
      const { vaultId } = asked;
      // Taken before the sync starts, to be compared when it ends.
      const place = shownPlace();
      // A large folder takes a while, and the owner may be reading by then.
      const show = () => place === shownPlace() && go({ folder: selectionKey({ kind: 'vault', vaultId }) });
      sync.mutate({ vaultId }, { onSuccess: show });
    }
  });
  useEffect(() => {
    if (action) perform();
  }, [action]);
  // Withdraws an open question on leaving, or its dialog would be waiting when this is mounted
  // again.
  useEffect(() => () => request(null), []);

  // Dismissing a dialog only withdraws the request. Success does the same through `finish`, while
  // a failed call leaves the dialog open for another try.
  const asking = { open: true, onOpenChange: () => request(null) };
  if (action?.kind === 'delete') {
    return (
      <ConfirmDialog
        {...asking}
        title={`Delete the folder “${action.folder}”?`}
        description={`This deletes ${countOf(action.count, 'doc')} for good. Connected folders stay as they are.`}
        confirmLabel="Delete folder"
        variant="danger"
        pending={deleteFolder.isPending}
        onConfirm={() => deleteFolder.mutate({ workspaceId, folder: action.folder })}
      />
    );
  }
  if (action?.kind !== 'disconnect') return null;
  return (
    <ConfirmDialog
      {...asking}
      title={`Disconnect “${action.name}”?`}
      description="Its docs stay in Knowledge, but changes on your computer no longer come in. Your files are not touched."
      confirmLabel="Disconnect"
      pending={disconnect.isPending}
      onConfirm={() => disconnect.mutate({ vaultId: action.vaultId })}
    />
  );
}
