/*
 * Draws the knowledge part of the library: a list, one of its views, or a single document with its
 * details or a chat beside it, and also the separate skills page. The place in the library decides
 * which of these is drawn. DocEditor is handed down through a context, so the views below can show
 * it without importing it. An opened document is looked up in the workspace's list by its id, so a
 * change to that list reaches the title, the notice and the details together.
 */
import { ChevronRight, PanelRight } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { Navigate } from 'react-router';
import { toast } from 'sonner';
import { DocEditorContext } from '#renderer/knowledge/library/docEditorSlot.ts';
import { KnowledgeDetails } from '#renderer/knowledge/library/KnowledgeDetails.tsx';
import { KnowledgeView } from '#renderer/knowledge/library/KnowledgeView.tsx';
import { LibraryKnowledgeList } from '#renderer/knowledge/library/LibraryKnowledgeList.tsx';
import { editedSinceSync, folderLabel } from '#renderer/knowledge/library/model.ts';
import { useFolders, useLibraryPlace } from '#renderer/knowledge/library/queries.ts';
import { KNOWLEDGE_VIEWS } from '#renderer/knowledge/library/views.ts';
import { PageHeader } from '#renderer/shell/PageHeader.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { Notice } from '../page/Notice.tsx';
import { DocEditor } from './DocEditor.tsx';

/**
 * React's lazy wants a module with a default export, and SideChat is a named one, so it is
 * wrapped.
 */
const SideChat = lazy(async () => ({ default: (await import('../workbench/SideChat.tsx')).SideChat }));

/**
 * A view wins over a document id, and the list is what remains when neither is set. The key builds
 * everything below anew when the workspace changes, so no state of the old one stays.
 */
export function LibraryKnowledge() {
  const workspaceId = useActiveProjectId();
  const { view, docId } = useLibraryPlace();
  // Replacing the history entry keeps the Back button from landing here and being sent forward
  // again.
  if (view === 'skills') return <Navigate to="/skills" replace />;
  return (
    <DocEditorContext key={workspaceId} value={DocEditor}>
      {view ? <KnowledgeView /> : docId ? <LibraryKnowledgeDoc docId={docId} /> : <LibraryKnowledgeList />}
    </DocEditorContext>
  );
}

function LibraryKnowledgeDoc({ docId }: { docId: string }) {
  const { leaveDoc: back } = useLibraryPlace();
  const { vaults } = useFolders();
  // With no stale time the list is read again on opening, even when a cached copy exists, so a
  // document added elsewhere is found.
  const listed = api.knowledgeDocs.list.useQuery({ workspaceId: useActiveProjectId() }, { staleTime: 0 });
  const doc = listed.data?.find(({ id }) => id === docId);
  // Undefined until the chat is first asked for. It takes the place of the details.
  const [isChatShown, showChat] = useState<boolean>();

  // The order of the cases matters. A cached list may not hold the document yet, so a running
  // fetch shows loading rows first, and an error comes next. Only a list that has settled without
  // the id says that the document is gone.
  if (!doc) {
    return (
      <main className="m-auto grid justify-items-center gap-3 text-ui text-ink-2">
        {listed.isFetching ? (
          <LoadingRows rows={3} className="w-120" />
        ) : listed.isError ? (
          <ErrorState text={listed.error.message} onRetry={() => void listed.refetch()} />
        ) : (
          <>
            <p>This knowledge doc is gone.</p>
            <Button size="sm" onClick={back}>
              Back to Knowledge
            </Button>
          </>
        )}
      </main>
    );
  }

  // The first click on the chip turns undefined into true: the chat is mounted and the details go.
  // The next turns it into false: the details return, but the chat stays mounted and is merely
  // told that it is not shown, so its component state is kept.
  return (
    <div className="flex min-h-0 flex-1">
      <main className="flex min-h-0 min-w-0 flex-1 flex-col pr-6 pb-4 pl-8">
        <h1 className="sr-only">{doc.title}</h1>
        <nav aria-label="Breadcrumb" className="flex h-(--bar) shrink-0 items-center gap-1 text-ui">
          <Button variant="quiet" size="sm" className="-ml-2" onClick={back}>
            Knowledge
          </Button>
          <ChevronRight className="size-3.5 text-ink-3" />
          <span className="truncate pl-1 text-ink-2">
            {vaults.find(({ id }) => id === doc.sourceVaultId)?.name ?? folderLabel(doc.folder)}
          </span>
        </nav>
        <div className="flex min-h-0 flex-1 gap-4">
          <Sheet className="flex min-w-0 flex-1 flex-col overflow-hidden">
            {editedSinceSync(doc) && (
              <Notice tone="needs" actions={<TakeFileText docId={doc.id} />}>
                You edited this in Tavrin, so changes to the file on your computer no longer come in.
              </Notice>
            )}
            <DocEditor
              item={{ kind: 'doc', doc }}
              hideMetadata
              actions={
                <Chip on={Boolean(isChatShown)} className="ml-2" onClick={() => showChat(!isChatShown)}>
                  <PanelRight className="size-3.5!" /> Chat
                </Chip>
              }
            />
          </Sheet>
          {!isChatShown && <KnowledgeDetails key={doc.id} doc={doc} onDeleted={back} />}
        </div>
      </main>
      {isChatShown !== undefined && (
        <Suspense>
          <SideChat isShown={isChatShown} onClose={() => showChat(false)} />
        </Suspense>
      )}
    </div>
  );
}

/**
 * Offered while the document counts as edited since the last sync. Everything cached about
 * knowledge documents is marked stale afterwards, after a failure as well, so both the list that
 * decides about the notice and the text in the editor are read again.
 */
function TakeFileText({ docId }: { docId: string }) {
  const { knowledgeDocs } = api.useUtils();
  const take = api.knowledgeDocs.takeFileText.useMutation({
    onError: toastError,
    onSuccess: () => toast.success('The note follows its file again. Your text is kept beside it.'),
    onSettled: () => knowledgeDocs.invalidate(),
  });
  return (
    <Button size="sm" pending={take.isPending} onClick={() => take.mutate({ id: docId })}>
      Take the file’s text
    </Button>
  );
}

/**
 * The skills page outside the library, which is why it provides the editor context itself. The key
 * starts the view afresh for another workspace, and the header stays while the view is loading.
 */
export function StudioSkillsView() {
  const workspaceId = useActiveProjectId();
  // May be absent, and then only the header is drawn.
  const SkillsView = KNOWLEDGE_VIEWS.skills;
  return (
    <main className="flex min-h-0 flex-1 flex-col gap-4 pt-(--bar) pr-7 pb-4 pl-8">
      <PageHeader
        title="Skills"
        description="How Tavrin does a kind of task. Agents use a skill when the task comes up."
      />
      <DocEditorContext value={DocEditor}>
        <Suspense fallback={<LoadingRows />}>
          {SkillsView && <SkillsView key={workspaceId} workspaceId={workspaceId} />}
        </Suspense>
      </DocEditorContext>
    </main>
  );
}
