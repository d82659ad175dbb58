/*
 * Holds a text in a persisted store per workspace until its first save, then hands it over to the
 * stored document's page. `save` reads the store and creates the row; the success handler loads
 * the new session, carries over what was typed meanwhile, navigates if this page is still shown,
 * and then clears the store. That order matters, because the owner can go on typing while it runs.
 */
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { createStore, useStore } from 'zustand';
import { persist } from 'zustand/middleware';
import { api } from '#renderer/shell/procedures/index.ts';
import { useShortcut } from '#renderer/shell/shortcuts.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { newDocumentKey } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { EditorCursor } from '../editor/DocumentEditor.tsx';
import { beginLoad, setDraftContent } from '../session/artifactSessionStore.ts';
import { refreshArtifact } from '../session/useArtifactSession.ts';
import { TEXT_TYPES, UNTITLED } from './documentFacts.ts';
import { TextEditor } from './editors.ts';
import { Loading } from './Notice.tsx';
import { Toolbar } from './PageToolbar.tsx';
import { Title } from './TitleAndTags.tsx';
import type { JustCreated } from './useIsJustCreated.ts';
import { NAME_REQUIRED, toastSaveFailure } from './useDocumentSaving.ts';

const DocumentEditor = lazy(async () => ({
  default: (await import('../editor/DocumentEditor.tsx')).DocumentEditor,
}));

const BLANK = { name: UNTITLED, isNamed: false, content: '' };

/** A text that is not stored yet. The address may name its `type` and `folder`. */
export function NewDocument() {
  const workspaceId = useActiveProjectId();
  // The store is made once per mount, so the key is needed to open another one when the workspace
  // changes.
  return <UnsavedDocument key={workspaceId} workspaceId={workspaceId} />;
}

function UnsavedDocument({ workspaceId }: { workspaceId: string }) {
  // There is no row to hold a draft yet, so the window keeps it until the first save.
  const [unsaved] = useState(() => createStore(persist(() => BLANK, { name: newDocumentKey(workspaceId) })));
  const [search] = useSearchParams();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const { name, isNamed, content } = useStore(unsaved);
  const [isRefused, setIsRefused] = useState(false);

  const editor = useRef<EditorCursor>(null);
  const isShown = useRef(false);
  // Lets the success handler, which may finish after this page is gone, tell whether to navigate.
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);

  const { mutate, isPending } = api.artifacts.create.useMutation({
    onError: toastSaveFailure,
    async onSuccess({ id }, sent) {
      // The owner types on meanwhile, so the document's own page takes over between two keys.
      beginLoad(id);
      // Row and editor are fetched ahead so that the next page need not wait for them.
      // `allSettled` does not reject, so a failed fetch does not stop the handover of a document
      // that is already stored.
      await Promise.allSettled([refreshArtifact(utils, id), TextEditor.load()]);
      // Read again, since typing went on during the wait. `sent` is what was stored; a difference
      // becomes the draft of the new document.
      const { content } = unsaved.getState();
      if (content !== sent.content) setDraftContent(id, content);
      // Who has gone elsewhere stays there.
      if (isShown.current) {
        const state: JustCreated = { isJustCreated: true, cursor: editor.current?.position() };
        await navigate(`/artifacts/${encodeURIComponent(id)}`, { replace: true, state, flushSync: true });
      }
      // Taken before the store is blanked, or a name typed during the save would be lost. Blanking
      // waits for the navigation, because until then the editor here still shows this content.
      const named = unsaved.getState();
      unsaved.setState(BLANK);
      toast.success('Document saved');
      const typedName = named.name.trim();
      // If "Plan" was sent and the owner has typed "Budget " since, a second call renames the
      // document to "Budget". A name that came from a heading is not sent.
      if (named.isNamed && typedName !== '' && typedName !== sent.name) {
        await utils.client.artifacts.update.mutate({ id, name: typedName }).catch(toastError);
        await refreshArtifact(utils, id);
      }
      void utils.artifacts.list.invalidate();
    },
  });

  const save = () => {
    // The shortcut calls this too, and the button's disabled state does not stop it, so a second
    // create is prevented here.
    if (isPending || isRefused) return;
    const latest = unsaved.getState();
    if (latest.name.trim() === '') return void toast.error(NAME_REQUIRED);
    // A `type` in the address that is not among `TEXT_TYPES` falls back to `document`.
    mutate({
      workspaceId,
      name: latest.name.trim(),
      type: TEXT_TYPES.find((type) => type === search.get('type')) ?? 'document',
      content: latest.content,
      folder: search.get('folder') ?? undefined,
    });
  };
  useShortcut('s', save);

  // `setState` merges, so typing leaves the name alone and renaming leaves the text alone. A typed
  // name sets `isNamed`, which ends the naming by heading.
  return (
    <>
      <Toolbar>
        <Title name={name} onRename={(typed) => unsaved.setState({ name: typed, isNamed: true })} />
        <p className="ml-auto px-2 text-small text-ink-3">Not saved</p>
        <Button variant="accent" size="sm" pending={isPending} disabled={isRefused} onClick={save}>
          Save
        </Button>
      </Toolbar>
      <Suspense fallback={<Loading />}>
        <DocumentEditor
          ref={editor}
          autoFocus
          isEditable
          content={content}
          onChange={(typed) => unsaved.setState({ content: typed })}
          onRefusedChange={setIsRefused}
          syncNameFromFirstHeading={!isNamed}
          orFromFirstLine
          onDerivedTitleChange={(title) => {
            // The editor may tell a moment after the owner has given a name, or after this text was stored.
            const { isNamed, content } = unsaved.getState();
            // Empty content may mean that the store was just cleared, and a late title must not
            // name the next document. A `null` title puts `UNTITLED` back.
            if (!isNamed && content !== '') unsaved.setState({ name: title ?? UNTITLED });
          }}
        />
      </Suspense>
    </>
  );
}
