/*
 * Turns the document actions into server requests and supplies the dialogs that some of them need
 * first. Creating, renaming a document and moving send their request at once; deleting and naming
 * a folder only set `target` or `naming`, which draws a dialog whose answer starts the request.
 * All of them end in `run`, which reports a failure and has the list read again. The caller has to
 * render `dialogs`, or deletions and folder names would never get past the question.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { countOf } from '#shared/countOf.ts';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { documentPath, type DocumentActions } from '../library/documentActions.ts';
import {
  folderPathOf,
  isDocument,
  liesIn,
  segmentsOf,
  type ListedDocument,
} from '../library/documentList.ts';
import { UNTITLED } from '../page/documentFacts.ts';
import { forgetSession } from '../session/artifactSessionStore.ts';
import { refreshArtifact } from '../session/useArtifactSession.ts';

/**
 * A file's name is there only for the question, and the request uses the id. A folder is known by
 * its full path.
 */
type DeleteTarget = { type: 'file'; id: string; name: string } | { type: 'folder'; folderPath: string };

/** A folder that is being named: a new one has no `oldName`. */
interface Naming {
  /**
   * Full path of the folder that holds it, or '' at the top level.
   */
  parent: string;
  oldName?: string;
}

/**
 * Keyed by document type and spread into the create request, so each entry may add fields of its
 * own, as `content` does for slides.
 */
const BLANKS = {
  document: { name: UNTITLED },
  spreadsheet: { name: 'Untitled spreadsheet' },
  // Becomes its title slide.
  slides: { name: 'Untitled deck', content: '# Untitled deck' },
};

/**
 * The top level adds no slash: '' and 'b' give 'b', while 'a' and 'b' give 'a/b'.
 */
const pathOf = (parent: string, name: string) => (parent === '' ? name : `${parent}/${name}`);

/** Creating, renaming, moving and deleting, with the questions that they ask. */
export function useDocumentChanges(
  rows: readonly ListedDocument[],
  folderPaths: readonly string[],
  closeTabs: (ids: string[]) => void,
) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const { artifacts } = utils.client;
  const [target, setTarget] = useState<DeleteTarget>();
  const [naming, setNaming] = useState<Naming>();

  // The catch turns a failure into a toast and an ordinary result, so the list is read again
  // either way and shows what the server really holds.
  const run = (change: Promise<unknown>) =>
    void change.catch(toastError).then(() => utils.artifacts.list.invalidate());
  // The refresh, and whatever a caller chains after it, runs only once the server has accepted the
  // change.
  const update = (id: string, fields: { name: string } | { folder: string | null }) =>
    artifacts.update.mutate({ id, ...fields }).then(() => refreshArtifact(utils, id));
  const idsIn = (path: string) =>
    rows.filter((row) => isDocument(row) && liesIn(row, path)).map(({ id }) => id);

  const remove = async (what: DeleteTarget) => {
    // Deleting a folder sends just its path, so the ids whose tabs and sessions must go are
    // gathered from the listed rows.
    const ids = what.type === 'file' ? [what.id] : idsIn(what.folderPath);
    // The confirmation leaves the screen before the row does that it hands the focus back to.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    // A rejected request leaves here for the toast in `run`. Tabs and sessions are then untouched,
    // and unsaved changes survive a failed deletion.
    if (what.type === 'file') await artifacts.delete.mutate({ id: what.id });
    else await artifacts.deleteFolder.mutate({ workspaceId, folderPath: what.folderPath });
    closeTabs(ids);
    ids.forEach(forgetSession);
  };

  const nameFolder = async ({ parent, oldName }: Naming, name: string) => {
    // The server is given null for the top level, which is '' on this side.
    if (oldName === undefined)
      await artifacts.create.mutate({ workspaceId, name, type: 'folder', folder: parent || null });
    else {
      // The old path is complete but the new name is only its last segment: renaming 'a/b' to 'c'
      // sends 'a/b' and 'c'.
      await artifacts.renameFolder.mutate({ workspaceId, oldPath: pathOf(parent, oldName), newName: name });
      // No id is given, so each cached document is read again, because those in the folder or
      // below it may still carry the old path.
      await utils.artifacts.getById.invalidate();
    }
  };

  const actions = {
    onCreateArtifact(type, folder) {
      const leadOn = fromHere();
      const create = artifacts.create.mutate({ workspaceId, type, folder, ...BLANKS[type] });
      // The mark travels in the navigation state and not in the address.
      const open = (id: string) => void navigate(documentPath(id), { state: { isJustCreated: true } });
      run(create.then(({ id }) => leadOn('Document created', () => open(id))));
    },
    // Tabs keep a name of their own, which the tab bar draws, so it has to be updated besides the
    // list. It changes only after the request succeeds.
    onRename: (id, name) =>
      run(update(id, { name }).then(() => useWorkbenchTabs.getState().updateName(id, name))),
    onMoveFile: (id, path) => {
      // A document dropped into the folder it is already in causes no request. An id that is not
      // listed counts as elsewhere and is sent.
      const isThere = rows.some((row) => row.id === id && folderPathOf(row) === path);
      if (!isThere) run(update(id, { folder: path || null }));
    },
    onDeleteFile: (id, name) => setTarget({ type: 'file', id, name }),
    onCreateFolder: (parent) => setNaming({ parent }),
    // 'a/b/c' is split into the parent 'a/b' and the old name 'c', which `nameFolder` joins again
    // for the request.
    onRenameFolder: (path) =>
      setNaming({ parent: segmentsOf(path).slice(0, -1).join('/'), oldName: segmentsOf(path).at(-1) }),
    onDeleteFolder: (folderPath) => setTarget({ type: 'folder', folderPath }),
  } satisfies Partial<DocumentActions>;

  const dialogs = (
    <>
      {target && (
        <ConfirmDialog
          open
          onOpenChange={() => setTarget(undefined)}
          variant="danger"
          title={
            target.type === 'file' ? `Delete “${target.name}”?` : `Delete the folder “${target.folderPath}”?`
          }
          description={
            target.type === 'file'
              ? 'It goes with its versions and any unsaved changes. This cannot be undone.'
              : `Everything in it and in its subfolders goes with it: ${countOf(idsIn(target.folderPath).length, 'document')}. This cannot be undone.`
          }
          confirmLabel={target.type === 'file' ? 'Delete document' : 'Delete folder'}
          onConfirm={() => {
            // The dialog is closed before the deletion starts, because `remove` waits two frames
            // for it to leave. `target` keeps its value in this closure.
            setTarget(undefined);
            run(remove(target));
          }}
        />
      )}
      {naming && (
        <FolderNameDialog
          {...naming}
          folderPaths={folderPaths}
          onEnd={(name) => {
            // Undefined means cancelled. A name that was not changed closes the dialog without a
            // request.
            setNaming(undefined);
            if (name !== undefined && name !== naming.oldName) run(nameFolder(naming, name));
          }}
        />
      )}
    </>
  );

  return { actions, dialogs };
}

interface FolderNameDialogProps extends Naming {
  folderPaths: readonly string[];
  onEnd: (name?: string) => void;
}

function FolderNameDialog({ parent, oldName, folderPaths, onEnd }: FolderNameDialogProps) {
  // The old name is only the starting value. Each question mounts a new dialog, so nothing typed
  // earlier is carried over.
  const [typed, setTyped] = useState(oldName ?? '');
  const name = typed.trim();
  // A folder's own name does not count as taken, or the rename dialog would open with an error.
  // The comparison uses the trimmed name and is exact about case.
  const isTaken = name !== oldName && folderPaths.includes(pathOf(parent, name));
  // Folder paths are joined with slashes, so one within a name would read as a further level.
  const error = name.includes('/')
    ? 'A folder’s name cannot hold a slash.'
    : isTaken && 'There is a folder of this name already.';
  // An empty name shows no error and only keeps the button disabled, so a new dialog does not open
  // with a complaint.
  const isValid = name !== '' && !error;
  return (
    <Dialog
      open
      onOpenChange={() => onEnd()}
      title={oldName === undefined ? `New folder${parent && ` in ${parent}`}` : 'Rename folder'}
      actions={
        <>
          <Button variant="accent" disabled={!isValid} onClick={() => onEnd(name)}>
            {oldName === undefined ? 'Create folder' : 'Rename folder'}
          </Button>
          <Button variant="quiet" onClick={() => onEnd()}>
            Cancel
          </Button>
        </>
      }
    >
      <form
        onSubmit={(event) => {
          // Enter in the field submits the form, which would otherwise load a page. It does not go
          // through the button, so a disabled button does not stop it and validity is tested here
          // again.
          event.preventDefault();
          if (isValid) onEnd(name);
        }}
      >
        <Field label="Name" error={error}>
          <Input value={typed} onChange={({ target }) => setTyped(target.value)} />
        </Field>
      </form>
    </Dialog>
  );
}
