/*
 * Lays out the workbench: the tree, the tabs, the document or the list, and the chat. The address
 * decides which document is shown; opening one first goes through the tab store, which may refuse,
 * and then navigates. The actions built here combine changes, imports and starts, and reach the
 * tree, the list and the dialogs through context. Chat, palette and start dialogs are local state,
 * while focus mode lives in the shared UI store.
 */
import { Maximize2, Minimize2, PanelRight, Upload } from 'lucide-react';
import { lazy, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { toast } from 'sonner';
import type { PendingRequest } from '#renderer/chat/session/ChatSessionProvider.tsx';
import { useIsNarrow } from '#renderer/chat/standalone/useIsNarrow.ts';
import { ErrorBoundary } from '#renderer/shell/ErrorBoundary.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { useActiveProjectId, useUIStore } from '#renderer/shell/uiStore.ts';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { Afterwards } from '#renderer/ui/Afterwards.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TOASTS } from '#renderer/ui/ToastHost.tsx';
import { DocumentActionsContext, documentPath, type DocumentActions } from '../library/documentActions.ts';
import { DocumentLibraryActions } from '../library/DocumentLibraryActions.tsx';
import { allFolderPaths, type ListedDocument } from '../library/documentList.ts';
import { DOCUMENT_STARTS, type StartKind } from '../library/documentStarts.ts';
import { DocumentsView } from '../library/DocumentsView.tsx';
import { LibraryRedirect } from '../library/LibraryRedirect.tsx';
import { ArtifactEditor } from '../page/ArtifactEditor.tsx';
import { DocumentTree } from './DocumentTree.tsx';
import { FilePalette } from './FilePalette.tsx';
import { TabBar } from './TabBar.tsx';
import { useDocumentChanges } from './useDocumentChanges.tsx';
import { useImports } from './useImports.tsx';
import { useRouteDocument } from './useRouteDocument.ts';
import { useTabClosing } from './useTabClosing.tsx';
import { useWorkbenchKeys } from './useWorkbenchKeys.ts';

/**
 * `lazy` expects a default export, so the named one is wrapped. The module is loaded when the chat
 * is first rendered.
 */
const SideChat = lazy(async () => ({ default: (await import('./SideChat.tsx')).SideChat }));

/** However often agents write, the list is read again no more often than this. */
const LIST_REFRESH_MS = 1000;
/** Under the tabs, the page's toolbar and one notice, whose buttons reach to the middle. */
const TOAST_TOP = 'calc(var(--bar) + 6rem)';
/**
 * One shared array, so that `rows` keeps its identity while nothing is loaded and the memo below
 * does not run on each render.
 */
const NO_ROWS: ListedDocument[] = [];

export const LibraryScreen = () => (
  <LibraryRedirect>
    <WorkbenchView />
  </LibraryRedirect>
);

/** The list of documents or, when the address names one, that document between the folders and the chat. */
export function WorkbenchView() {
  const { id: routeId } = useParams();
  const location = useLocation();
  const navigate = useNavigate();
  const workspaceId = useActiveProjectId();
  const { artifacts } = api.useUtils();
  const isNarrow = useIsNarrow();
  const focusMode = useUIStore((ui) => ui.focusMode);
  const listed = useDocumentRows(workspaceId);
  const rows = listed ?? NO_ROWS;
  const folderPaths = useMemo(() => allFolderPaths(rows), [rows]);
  const [isPaletteOpen, setIsPaletteOpen] = useState(false);
  // `visit` is the location key at the moment the start was asked for. A different key later means
  // that the user has navigated since.
  const [start, setStart] = useState<{ kind: StartKind; folder: string | null; visit: string }>();
  // Not there at all before it is first asked for.
  const [chat, setChat] = useState<{ isOpen: boolean; request?: PendingRequest }>();

  // Gets `listed` and not `rows`, because only there does undefined set a list still loading apart
  // from an empty one.
  useRouteDocument(routeId, listed);
  const closing = useTabClosing(routeId);
  const imports = useImports(routeId !== undefined);
  // Comes after `closing`, since a deletion has to close the tabs of the documents that went.
  const changes = useDocumentChanges(rows, folderPaths, closing.closeNow);

  // Skips the document already shown, which would otherwise add a second history entry for the
  // same address.
  const show = (id: string) => id !== routeId && void navigate(documentPath(id));
  // `how` names the store action, which is looked up when the document is opened. A refusal shows
  // its reason and stays on the page. An id missing from the rows opens no tab here, but still
  // navigates.
  const open = (how: 'openInPreview' | 'openPinned') => (id: string) => {
    const doc = rows.find((row) => row.id === id);
    const opened = doc && useWorkbenchTabs.getState()[how](id, doc);
    if (opened?.refused) toast.error(opened.reason);
    else show(id);
    // Not awaited: navigation has been asked for already, and this only starts the reading early.
    if (doc) void artifacts.getById.prefetch({ id });
  };
  const actions: DocumentActions = {
    ...changes.actions,
    folderPaths,
    onOpen: open('openInPreview'),
    onOpenPinned: open('openPinned'),
    onImport: imports.pick,
    onStart: (kind, folder) => setStart({ kind, folder, visit: location.key }),
  };

  useWorkbenchKeys({
    onTogglePalette: () => setIsPaletteOpen(!isPaletteOpen),
    onShow: actions.onOpen,
    onClose: closing.requestClose,
  });
  // The effect does nothing on mount. Its cleanup leaves focus mode when the workbench goes, as
  // the store outlives it and would keep the mode on.
  useEffect(() => () => useUIStore.getState().setFocusMode(false), []);
  useEffect(() => {
    // Toasts are moved down only while a document is shown. Going from one document to another
    // removes the property and sets it again; going to the list just removes it. The host element
    // may be absent, hence the optional calls.
    if (routeId === undefined) return;
    const toasts = document.querySelector<HTMLElement>(TOASTS);
    toasts?.style.setProperty('--toast-top', TOAST_TOP);
    return () => void toasts?.style.removeProperty('--toast-top');
  }, [routeId]);

  // Derived and not stored: focus mode or the list hides the chat without touching `chat.isOpen`,
  // so it is back as soon as they end. On a narrow screen a shown chat also takes the tree's
  // place.
  const isChatShown = Boolean(chat?.isOpen) && routeId !== undefined && !focusMode;
  // A start that leads to another address is over.
  if (start && start.visit !== location.key) setStart(undefined);
  // When the check above has just cleared an outdated start, React drops this output and renders
  // again before it reaches the screen. With no start this is undefined and no dialog is drawn.
  const Start = start && DOCUMENT_STARTS[start.kind];
  // Navigation state is null on a plain visit. When an id is given, the location key becomes part
  // of the key of DocumentsView, so each such visit mounts it anew; otherwise that part is the
  // text 'undefined' and the view is kept.
  const revealedId = (location.state as { revealedId?: string } | null)?.revealedId;

  return (
    <DocumentActionsContext value={actions}>
      <div className="relative flex min-h-0 flex-1" {...imports.dropTarget}>
        {routeId && !focusMode && !(isChatShown && isNarrow) && (
          <nav
            aria-label="Documents and folders"
            className="flex w-48 shrink-0 flex-col pl-4 text-ui wide:w-56"
          >
            <Afterwards>
              <DocumentTree rows={rows} shownId={routeId} />
            </Afterwards>
          </nav>
        )}
        <div className="flex min-w-0 flex-1 flex-col">
          <section
            aria-label="Tabs"
            className={cn(
              'flex h-(--bar) shrink-0 items-center justify-between gap-2',
              routeId ? 'pr-4 pl-6.5' : 'pr-7 pl-5.5',
            )}
          >
            {!focusMode && (
              <TabBar rows={rows} shownId={routeId} onShow={actions.onOpen} onClose={closing.requestClose} />
            )}
            {(routeId ?? focusMode) && (
              <IconButton
                icon={focusMode ? Minimize2 : Maximize2}
                label={`${focusMode ? 'Leave focus mode' : 'Focus mode'} (${shortcutLabel('.')})`}
                className="ml-auto"
                onClick={() => useUIStore.getState().setFocusMode(!focusMode)}
              />
            )}
          </section>
          <ErrorBoundary key={routeId}>
            {routeId === undefined ? (
              <DocumentsView key={`${workspaceId} ${revealedId && location.key}`} revealedId={revealedId} />
            ) : (
              <main className="flex min-h-0 flex-1 px-4 pb-4">
                <Sheet className="flex min-w-0 flex-1">
                  <ArtifactEditor
                    id={routeId}
                    onAskChat={(message) => {
                      // Focus mode would keep `isChatShown` false, so it has to end for the chat
                      // to appear.
                      useUIStore.getState().setFocusMode(false);
                      // The request stays in state until the chat reports it consumed. That
                      // replaces the state with one that has no request, so the same message is
                      // not handed over again.
                      setChat({ isOpen: true, request: { message } });
                    }}
                    toolbarEnd={
                      !focusMode && (
                        <Chip
                          on={isChatShown}
                          aria-label="Chat"
                          onClick={() => setChat({ isOpen: !isChatShown })}
                        >
                          <PanelRight className="size-3.5!" />
                          <span className="@max-2xl:hidden">Chat</span>
                        </Chip>
                      )
                    }
                  />
                </Sheet>
              </main>
            )}
          </ErrorBoundary>
        </div>
        {chat && (
          <Suspense>
            <SideChat
              key={workspaceId}
              isShown={isChatShown}
              pendingRequest={chat.request}
              onPendingRequestConsumed={() => setChat({ isOpen: true })}
              onClose={() => setChat({ isOpen: false })}
            />
          </Suspense>
        )}
        {imports.isDragging && <DropHint />}
      </div>
      {isPaletteOpen && (
        <FilePalette
          artifacts={rows}
          openTabIds={new Set(useWorkbenchTabs.getState().tabs.map(({ id }) => id))}
          onSelect={actions.onOpen}
          onClose={() => setIsPaletteOpen(false)}
        />
      )}
      <Suspense>{Start && <Start folder={start.folder} onClose={() => setStart(undefined)} />}</Suspense>
      {closing.dialog}
      {imports.dialog}
      {changes.dialogs}
      <DocumentLibraryActions />
    </DocumentActionsContext>
  );
}

/** Missing while they load. A list that cannot be read is empty, so that a link still opens its document. */
function useDocumentRows(workspaceId: string): ListedDocument[] | undefined {
  const utils = api.useUtils();
  // With a stale time of 0, cached rows are shown at once but still read again on mount.
  const { data, isError } = api.artifacts.list.useQuery({ workspaceId }, { staleTime: 0 });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  api.artifacts.onUpdated.useSubscription(undefined, {
    onData: () => {
      // The right side runs only while no timer is set. Ten updates within a second therefore arm
      // one timer and cause one reading, 1000 ms after the first of them.
      timer.current ??= setTimeout(() => {
        // Cleared before the list is invalidated, so that the next update can arm a new timer.
        // Left set, it would block all later refreshes.
        timer.current = undefined;
        void utils.artifacts.list.invalidate();
      }, LIST_REFRESH_MS);
    },
  });
  // Rows that were read before win over an error, so a failed refresh does not empty the list.
  // NO_ROWS is used only when the first reading fails.
  return data ?? (isError ? NO_ROWS : undefined);
}

/**
 * Ignores the pointer, so drag events still go to the area beneath and the hint does not itself
 * become the drop target.
 */
function DropHint() {
  return (
    <div className="pointer-events-none absolute inset-3 z-30 grid place-content-center justify-items-center gap-1 rounded-3 border-2 border-dashed border-accent-ink bg-sheet/90">
      <Upload className="size-5 text-accent-ink" />
      <p className="text-title">Drop to import</p>
      <p className="text-ui text-ink-2">PDF, Word, Excel, PowerPoint or HTML</p>
    </div>
  );
}
