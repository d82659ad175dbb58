/*
 * Serves the address of a workflow and that of one of its runs. PlaybookDetailScreen picks between
 * a redirect, a run, the loaded workflow and a page for loading, failure or absence, in that
 * order. The loaded workflow goes to PlaybookDetail, which keeps the chosen tab in the address and
 * shares one runNow between the button, the Runs tab and a link with run=true. Name edits the
 * title in place and saves it by itself.
 */
import { Pencil, Play } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useLocation, useNavigate, useParams, useSearchParams } from 'react-router';
import { toast } from 'sonner';
import { BackLink, playbookPath } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { usePlaybookActions } from '#renderer/playbooks/usePlaybookActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { PlaybookRunsTab } from '../jobs/PlaybookRunsTab.tsx';
import { useRunNow } from '../jobs/useRunNow.tsx';
import { LegacyRunRedirect } from '../LegacyRunRedirect.tsx';
import { OverviewTab } from './OverviewTab.tsx';
import { SetupQuestions } from './SetupQuestions.tsx';
import { ScheduleTab } from './ScheduleTab.tsx';
import { usePlaybookUpdate, type StoredPlaybook } from './usePlaybookUpdate.ts';

/**
 * The values double as what the tab parameter of the address may hold. With "as const" they stay
 * literal types, so the tab looked up below is one of these and not just a string.
 */
const TABS = [
  { value: 'overview', label: 'Overview' },
  { value: 'schedule', label: 'Schedule' },
  { value: 'runs', label: 'Runs' },
] as const;

const back = <BackLink to="/playbooks">Workflows</BackLink>;

/** One workflow, or one of its runs. */
export function PlaybookDetailScreen() {
  const { playbookId = '', runId } = useParams();
  useSetPageContext('playbooks', 'playbook', playbookId);
  const [params] = useSearchParams();
  // A run's page does not use the workflow, so nothing is fetched for it. With staleTime 0 a
  // cached workflow is shown at once and fetched again; isFetchedAfterMount tells the two apart.
  const { data, error, refetch, isFetchedAfterMount } = api.playbooks.getById.useQuery(
    { id: playbookId },
    { staleTime: 0, enabled: !runId },
  );
  // Tested before the run in the path, so an address that has both is redirected. It stands below
  // the hooks because they must run on each render.
  if (params.has('runId')) return <LegacyRunRedirect />;
  if (runId) {
    return (
      <main className="flex min-h-0 flex-1 flex-col">
        <PlaybookRunsTab playbookId={playbookId} runStarting={false} />
      </main>
    );
  }
  // Data is tested before the error, so a failed refetch leaves the workflow on screen. Below,
  // null is an answer that there is no such workflow, while undefined means that no answer has
  // come yet or that the request failed.
  if (data) return <PlaybookDetail playbook={data} isFresh={isFetchedAfterMount} />;
  return (
    <Page strip={back}>
      <PageHeading title="Workflow" />
      <Sheet>
        {data === null && (
          <EmptyState title="This workflow no longer exists" text="It may have been deleted." />
        )}
        {data === undefined &&
          (error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />)}
      </Sheet>
    </Page>
  );
}

function PlaybookDetail({ playbook, isFresh }: { playbook: StoredPlaybook; isFresh: boolean }) {
  const { id: playbookId, workspaceId } = playbook;
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const [params, setParams] = useSearchParams();
  // The list replaces this page in the history, so the way back does not lead to it again.
  const { menuOf, dialog } = usePlaybookActions(() => void navigate('/playbooks', { replace: true }));
  const { runNow, runStarting, dialogs } = useRunNow({
    workspaceId,
    playbookId,
    playbook,
    // The id is encoded so that a slash in it cannot split the path. This adds to the history, so
    // the way back from the run leads to the workflow.
    onRunStarted: (id) => void navigate(`${playbookPath(playbookId)}/runs/${encodeURIComponent(id)}`),
  });

  // The wish leaves the address first, so that neither a reload nor the way back starts a second run.
  const hasObeyed = useRef(false);
  // Without a dependency list this runs after each render, and the first line ends it early.
  // Waiting for isFresh keeps a cached copy from being run. The ref is set before the address
  // changes, because another render may still see the old parameters. Clearing them drops the tab
  // too.
  useEffect(() => {
    if (params.get('run') !== 'true' || !isFresh || hasObeyed.current) return;
    hasObeyed.current = true;
    setParams({}, { replace: true });
    runNow();
  });

  // An unknown value such as tab=foo finds nothing. The path then decides: one that ends in /runs
  // opens the runs, any other the overview.
  const asked = TABS.find(({ value }) => value === params.get('tab'))?.value;
  return (
    <Page strip={back}>
      <PageHeading
        title={<Name playbook={playbook} />}
        subtitle={playbook.description !== playbook.name && playbook.description}
        actions={
          <>
            <Button variant="accent" pending={runStarting} onClick={runNow}>
              {!runStarting && <Play />}
              Run now
            </Button>
            {menuOf(playbook)}
          </>
        }
      />
      <Tabs
        label="About this workflow"
        tabs={TABS}
        value={asked ?? (pathname.endsWith('/runs') ? 'runs' : 'overview')}
        onValueChange={(tab) => setParams({ tab }, { replace: true })}
      >
        <TabPanel value="overview" className="max-w-196">
          <SetupQuestions playbook={playbook} />
          <OverviewTab playbook={playbook} />
        </TabPanel>
        <TabPanel value="schedule" className="max-w-196">
          <ScheduleTab playbook={playbook} />
        </TabPanel>
        <TabPanel value="runs" className="pt-5">
          <PlaybookRunsTab {...{ playbookId, runStarting }} onRunNow={runNow} />
        </TabPanel>
      </Tabs>
      {dialogs}
      {dialog}
    </Page>
  );
}

function Name({ playbook: { id, name } }: { playbook: StoredPlaybook }) {
  // Undefined means that the name is not being edited; an empty string is an open field that has
  // been cleared.
  const [edited, setEdited] = useState<string>();
  const [wasEdited, setWasEdited] = useState(false);
  const { save, isSaving } = usePlaybookUpdate(id);
  // After a key the pencil button takes the focus as it appears, so keyboard users keep their
  // place. After a blur the focus has gone elsewhere and must not be pulled back.
  function close(byKey: boolean) {
    setWasEdited(byKey);
    setEdited(undefined);
  }
  function commit(byKey: boolean) {
    // A blank or unchanged name closes the field without a request: for "Bills", typing "Bills "
    // trims to the same name.
    const typed = edited?.trim();
    if (!typed || typed === name) return close(byKey);
    // Leaving the field while Enter's save is under way comes here again, and must not send a
    // second one. The field closes only on success, so a failed save keeps what was typed.
    if (isSaving) return;
    save({ name: typed }, () => {
      close(byKey);
      toast.success('Workflow renamed');
    });
  }
  if (edited === undefined) {
    return (
      <>
        {name}{' '}
        <IconButton
          icon={Pencil}
          label="Rename"
          className="align-middle"
          autoFocus={wasEdited}
          onClick={() => setEdited(name)}
        />
      </>
    );
  }
  return (
    <Input
      autoFocus
      aria-label="Name of the workflow"
      className="w-112 text-head"
      value={edited}
      onChange={(event) => setEdited(event.target.value)}
      onBlur={() => commit(false)}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it and must not end the
        // editing.
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
        // Otherwise the same Enter could reach the pencil button, which takes the focus as the
        // field closes, and open the field again.
        event.preventDefault();
        if (event.key === 'Enter') commit(true);
        else close(true);
      }}
    />
  );
}
