/*
 * Supplies the surroundings of the library: the folder column, the tabs, the bar with its ways to
 * add, and the loading, error and empty states. The caller owns the search and the query and
 * passes them in with the item count; its children are drawn only if that count is above zero.
 * Place and layout are read from the address, so most buttons just navigate. Two workspace
 * settings decide which tabs there are and whether the graph opens in a dialog. A small hook
 * limits how many rows a long list draws.
 */
import { Columns2, FilePlus, Plus, Rows3, Waypoints } from 'lucide-react';
import { Suspense, useDeferredValue, useState, type ReactNode } from 'react';
import { Link, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/knowledgeDocs.ts';
import { AddKnowledgeModal } from './add/AddKnowledgeModal.tsx';
import type { CreatedItem } from './add/useAdding.ts';
import { request } from './folderActions.tsx';
import { FolderColumn } from './FolderColumn.tsx';
import { folderLabel, selectionKey } from './model.ts';
import { useFolders, useLibraryPlace, useProgramNames, type useDocsOfPlace } from './queries.ts';
import { KNOWLEDGE_VIEWS, type KnowledgeViewId } from './views.ts';

type TabLabels = Partial<Record<KnowledgeViewId | 'docs', string>>;

/**
 * Until a setting has loaded, or if it cannot be read, the simple tabs are shown and the graph is
 * not offered.
 */
function useLayoutFlags() {
  const inWorkspace = { workspaceId: useActiveProjectId() };
  return {
    hasSimpleTabs: api.settings.getKnowledgeSimpleTabsEnabled.useQuery(inWorkspace).data ?? true,
    offersGraph: api.settings.getKnowledgeClaimsSurfacesEnabled.useQuery(inWorkspace).data ?? false,
  };
}

/**
 * Tabs whose view is not registered are left out, so no link leads to a view that does not exist.
 * The name 'docs' is let through by hand. Each link carries only the view, which drops the folder
 * and the open document from the address.
 */
function TabRow({ label, tabs, current }: { label: string; tabs: TabLabels; current: string }) {
  return (
    <nav aria-label={label} className="flex shrink-0 px-2.5 text-ui">
      {Object.entries(tabs)
        .filter(([view]) => view === 'docs' || view in KNOWLEDGE_VIEWS)
        .map(([view, name]) => (
          <Link
            key={view}
            to={`/knowledge?view=${view}`}
            aria-current={view === current ? 'page' : undefined}
            className={cn(
              'flex h-8.5 items-center rounded-t-2 px-2.5 font-medium',
              view === current ? 'bg-sheet font-semibold' : 'text-ink-2 hover:text-ink',
            )}
          >
            {name}
          </Link>
        ))}
    </nav>
  );
}

/** The tabs of the Knowledge page and the sheet under them. */
export function TabbedSheet({ view, children }: { view: string; children: ReactNode }) {
  // With simple tabs there is one row, where any view but the facts counts as Docs. Otherwise a
  // second row lists the views of the docs, and the first keeps Docs marked.
  const { hasSimpleTabs } = useLayoutFlags();
  return (
    <main
      className={cn(
        'flex min-h-0 min-w-0 flex-1 flex-col pt-3.5 pr-7 pb-4',
        view === 'docs' ? 'pl-3' : 'pl-8',
      )}
    >
      {hasSimpleTabs ? (
        <TabRow
          label="Knowledge"
          tabs={{ docs: 'Docs', overview: 'Facts', skills: 'Skills' }}
          current={view === 'overview' ? view : 'docs'}
        />
      ) : (
        <>
          <TabRow label="Knowledge" tabs={{ docs: 'Docs', skills: 'Skills' }} current="docs" />
          <TabRow
            label="Views of the docs"
            tabs={{ docs: 'Browse', graph: 'Graph', wiki: 'Wiki', claims: 'Claims', overview: 'Overview' }}
            current={view}
          />
        </>
      )}
      <Sheet className="@container flex min-h-0 flex-1 flex-col overflow-hidden">{children}</Sheet>
    </main>
  );
}

interface LibraryFrameProps {
  search: string;
  onSearch: (words: string) => void;
  listed: ReturnType<typeof useDocsOfPlace>['listed'];
  /** How many items the place holds. Without any, the frame says so in place of its children. */
  count: number;
  children: ReactNode;
}

/** What stands around the documents of a place, as a table or side by side: folders, tabs and ways to add. */
export function LibraryFrame({ search, onSearch, listed, count, children }: LibraryFrameProps) {
  const workspaceId = useActiveProjectId();
  const { selection, view, go } = useLibraryPlace();
  const { hasSimpleTabs, offersGraph } = useLayoutFlags();
  const navigate = useNavigate();
  const [dialog, setDialog] = useState<'add' | 'graph' | null>(null);
  // The folder for anything new. Places that are no manual folder, such as all documents or a
  // vault, fall back to the general one.
  const folder = selection.kind === 'manual' ? selection.folder : KNOWLEDGE_FOLDERS.general;
  // Offered here only with the simple tabs, because the full layout has a Graph tab already. It
  // stays undefined if no such view is registered, which hides both the button and the dialog.
  const Graph = hasSimpleTabs && offersGraph ? KNOWLEDGE_VIEWS.graph : undefined;

  const newDoc = () => {
    // A search left standing could hide the new document from the list.
    onSearch('');
    // A connected folder mirrors files on disk, so the owner is told to create them there and
    // nothing is requested.
    if (selection.kind === 'vault') toast('Create new files in your connected folder on disk, then sync.');
    else request({ kind: 'new', folder });
  };

  // Builds a fresh address, so the folder open before is not carried over. An item with an id and
  // no vault opens as `doc`. One from a vault selects that vault, and in the table its id is left
  // out; with `view=docs` the view, the folder and the document are all set.
  const showCreated = ({ id, kind, vaultId }: CreatedItem) => {
    if (kind === 'skill') return void navigate('/knowledge?view=skills');
    onSearch('');
    // A toast reports too, also when the owner has gone to another screen meanwhile.
    const query = new URLSearchParams({
      ...(view && { view }),
      ...(vaultId && { folder: selectionKey({ kind: 'vault', vaultId }) }),
      // The page of one document would take the place of the modal that sums up the folder.
      ...(id && (view || !vaultId) && { doc: id }),
    });
    void navigate(`/knowledge?${query}`);
  };

  return (
    <div className="flex min-h-0 flex-1">
      <FolderColumn search={search} onSearch={onSearch} />
      <TabbedSheet view="docs">
        <div className="flex min-h-11 shrink-0 flex-wrap items-center gap-1 border-b border-line py-1 pr-2 pl-4 text-ui">
          <h2 className="min-w-16 flex-1 truncate font-semibold">
            <PlaceName />
            {listed.data && <span className="ml-2 text-small font-medium text-ink-3">{count}</span>}
          </h2>
          <IconButton
            icon={view ? Rows3 : Columns2}
            label={view ? 'Show as a table' : 'Read side by side'}
            onClick={() => go({ view: view ? null : 'docs', doc: null })}
          />
          {Graph && (
            <Button variant="quiet" size="sm" onClick={() => setDialog('graph')}>
              <Waypoints /> Explore graph
            </Button>
          )}
          <Button variant="quiet" size="sm" onClick={newDoc}>
            <FilePlus /> New doc
          </Button>
          <Button variant="accent" size="sm" data-tour="add-knowledge" onClick={() => setDialog('add')}>
            <Plus /> Add knowledge
          </Button>
        </div>
        {listed.isPending && <LoadingRows rows={4} />}
        {listed.isError && <ErrorState text={listed.error.message} onRetry={() => void listed.refetch()} />}
        {listed.isSuccess && count === 0 && (
          <EmptyState
            title={search.trim() ? 'Nothing found' : 'Nothing here yet'}
            text={
              search.trim()
                ? 'No title or text here holds these words. Try fewer, or look in All documents.'
                : 'Add prices, terms or how you like things done. Agents look here before they answer.'
            }
          />
        )}
        {count > 0 && children}
      </TabbedSheet>
      {dialog === 'add' && (
        <AddKnowledgeModal suggestedFolder={folder} onCreated={showCreated} onClose={() => setDialog(null)} />
      )}
      {dialog === 'graph' && Graph && (
        <Dialog open onOpenChange={() => setDialog(null)} title="Explore graph" className="max-w-none">
          <div className="flex h-[calc(100vh-10rem)] flex-col">
            <Suspense fallback={<LoadingRows />}>
              <Graph workspaceId={workspaceId} />
            </Suspense>
          </div>
        </Dialog>
      )}
    </div>
  );
}

/**
 * Returns plain text for the heading. Each test narrows the kind of selection, so what reaches the
 * last line is a program.
 */
function PlaceName() {
  const { selection } = useLibraryPlace();
  const { vaults } = useFolders();
  const programNames = useProgramNames();
  if (selection.kind === 'all') return 'All documents';
  if (selection.kind === 'manual') return folderLabel(selection.folder);
  if (selection.kind === 'vault') {
    // A subfolder goes by its own name. The vault's name is undefined until the vaults have
    // loaded, and the heading stays blank for that long.
    return selection.subfolder ?? vaults.find(({ id }) => id === selection.vaultId)?.name;
  }
  // The star means every room, and a program whose name is not known is called "Room".
  return selection.programId === '*' ? 'All rooms' : (programNames.get(selection.programId) ?? 'Room');
}

/**
 * Both the first limit and the step. Of 250 rows, 100 are shown, then 200, then all 250, and the
 * button is gone as the limit of 300 exceeds the length.
 */
const ROWS_AT_ONCE = 100;
/**
 * Used for the very first render only, after which React renders again with the full limit at a
 * lower priority.
 */
const ROWS_IN_VIEW = 25;

/** A connected folder can hold thousands of notes, which are drawn as they are asked for. */
export function useFirstRows<Row>(rows: readonly Row[]): [Row[], ReactNode] {
  // The button goes by the limit itself and the rows by its deferred value. After a click the old
  // rows therefore stay in place until the longer list is ready.
  const [limit, setLimit] = useKeptState('rows shown', ROWS_AT_ONCE);
  const more = rows.length > limit && (
    <Button variant="quiet" size="sm" className="m-2" onClick={() => setLimit(limit + ROWS_AT_ONCE)}>
      Show more
    </Button>
  );
  // What fills the window is drawn before what lies below it.
  return [rows.slice(0, useDeferredValue(limit, ROWS_IN_VIEW)), more];
}
