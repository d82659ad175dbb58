/*
 * Shows the documents page: a heading with search, a tab of filtered and grouped documents, and a
 * tab of data tables. The fetched rows are reduced to documents, filtered, then grouped, and the
 * result goes to DocumentGroups for drawing. The filter lives in the view and the filter bar
 * changes it through one function, while grouping and layout sit in a persisted store that both
 * read. The search text is part of the filter, so it carries over from one tab to the other.
 */
import { ChevronDown, FileText, LayoutGrid, List, SearchX } from 'lucide-react';
import { useMemo } from 'react';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { DatasetsPanel } from '#renderer/knowledge/datasets/DatasetsPanel.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Chip } from '#renderer/ui/Chip.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Menu, MenuChoice } from '#renderer/ui/Menu.tsx';
import { PageHeading } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { optionsOf, type SelectOption } from '#renderer/ui/Select.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { useDocumentActions } from './documentActions.ts';
import { DocumentGroups } from './DocumentGroups.tsx';
import {
  compareNames,
  filterDocs,
  groupDocs,
  isDocument,
  KIND_LABELS,
  kindOf,
  KINDS,
  makerOf,
  NO_FILTER,
  topLevelFolders,
  type DocumentFilter,
  type GroupBy,
  type ListedDocument,
} from './documentList.ts';
import { DocumentsDataTab, ImportDataButton } from './DocumentsDataTab.tsx';
import { DocumentsNewMenu } from './DocumentsNewMenu.tsx';
import { FolderMenu } from './TileMenu.tsx';

/**
 * Typed as a full record, so a new way of grouping does not compile until it has a label here.
 */
const GROUPINGS: Record<GroupBy, string> = { date: 'By date', type: 'By type', maker: 'By who made it' };

/**
 * Persisted under this name, so the choice survives a restart; another name would bring everyone
 * back to the defaults.
 */
const useLayout = create(
  persist<{ groupBy: GroupBy; asTiles: boolean }>(() => ({ groupBy: 'date', asTiles: false }), {
    name: 'tavrin-documents-layout',
  }),
);

/** Everything that was written or imported, and beside it the tables of data. */
export function DocumentsView({ revealedId }: { revealedId?: string }) {
  useSetPageContext('artifacts');
  const workspaceId = useActiveProjectId();
  const { onImport, folderPaths } = useDocumentActions();
  // Undefined until loaded, which the page keeps apart from an empty list: the first shows loading
  // rows or an error, the second the invitation to start.
  const { data: rows, error, refetch } = api.artifacts.list.useQuery({ workspaceId });
  // Fetched here for the count on the tab. The data tab asks with the same input, so both share
  // one cached result and an import refreshes both.
  const datasets = api.datasets.listAll.useQuery({ workspaceId }).data;
  const now = useMinute();
  const { groupBy, asTiles } = useLayout();
  // Decides which search label and which action button the heading shows, as well as the open tab.
  const [mode, setMode] = useKeptState<'documents' | 'data'>('tab', 'documents');
  const [chosen, setFilter] = useKeptState('filter', NO_FILTER);
  // The chosen folder may have been renamed or deleted since.
  const folder = folderPaths.find((path) => path === chosen.folder) ?? null;
  // Memoized because the grouping below depends on it, and a new object on each render would
  // filter and group everything again.
  const filter = useMemo(() => ({ ...chosen, folder }), [chosen, folder]);
  // Rows may hold entries that are not documents. They are left out here, but the filter bar still
  // receives all rows for its folders.
  const docs = useMemo(() => rows?.filter(isDocument), [rows]);
  // Depends on the current minute, so groups by date move on while the page stays open.
  const groups = useMemo(
    () => groupDocs(filterDocs(docs ?? [], filter), groupBy, now),
    [docs, filter, groupBy, now],
  );
  // Builds on the checked filter and not on the stored one, so a folder that no longer exists is
  // dropped from the stored filter with the next change.
  const narrow = (change: Partial<DocumentFilter>) => setFilter({ ...filter, ...change });

  // DocumentGroups is keyed by the layout, so switching between tiles and list mounts it afresh
  // and heights measured for one are not used for the other. Of the two empty states, one is for
  // having no documents at all, the other for a filter that hides them all and can be reset.
  return (
    <main className="flex min-h-0 flex-1 flex-col pr-7 pb-6 pl-8">
      <PageHeading
        title="Documents"
        actions={
          <>
            <SearchField
              label={mode === 'data' ? 'Search data' : 'Search documents'}
              value={filter.query}
              onChange={(query) => narrow({ query })}
              className="w-60"
            />
            {mode === 'data' ? <ImportDataButton /> : <DocumentsNewMenu folder={folder} />}
          </>
        }
      />
      <Tabs
        label="What to show"
        tabs={[
          { value: 'documents', label: 'Documents', count: docs?.length },
          { value: 'data', label: 'Data', count: datasets?.length },
        ]}
        value={mode}
        onValueChange={setMode}
        className="flex min-h-0 flex-1 flex-col"
      >
        <TabPanel value="documents" className="min-h-0 flex-1 flex-col data-[state=active]:flex">
          {rows && rows.length > 0 && <FilterBar {...{ rows, filter, narrow }} />}
          {!rows &&
            (error ? (
              <ErrorState text={error.message} onRetry={() => void refetch()} />
            ) : (
              <LoadingRows rows={4} />
            ))}
          {groups.length > 0 && (
            <DocumentGroups
              key={String(asTiles)}
              {...{ groups, asTiles, now, revealedId }}
              showFolder={folder === null}
            />
          )}
          {docs && groups.length === 0 && <h2 className="sr-only">Nothing to show</h2>}
          {docs?.length === 0 && (
            <EmptyState
              icon={FileText}
              title="No documents yet"
              text="What you write or import, and what your agents make, will appear here. Start with New, or drop a file on this page."
              action={<Button onClick={onImport}>Import a file…</Button>}
            />
          )}
          {docs && docs.length > 0 && groups.length === 0 && (
            <EmptyState
              icon={SearchX}
              title="No documents match"
              text="Try other words, or another folder."
              action={<Button onClick={() => setFilter(NO_FILTER)}>Show all documents</Button>}
            />
          )}
        </TabPanel>
        <TabPanel value="data" className="min-h-0 flex-1 overflow-y-auto pt-4">
          <h2 className="sr-only">Data</h2>
          <DocumentsDataTab query={filter.query} now={now} />
          <DatasetsPanel />
        </TabPanel>
      </Tabs>
    </main>
  );
}

interface FilterBarProps {
  /**
   * All rows and not just the documents, since the folders are worked out from the full list.
   */
  rows: ListedDocument[];
  filter: DocumentFilter;
  /**
   * Takes only the fields that change; the others keep their values.
   */
  narrow: (change: Partial<DocumentFilter>) => void;
}

function FilterBar({ rows, filter, narrow }: FilterBarProps) {
  const { groupBy, asTiles } = useLayout();
  // The choices come from all documents and not from the filtered ones, so picking one maker does
  // not remove the others from the menu.
  const { kinds, folders, makers } = useMemo(() => {
    const docs = rows.filter(isDocument);
    return {
      kinds: new Set(docs.map(kindOf)),
      folders: topLevelFolders(rows).map(({ path, name, count }) => ({
        value: path,
        label: `${name} (${count})`,
      })),
      makers: [...new Set(docs.map(makerOf))]
        .toSorted(compareNames)
        .map((value) => ({ value, label: value })),
    };
  }, [rows]);
  // The chip of the chosen kind stays even when its last document is gone, as the active filter
  // would otherwise be invisible. In the folder and maker menus an empty string stands for no
  // restriction, because their values must be strings, and it is turned back into null on the way
  // to the filter.
  return (
    <div className="flex flex-wrap items-center gap-0.5 py-3">
      <Chip on={filter.kind === 'all'} onClick={() => narrow({ kind: 'all' })}>
        All
      </Chip>
      {KINDS.filter((kind) => kinds.has(kind) || kind === filter.kind).map((kind) => (
        <Chip key={kind} on={filter.kind === kind} onClick={() => narrow({ kind })}>
          {KIND_LABELS[kind]}
        </Chip>
      ))}
      <span className="mx-1.5 h-4 w-px bg-line-2" />
      <Choice
        label="Folder"
        options={[{ value: '', label: 'Any folder' }, ...folders]}
        value={filter.folder ?? ''}
        onValueChange={(folder) => narrow({ folder: folder || null })}
      />
      {filter.folder !== null && <FolderMenu path={filter.folder} />}
      <Choice
        label="Made by"
        options={[{ value: '', label: 'Made by anyone' }, ...makers]}
        value={filter.maker ?? ''}
        onValueChange={(maker) => narrow({ maker: maker || null })}
      />
      <div className="ml-auto flex items-center gap-0.5">
        <Choice
          label="Grouping"
          options={optionsOf(GROUPINGS)}
          value={groupBy}
          onValueChange={(value) => useLayout.setState({ groupBy: value })}
        />
        <span className="mx-1.5 h-4 w-px bg-line-2" />
        {[true, false].map((isTiles) => (
          <Tooltip key={String(isTiles)} text={isTiles ? 'Tiles' : 'List'}>
            <Chip
              on={asTiles === isTiles}
              aria-label={isTiles ? 'Tiles' : 'List'}
              className="px-1.5"
              onClick={() => useLayout.setState({ asTiles: isTiles })}
            >
              {isTiles ? <LayoutGrid /> : <List />}
            </Chip>
          </Tooltip>
        ))}
      </div>
    </div>
  );
}

/**
 * Generic over the value, so the grouping menu hands back a GroupBy and not just any string.
 */
interface ChoiceProps<Value extends string> {
  label: string;
  options: SelectOption<Value>[];
  value: Value;
  onValueChange: (value: Value) => void;
}

/**
 * A menu whose button shows the current choice.
 */
function Choice<Value extends string>(choice: ChoiceProps<Value>) {
  // Falls back to the raw value when no option matches, as with a chosen maker whose last document
  // has been deleted: the button then still names that maker.
  const shown = choice.options.find(({ value }) => value === choice.value)?.label ?? choice.value;
  return (
    <Menu
      trigger={
        <Button variant="quiet" size="sm">
          <span className="max-w-40 truncate leading-normal">{shown}</span>
          <ChevronDown />
        </Button>
      }
    >
      <MenuChoice {...choice} />
    </Menu>
  );
}
