/*
 * Puts together the owner's page with its three lists: active work, briefings and to-dos. The
 * scope and the selected entry come from the address or from the kept choice, and they decide
 * which rows are built. Runs, waiting cards of other kinds and to-dos are queried separately,
 * filtered by one search text and turned into labelled sections. When no section has rows, one
 * function decides between an error, loading, an empty list and a search without results.
 */
import { Activity, ListChecks, Newspaper, Play } from 'lucide-react';
import { useState } from 'react';
import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationName, runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { waitKindOf } from '#shared/schemas/chatStream.ts';
import { InProgressRow, needsOwner, WaitingRow, type ShownRun } from '../jobs/rows.tsx';
import { LIST_POLL, partitionRunAttention } from '../jobs/runAttention.ts';
import { RUNS_PAGE } from '../jobs/RunsTable.tsx';
import { AddTaskModal } from './AddTaskModal.tsx';
import { Briefing, headlineOf, isBriefing } from './Briefing.tsx';
import { OperationsStatStrip } from './OperationsStatStrip.tsx';
import { OperationsTodoRow, TodoQuickCapture, useTodos } from './todos.tsx';

/**
 * The list is also used at run time to check the scope in the address; the type is derived from
 * it, so the two cannot drift apart.
 */
const SCOPES = ['active', 'feed', 'todos'] as const;
type Scope = (typeof SCOPES)[number];

/**
 * The limit of the feed query, so the count of other waits cannot go above it.
 */
const MOST_WAITS = 100;

/**
 * Shown when a list is empty in itself, not when the search has hidden its rows.
 */
const EMPTY = {
  active: {
    icon: Activity,
    title: 'Nothing needs you',
    text: 'Pending approvals, inputs, and running work appear here. Cancel from this list.',
  },
  feed: {
    icon: Newspaper,
    title: 'No briefings yet',
    text: 'Completed work will show up here as short briefings.',
  },
  todos: {
    icon: ListChecks,
    title: 'Nothing open',
    text: 'Whatever you want to remember goes into the field above.',
  },
};

/** Older links call this page "/tasks". */
export function TasksRedirect() {
  // Any tab but "active", or none at all, leads to the to-dos.
  const scope = useSearchParams()[0].get('tab') === 'active' ? 'active' : 'todos';
  return <Navigate to={`/operations?scope=${scope}`} replace />;
}

/** What the address asks for holds until the owner chooses something else. */
function useScope() {
  const [params, setParams] = useSearchParams();
  // Kept apart from the address, and used only while the address names neither a scope nor a
  // selection.
  const [chosen, setChosen] = useKeptState<{ scope: Scope; selected: string | null }>('tab', {
    scope: 'active',
    selected: null,
  });
  const isAsked = params.has('scope') || params.has('selected');
  // An unknown scope is treated as absent. "?selected=7" alone means the to-dos,
  // "?scope=active&selected=7" the active list, and "?scope=other" the active list as well.
  const asked =
    SCOPES.find((scope) => scope === params.get('scope')) ?? (params.has('selected') ? 'todos' : 'active');
  // Saves the choice and then takes both parameters out of the address, as they would otherwise go
  // on overriding it. Other parameters stay, and replacing the entry keeps the step out of the
  // history. Without a second argument the selection is cleared.
  function choose(scope: Scope, selected: string | null = null) {
    setChosen({ scope, selected });
    if (isAsked)
      setParams(
        [...params].filter(([name]) => name !== 'scope' && name !== 'selected'),
        { replace: true },
      );
  }
  return { ...(isAsked ? { scope: asked, selected: params.get('selected') } : chosen), choose };
}

/** The approvals and questions of chats, rooms and drafts, so that this page counts as Home and the rail do. */
function useOtherWaits(workspaceId: string) {
  // Cards whose source is a workflow run are left out, since runs reach this page through their
  // own queries and would be counted twice.
  const { data } = api.feed.get.useQuery({ workspaceId, filter: 'decisions', limit: MOST_WAITS }, LIST_POLL);
  return (data?.cards ?? []).filter(
    ({ metadata: { source } }) => !(isRecord(source) && source.type === 'workflow_run'),
  );
}

/** The owner's desk: what waits for an answer, what was done, and what is still to do. */
export function OperationsView() {
  useSetPageContext('operations');
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { scope, selected, choose } = useScope();
  const [search, setSearch] = useKeptState('search', '');
  const [isAdding, setIsAdding] = useState(false);
  // The list of newest runs is limited to RUNS_PAGE, so a waiting run beyond that limit can still
  // come in through this query.
  const { data: pending = [] } = api.runs.listPending.useQuery({ workspaceId }, LIST_POLL);
  const newest = api.runs.list.useQuery({ workspaceId, limit: RUNS_PAGE }, LIST_POLL);
  // The selected id is passed on only in the scope of to-dos; in the other lists it would be the
  // id of something else.
  const todos = useTodos(workspaceId, scope === 'todos' ? selected : null);

  const { inFlightRuns } = partitionRunAttention<ShownRun>([], [...pending, ...(newest.data ?? [])]);
  const otherWaits = useOtherWaits(workspaceId);
  // Counts before the search is applied, so typing does not change how much needs the owner.
  const needsYouCount = inFlightRuns.filter(needsOwner).length + otherWaits.length;
  const briefings = newest.data?.filter(isBriefing) ?? [];
  const wanted = search.trim().toLowerCase();
  // Null is joined as an empty text, and an empty search matches everything. The texts are joined
  // with a space, so a search may also run from the end of one into the next.
  const matches = (...texts: (string | null)[]) => texts.join(' ').toLowerCase().includes(wanted);
  // One selected id serves the whole list, so opening an entry closes the one before, and toggling
  // the open one clears the selection.
  const opens = (id: string) => ({
    isOpen: id === selected,
    onToggle: () => choose(scope, id === selected ? null : id),
  });

  // Called once with true and once with false, which divides the runs in flight between the two
  // headings without overlap.
  const runRows = (waiting: boolean) =>
    inFlightRuns
      .filter((run) => needsOwner(run) === waiting && matches(runNotificationName(run), run.agentName))
      .map((run) => (
        <InProgressRow key={run.id} run={run} onClick={() => void navigate(runNotificationUrl(run))} />
      ));
  // These rows show only the first line of the body, though the search covers all of it. A click
  // leads to the start page, not to a page of the card's own.
  const otherRows = otherWaits
    .filter(({ headline, body }) => matches(headline, body))
    .map(({ id, type, headline, body, metadata }) => (
      <WaitingRow
        key={id}
        kind={type === 'decision_approval' ? 'approval' : waitKindOf(textOf(metadata.panelType) ?? '')}
        title={headline}
        detail={body.split('\n', 1)[0] ?? ''}
        onClick={() => void navigate('/')}
      />
    ));
  const todoRows = (list: typeof todos.open) =>
    list
      .filter(({ title, description }) => matches(title, description))
      .map((todo) => <OperationsTodoRow key={todo.id} todo={todo} {...opens(todo.id)} />);
  // The entries are functions so that only the rows of the current scope are built. The order of
  // the keys is the order on the page, and a section without rows is dropped together with its
  // heading.
  const sections = Object.entries(
    {
      active: () => ({ 'Needs you': [...runRows(true), ...otherRows], 'In progress': runRows(false) }),
      feed: () => ({
        Briefings: briefings
          .filter((run) => matches(headlineOf(run), runNotificationName(run), run.outputSnippet))
          .map((run) => <Briefing key={run.id} run={run} {...opens(run.id)} />),
      }),
      todos: () => ({ 'Not on your list': todoRows(todos.linked), Open: todoRows(todos.open) }),
    }[scope](),
  ).filter(([, rows]) => rows.length > 0);

  // Called only when no section is left. An error comes first and offers a retry, then loading;
  // only after both can an empty list be taken at its word.
  function nothing() {
    // The active list and the briefings both go by the query for the newest runs.
    const { isPending, error, refetch } = scope === 'todos' ? todos.status : newest;
    if (error) return <ErrorState text={error.message} onRetry={() => void refetch()} />;
    if (isPending) return <LoadingRows rows={3} />;
    // Looks at the lists before the search. If there are entries here, the search has hidden them,
    // and the way out is to clear it.
    if ({ active: [...inFlightRuns, ...otherWaits], feed: briefings, todos: todos.open }[scope].length === 0)
      return <EmptyState {...EMPTY[scope]} />;
    return (
      <EmptyState
        title="No results"
        text="No items match the current filters."
        action={<Button onClick={() => setSearch('')}>Clear filters</Button>}
      />
    );
  }

  // While the newest runs are loading, their length is undefined and not 0, so the strip of
  // figures is already shown. The task dialog is mounted only while it is open, and a successful
  // start switches to the active list.
  return (
    <Page>
      <PageHeading
        title="To-dos"
        actions={
          <>
            <SearchField label="Search this list" className="w-56" value={search} onChange={setSearch} />
            <Button onClick={() => setIsAdding(true)}>
              <Play />
              Run a task once
            </Button>
          </>
        }
      />
      <Tabs
        label="Scope"
        tabs={[
          { value: 'active', label: 'Active', count: inFlightRuns.length + otherWaits.length || undefined },
          { value: 'feed', label: 'Briefings' },
          { value: 'todos', label: 'To-dos', count: todos.open.length || undefined },
        ]}
        value={scope}
        onValueChange={choose}
      >
        <TabPanel value={scope}>
          {scope === 'todos' ? (
            <TodoQuickCapture workspaceId={workspaceId} className="mt-5" />
          ) : (
            // Before the first run it would count nothing but noughts.
            (newest.data?.length !== 0 || needsYouCount > 0) && (
              <OperationsStatStrip
                // Here they stand below, under a heading that counts them.
                needsYouCount={scope === 'active' ? 0 : needsYouCount}
                onAttentionClick={() => choose('active')}
                openTodoCount={todos.status.isPending ? undefined : todos.open.length}
                onTodosClick={() => choose('todos')}
              />
            )
          )}
          {sections.map(([label, rows]) =>
            // The tab has named and counted a list that stands alone.
            scope !== 'active' && sections.length === 1 && !wanted ? (
              <Sheet key={label} className="mt-5">
                {rows}
              </Sheet>
            ) : (
              <PageGroup key={label} title={wanted ? `${label} (filtered)` : label} count={rows.length}>
                <Sheet>{rows}</Sheet>
              </PageGroup>
            ),
          )}
          {sections.length === 0 && <Sheet className="mt-5">{nothing()}</Sheet>}
        </TabPanel>
      </Tabs>
      {isAdding && (
        <AddTaskModal
          workspaceId={workspaceId}
          onClose={() => setIsAdding(false)}
          onStarted={() => choose('active')}
        />
      )}
    </Page>
  );
}
