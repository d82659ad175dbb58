/*
 * Draws a workspace's workflows together with the setups still in progress, behind a search field,
 * filter chips and a choice of cards or table. PlaybooksView fetches both lists and decides
 * between redirect, empty, error, loading and content; Workflows then narrows what it is given.
 * The text search comes first, the filter next, the sort and page limit last, so the chip counts
 * come from the search results and not from what is drawn. Saved workflows and setups stay in
 * separate arrays, combined just for the counts and in the drawn body.
 */
import { BookOpen, LayoutGrid, List, Play } from 'lucide-react';
import { useState, type ComponentProps, type ReactNode } from 'react';
import { Link, Navigate, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Chip } from '#renderer/ui/Chip.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { isUnattendedTrigger } from '#shared/schemas/triggerConfig.ts';
import { NEW_WORKFLOW } from '../authoring/draftPlacement.ts';
import { useListRun } from '../launch/useListRun.tsx';
import { PlaybooksLayout } from '../PlaybooksLayout.tsx';
import { useAgentsMap } from '../useAgentsMap.ts';
import { usePlaybookActions } from '../usePlaybookActions.tsx';
import { PlaybookListTable, PlaybooksGrid, type ListedPlaybook } from './savedWorkflows.tsx';
import { AuthoringSessionCards, SetupRows, useSetupActions, type Setup } from './setups.tsx';

const VIEW_MODE_KEY = 'tavrin.workflowView';
/** Drawn at a time; the search looks at all of them. */
const PAGE = 48;
/**
 * Sent as the limit of the setups query, so search and counts see at most this many setups.
 */
const MAX_SETUPS = 200;

const ALL = { label: 'All', holds: (_playbook: ListedPlaybook) => true };
/**
 * Holds for no saved workflow, so this filter empties the saved list and leaves the setups alone.
 * It is compared by identity further down, as is ALL.
 */
const IN_PROGRESS = { label: 'In progress', holds: (_playbook: ListedPlaybook) => false };
/**
 * The kept filter state is an index into this array, so a new order changes what a kept index
 * selects. Scheduled and Manual are exact opposites: a saved workflow falls under one of the two.
 */
const FILTERS = [
  ALL,
  IN_PROGRESS,
  { label: 'Scheduled', holds: ({ trigger }: ListedPlaybook) => isUnattendedTrigger(trigger) },
  { label: 'Manual', holds: ({ trigger }: ListedPlaybook) => !isUnattendedTrigger(trigger) },
] as const;

const MODES = [
  { mode: 'cards', label: 'Cards', Icon: LayoutGrid },
  { mode: 'list', label: 'List', Icon: List },
];

/** The workspace's workflows, and those that are being set up. */
export function PlaybooksView() {
  useSetPageContext('playbooks');
  const workspaceId = useActiveProjectId();
  const [query] = useSearchParams();
  const { data, error, refetch } = api.playbooks.list.useQuery({ workspaceId }, { staleTime: 0 });
  // Asks for open states only. A failure here is shown as an alert above the page and doesn't hide
  // the saved workflows.
  const drafts = api.authoring.list.useQuery(
    { workspaceId, states: [...OPEN_STATES], limit: MAX_SETUPS },
    { staleTime: 0 },
  );
  const setups = drafts.data ?? [];
  // Stands below the hooks because React needs the same hooks to run on each render. With replace,
  // the address with new=true leaves no history entry for Back to land on.
  if (query.get('new') === 'true') return <Navigate to={NEW_WORKFLOW} replace />;
  // An empty list counts as empty only once the setups query has settled. Until then loading rows
  // show, so the empty state doesn't flash up before setups arrive.
  const isEmpty = data?.length === 0 && !drafts.isPending;
  // Data wins over an error: when a refetch fails, workflows that were already loaded stay on
  // screen. The key remounts Workflows when the workspace changes.
  return (
    <PlaybooksLayout>
      {drafts.error && (
        <p role="alert" className="mb-3 text-ui text-failed-ink">
          The setups in progress could not be read: {drafts.error.message}
        </p>
      )}
      {data && data.length + setups.length > 0 ? (
        <Workflows key={workspaceId} workspaceId={workspaceId} all={data} setups={setups} />
      ) : (
        <Sheet>
          {isEmpty && (
            <EmptyState
              icon={BookOpen}
              title="No workflows yet"
              text="Describe work that comes back, and the planner drafts its steps. Those of a ready-made pack appear here too."
              action={<StartLink />}
            />
          )}
          {!isEmpty &&
            (error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />)}
        </Sheet>
      )}
    </PlaybooksLayout>
  );
}

const StartLink = () => (
  <Link to={NEW_WORKFLOW} className={buttonStyles()}>
    Start a workflow
  </Link>
);

const Nothing = (props: ComponentProps<typeof EmptyState>) => (
  <Sheet>
    <EmptyState {...props} />
  </Sheet>
);

const Group = ({ title, note, children }: { title: string; note: string; children: ReactNode }) => (
  <PageGroup title={title}>
    <p className="-mt-1.5 mb-2 text-ui text-ink-2">{note}</p>
    {children}
  </PageGroup>
);

interface WorkflowsProps {
  workspaceId: string;
  all: ListedPlaybook[];
  setups: Setup[];
}

function Workflows({ workspaceId, all, setups }: WorkflowsProps) {
  const agentsMap = useAgentsMap(workspaceId);
  const { data: jobs } = api.jobs.list.useQuery({ workspaceId });
  const { handleRunPlaybook, runMenuDisabled, dialogs } = useListRun(workspaceId);
  const { menuOf, dialog } = usePlaybookActions();
  const setupActions = useSetupActions(workspaceId);
  const [search, setSearch] = useKeptState('search', '');
  const [filterAt, setFilterAt] = useKeptState('filter', 0);
  // An index outside FILTERS falls back to ALL.
  const filter = FILTERS[filterAt] ?? ALL;
  const [shown, setShown] = useKeptState('shown', PAGE);
  // Read once, on mount. Any stored value but 'list' is drawn as cards.
  const [viewMode, setViewMode] = useState(() => localStorage.getItem(VIEW_MODE_KEY) ?? 'cards');

  // An empty search splits into one empty word, which each text includes, so everything matches.
  // "Pay bills" becomes "pay" and "bills"; both must occur, in whatever order.
  const words = search.toLowerCase().split(/\s+/);
  const matches = (text: string) => words.every((word) => text.toLowerCase().includes(word));
  const foundSetups = setups.filter(({ intent }) =>
    matches(`${intent.playbookDisplayTitle ?? ''} ${intent.objective} ${intent.raw}`),
  );
  // Setups have no trigger to sort them by, so Scheduled and Manual get none. It takes the filter
  // as a parameter because the chips ask it about filters that are not selected.
  const setupsUnder = (one: typeof filter) => (one === ALL || one === IN_PROGRESS ? foundSetups : []);
  // The agent's name is searched too. While the agent is unknown, it adds an empty string and the
  // other fields still count.
  const found = all.filter(({ name, description, defaultAgentId }) =>
    matches(`${name} ${description} ${agentsMap.get(defaultAgentId ?? '')?.name ?? ''}`),
  );
  const list = found.filter(filter.holds).toSorted((a, b) => a.name.localeCompare(b.name));
  // The button is positioned so that it lies above the link stretched over the whole card or row;
  // otherwise a click on Run would open the workflow.
  const actionsOf = (playbook: ListedPlaybook) => (
    <span className="flex items-center justify-end gap-1">
      {menuOf(playbook)}
      <Button
        size="sm"
        className="relative"
        aria-label={`Run ${playbook.name}`}
        disabled={runMenuDisabled}
        onClick={() => void handleRunPlaybook(playbook)}
      >
        <Play />
        Run
      </Button>
    </span>
  );
  // A job belongs to a workflow when the two share an id. The result is undefined while the jobs
  // load or when none matches.
  const startOf = ({ id }: ListedPlaybook) => jobs?.find((job) => job.id === id)?.trigger;
  // The cut comes after filter and sort, so the first page holds the first names of the whole
  // result.
  const saved = { playbooks: list.slice(0, shown), agentsMap, startOf, actionsOf };
  const drafts = { sessions: setupsUnder(filter), menuOf: setupActions.menuOf };

  // Tells apart a search that misses from there being no setups at all; only the latter offers a
  // link to start one.
  function inProgressBody() {
    if (foundSetups.length > 0) return <AuthoringSessionCards {...drafts} />;
    if (setups.length > 0)
      return <Nothing title="No matching in-progress setups" text="Try a different search term." />;
    return (
      <Nothing
        title="No in-progress setups"
        text="When you start or edit a workflow in the setup view, it appears here until you finish scheduling."
        action={<StartLink />}
      />
    );
  }

  // Serves All, Scheduled and Manual alike. The two titled groups appear only for All, in card
  // mode, when setups exist.
  function allTabBody() {
    // Looks at the setups before the search. With 3 setups and a search that finds 2 workflows but
    // no setup, both groups remain and the first says that nothing matches.
    const hasSetups = filter === ALL && setups.length > 0;
    const noMatch = <Nothing title="No matching workflows" text="Try a different search term or filter." />;
    if (list.length + drafts.sessions.length === 0) {
      if (!hasSetups) return noMatch;
      return (
        <Nothing title="No matching workflows or in-progress setups" text="Try a different search term." />
      );
    }
    // The table takes setups as its leading rows, so it needs no groups.
    if (viewMode === 'list') {
      return (
        <PlaybookListTable {...saved}>
          <SetupRows {...drafts} />
        </PlaybookListTable>
      );
    }
    if (!hasSetups) return <PlaybooksGrid {...saved} />;
    // Saved workflows that exist but are not listed were missed by the search; with none saved,
    // the text explains how one gets here.
    const none =
      all.length > 0 ? (
        noMatch
      ) : (
        <Nothing title="No workflows yet" text="A setup moves here once you save it." />
      );
    return (
      <>
        <Group title="In progress" note="Workflows that you have begun and not saved yet.">
          <AuthoringSessionCards {...drafts} />
          {foundSetups.length === 0 && <p className="text-ui">No in-progress setups match your search.</p>}
        </Group>
        <Group title="Saved workflows" note="Ready to run or edit.">
          {list.length > 0 ? <PlaybooksGrid {...saved} /> : none}
        </Group>
      </>
    );
  }

  // A chip counts what its filter would show under the present search. With 10 workflows found, 4
  // of them scheduled, and 3 setups found, the chips read All 13, In progress 3, Scheduled 4,
  // Manual 6. "Show more" depends on the saved list alone, which is empty under In progress, and
  // raises the limit from 48 to 96.
  return (
    <>
      <div className="mb-3 flex flex-wrap items-center gap-1">
        {FILTERS.map((one, at) => (
          <Chip
            key={one.label}
            on={one === filter}
            count={found.filter(one.holds).length + setupsUnder(one).length}
            onClick={() => setFilterAt(at)}
          >
            {one.label}
          </Chip>
        ))}
        <SearchField
          label="Search workflows"
          size="sm"
          className="mr-2 ml-auto w-56"
          value={search}
          onChange={setSearch}
        />
        {MODES.map(({ mode, label, Icon }) => (
          <Chip
            key={mode}
            on={mode === viewMode}
            onClick={() => {
              setViewMode(mode);
              // Stored for the next mount, since the state above reads it just once.
              localStorage.setItem(VIEW_MODE_KEY, mode);
            }}
          >
            <Icon />
            {label}
          </Chip>
        ))}
      </div>
      {filter === IN_PROGRESS ? inProgressBody() : allTabBody()}
      {list.length > shown && (
        <Button className="mx-auto mt-4 flex" onClick={() => setShown(shown + PAGE)}>
          Show more
        </Button>
      )}
      {dialogs}
      {dialog}
      {setupActions.dialogs}
    </>
  );
}
