/** The ways out of the list of documents: into the files that a room keeps, into Knowledge, and to colleagues. */
import { useMutation } from '@tanstack/react-query';
import { BookOpen, DoorOpen, Share2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { create } from 'zustand';
import { KNOWLEDGE_FOLDERS, MOVABLE_DOCUMENT_TYPES } from '#shared/knowledge/index.ts';
import { folderLabel } from '#renderer/knowledge/library/model.ts';
import { useHasOrganization } from '#renderer/sharing/queries.ts';
import { ShareEntityDialog } from '#renderer/sharing/ShareEntityDialog.tsx';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useLibraryEnabled } from '#renderer/shell/useLibraryEnabled.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { forgetSession } from '../session/artifactSessionStore.ts';
import { flushDraft } from '../session/draftPersistence.ts';
import type { ListedDocument } from './documentList.ts';

/**
 * What a menu item asks for. It carries the name along, so a dialog can title itself without
 * looking the document up.
 */
interface LibraryAction {
  kind: 'keep' | 'move' | 'share';
  id: string;
  name: string;
}

type Descriptor = Pick<ListedDocument, 'id' | 'name' | 'type' | 'fileFormat'>;

/**
 * The keys are the modes sent with the move and the values are their labels. The dialog's state
 * takes its type from here, so a mode added here also appears in its selection.
 */
const READS = { when_relevant: 'When relevant', always: 'Always' };
const DRAFT_NOT_STORED = 'Your latest changes could not be stored, so the document was not moved. Try again.';

/**
 * Holds a single request for the whole window: a new one replaces the last, and null means that no
 * dialog is shown.
 */
const useDocumentLibraryActions = create<{ action: LibraryAction | null }>(() => ({ action: null }));

/**
 * Sets the store directly and not through a hook, so event handlers can call it.
 */
export const request = (action: LibraryAction | null): void => useDocumentLibraryActions.setState({ action });

/**
 * Takes no arguments, so it fits as a click handler, as onOpenChange and as an effect's cleanup.
 * The dialogs are mounted only while open, so any change of their open state means closing.
 */
const dismiss = () => request(null);

/**
 * Both conditions count: a movable type is still refused when the document has a file format.
 */
const canMoveToKnowledge = ({ type, fileFormat }: Descriptor) =>
  MOVABLE_DOCUMENT_TYPES.has(type) && !fileFormat;

/**
 * Without an organization this returns false, which React draws as nothing.
 */
export function ShareMenuItem({ doc: { id, name } }: { doc: Descriptor }) {
  return (
    useHasOrganization() && (
      <MenuItem icon={Share2} onSelect={() => request({ kind: 'share', id, name })}>
        Share with organization…
      </MenuItem>
    )
  );
}

/**
 * Gives the menu its own separator, so nothing is left dangling when the library is disabled and
 * the whole block is absent.
 */
export function DocumentLibraryMenuItems({ doc }: { doc: Descriptor }) {
  const { id, name } = doc;
  if (!useLibraryEnabled()) return null;
  return (
    <>
      <MenuSeparator />
      <MenuItem icon={DoorOpen} onSelect={() => request({ kind: 'keep', id, name })}>
        Keep for a room…
      </MenuItem>
      {canMoveToKnowledge(doc) && (
        <MenuItem icon={BookOpen} onSelect={() => request({ kind: 'move', id, name })}>
          Move to Knowledge…
        </MenuItem>
      )}
    </>
  );
}

/** Shows the dialog that a document's menu asked for: the menu itself is gone by then. */
export function DocumentLibraryActions() {
  const { action } = useDocumentLibraryActions();
  // Read ahead, so that a menu does not grow once it is open.
  useLibraryEnabled();
  useHasOrganization();
  // Returns dismiss as the cleanup. The store outlives this component, so a request left in it
  // would open its dialog again on the next mount.
  useEffect(() => dismiss, []);
  if (!action) return null;
  if (action.kind === 'share')
    return <ShareEntityDialog key={action.id} target={{ ...action, type: 'document' }} onClose={dismiss} />;
  const Asked = action.kind === 'keep' ? KeepForRoomDialog : MoveToKnowledgeDialog;
  // Keyed by document, so a request for another one starts with fresh state and not with the
  // folder chosen for the last.
  return <Asked key={action.id} doc={action} />;
}

/**
 * Each checkbox takes effect at once, so Done merely closes the dialog.
 */
function KeepForRoomDialog({ doc }: { doc: LibraryAction }) {
  const workspaceId = useActiveProjectId();
  // The query and its invalidation have to use the same input, and the mutations add the room's id
  // to it.
  const ofDocument = { workspaceId, artifactId: doc.id };
  const utils = api.useUtils();
  const programs = api.programs.list.useQuery({ workspaceId });
  const keeping = api.programs.roomsKeepingMaterial.useQuery(ofDocument);
  // Shared by adding and removing, which change the same two queries.
  const outcome = {
    onError: toastError,
    onSuccess: () => {
      void utils.programs.roomExtras.invalidate();
      // Returning the promise keeps the mutation pending until the rooms have been fetched again.
      // The checkboxes stay disabled until then, so none can be clicked while it still shows the
      // old state.
      return utils.programs.roomsKeepingMaterial.invalidate(ofDocument);
    },
  };
  const add = api.programs.addMaterial.useMutation(outcome);
  const remove = api.programs.removeMaterial.useMutation(outcome);
  // Stays undefined until the programs have loaded, so the text about having no rooms appears only
  // for a list known to be empty.
  const rooms = programs.data?.filter(({ installed }) => installed);
  // One message covers both queries, and its retry invalidates everything under programs, so both
  // are asked again.
  const error = programs.error ?? keeping.error;

  return (
    <Dialog
      open
      onOpenChange={dismiss}
      title={`Keep “${doc.name}” for a room`}
      description="Every message in a room that keeps it can read it."
      actions={
        <Button variant="accent" onClick={dismiss}>
          Done
        </Button>
      }
    >
      <div className="grid gap-2.5">
        {error && <ErrorState text={error.message} onRetry={() => void utils.programs.invalidate()} />}
        {rooms?.length === 0 && <p className="text-ui text-ink-2">No program rooms yet.</p>}
        {rooms?.map(({ id, name }) => (
          <Checkbox
            key={id}
            label={name}
            checked={keeping.data?.programIds.includes(id) ?? false}
            disabled={!keeping.data || add.isPending || remove.isPending}
            onCheckedChange={(isKept) => (isKept ? add : remove).mutate({ ...ofDocument, programId: id })}
          />
        ))}
      </div>
    </Dialog>
  );
}

function MoveToKnowledgeDialog({ doc: { id, name } }: { doc: LibraryAction }) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  // Starts with the general folder, which is offered even before the folders have loaded.
  const [folder, setFolder] = useState<string>(KNOWLEDGE_FOLDERS.general);
  const [activationMode, setActivationMode] = useState<keyof typeof READS>('when_relevant');
  const listed = api.knowledgeDocs.listFolders.useQuery({ workspaceId }).data?.folders ?? [];
  // The general folder may also be among those listed, and the set keeps it from appearing twice.
  const folders = [...new Set([...listed.map((one) => one.folder), KNOWLEDGE_FOLDERS.general])];

  // Storing the draft and moving the document form one mutation, so the button stays pending
  // through both and a failure of either ends in the same error toast.
  const move = useMutation({
    mutationFn: async () => {
      // The move takes the stored draft, which may lag behind what was typed.
      if (!(await flushDraft(id))) throw new Error(DRAFT_NOT_STORED);
      // Goes through the plain client, since this call is a step inside a mutation of its own.
      return utils.client.knowledgeDocs.moveFromArtifact.mutate({
        workspaceId,
        artifactId: id,
        folder,
        activationMode,
      });
    },
    onMutate: fromHere,
    onError: toastError,
    // The third argument is what fromHere returned when the move began.
    onSuccess(moved, _sent, leadOn) {
      // The id no longer stands for a document in the list, so its tab and its editing session go
      // before the lists are fetched again.
      useWorkbenchTabs.getState().close(id);
      forgetSession(id);
      // Neither refetch is awaited, so the dialog closes without waiting for them.
      void utils.artifacts.list.invalidate();
      void utils.knowledgeDocs.invalidate();
      dismiss();
      const done = `Moved “${name}” to Knowledge`;
      // The plain toast appears only when leadOn returns a truthy value. The link uses the id that
      // the move returned, not the one the document had here.
      if (leadOn(done, () => void navigate(`/knowledge?doc=${encodeURIComponent(moved.id)}`)))
        toast.success(done);
    },
  });

  return (
    <Dialog
      open
      onOpenChange={dismiss}
      title={`Move “${name}” to Knowledge?`}
      description="It leaves Documents and becomes knowledge Tavrin reads on its own. Its version history doesn't come along."
      actions={
        <>
          <Button variant="accent" pending={move.isPending} onClick={() => move.mutate()}>
            Move to Knowledge
          </Button>
          <Button variant="quiet" onClick={dismiss}>
            Cancel
          </Button>
        </>
      }
    >
      <div className="grid gap-3">
        <Field label="Folder">
          <Select
            options={folders.map((value) => ({ value, label: folderLabel(value) }))}
            value={folder}
            onValueChange={setFolder}
          />
        </Field>
        <Field label="Tavrin reads it">
          <Select options={optionsOf(READS)} value={activationMode} onValueChange={setActivationMode} />
        </Field>
      </div>
    </Dialog>
  );
}
