import { lazy, Suspense, useState } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { createStore, useStore } from 'zustand';
import { persist } from 'zustand/middleware';
import { api } from '#renderer/shell/procedures/index.ts';
import { useShortcut } from '#renderer/shell/shortcuts.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { newDocumentKey } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { setDraftContent } from '../session/artifactSessionStore.ts';
import { TEXT_TYPES, UNTITLED } from './documentFacts.ts';
import { Loading } from './Notice.tsx';
import { Toolbar } from './PageToolbar.tsx';
import { Title } from './TitleAndTags.tsx';
import { NAME_REQUIRED, toastSaveFailure } from './useDocumentSaving.ts';

const DocumentEditor = lazy(async () => ({
  default: (await import('../editor/DocumentEditor.tsx')).DocumentEditor,
}));

const BLANK = { name: UNTITLED, isNamed: false, content: '' };

/** A text that is not stored yet. The address may name its `type` and `folder`. */
export function NewDocument() {
  const workspaceId = useActiveProjectId();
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

  const { mutate, isPending } = api.artifacts.create.useMutation({
    onError: toastSaveFailure,
    onSuccess: ({ id }, sent) => {
      const latest = unsaved.getState().content;
      if (latest !== sent.content) setDraftContent(id, latest);
      unsaved.setState(BLANK);
      toast.success('Document saved');
      void utils.artifacts.list.invalidate();
      void navigate(`/artifacts/${encodeURIComponent(id)}`, {
        replace: true,
        state: { isJustCreated: true },
      });
    },
  });

  const save = () => {
    if (isPending || isRefused) return;
    const latest = unsaved.getState();
    if (latest.name.trim() === '') return void toast.error(NAME_REQUIRED);
    mutate({
      workspaceId,
      name: latest.name.trim(),
      type: TEXT_TYPES.find((type) => type === search.get('type')) ?? 'document',
      content: latest.content,
      folder: search.get('folder') ?? undefined,
    });
  };
  useShortcut('s', save);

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
          autoFocus
          isEditable
          content={content}
          onChange={(typed) => unsaved.setState({ content: typed })}
          onRefusedChange={setIsRefused}
          syncNameFromFirstHeading={!isNamed}
          orFromFirstLine
          onDerivedTitleChange={(title) => {
            // The editor may tell a moment after the owner has given a name.
            if (!unsaved.getState().isNamed) unsaved.setState({ name: title ?? UNTITLED });
          }}
        />
      </Suspense>
    </>
  );
}
