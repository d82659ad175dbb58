import { Zap } from 'lucide-react';
import { useNavigate, useSearchParams } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page, PageGroup, PageHeading } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { TabPanel, Tabs } from '#renderer/ui/Tabs.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { AttentionJobRow, InProgressRow, JobRow, needsOwner, type ShownRun } from './rows.tsx';
import { LIST_POLL, partitionRunAttention } from './runAttention.ts';
import { RUNS_PAGE, RunsTable } from './RunsTable.tsx';

/** The recurring work and its runs. What needs the owner stands first, on both tabs. */
export function JobsScreen() {
  useSetPageContext('jobs');
  useMinute();
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const [params, setParams] = useSearchParams();
  const { data: jobs, error, refetch } = api.jobs.list.useQuery({ workspaceId }, LIST_POLL);
  const { data: pending = [] } = api.runs.listPending.useQuery({ workspaceId }, LIST_POLL);
  const { data: newest = [] } = api.runs.list.useQuery({ workspaceId, limit: RUNS_PAGE }, LIST_POLL);
  const { attentionJobs, inFlightRuns } = partitionRunAttention<ShownRun>(jobs ?? [], [
    ...pending,
    ...newest,
  ]);
  const isListedAbove = new Set(attentionJobs.map(({ id }) => id));
  const others = jobs?.filter(({ id }) => !isListedAbove.has(id));
  const waiting = inFlightRuns.filter(needsOwner);
  const atWork = inFlightRuns.filter((run) => !needsOwner(run));

  const rowOf = (run: ShownRun) => (
    <InProgressRow key={run.id} run={run} onClick={() => void navigate(runNotificationUrl(run))} />
  );
  const current = (
    <>
      {waiting.length + attentionJobs.length > 0 && (
        <PageGroup title="Needs you" count={waiting.length + attentionJobs.length}>
          <Sheet>
            {waiting.map(rowOf)}
            {attentionJobs.map((job) => (
              <AttentionJobRow key={job.id} {...job} />
            ))}
          </Sheet>
        </PageGroup>
      )}
      {atWork.length > 0 && (
        <PageGroup title="In progress" count={atWork.length}>
          <Sheet>{atWork.map(rowOf)}</Sheet>
        </PageGroup>
      )}
    </>
  );

  return (
    <Page>
      <PageHeading title="Jobs" />
      <Tabs
        label="Jobs and runs"
        tabs={[
          { value: 'jobs', label: 'Jobs', count: jobs?.length },
          { value: 'runs', label: 'Runs' },
        ]}
        value={params.get('tab') === 'runs' ? 'runs' : 'jobs'}
        onValueChange={(tab) => setParams({ tab }, { replace: true })}
      >
        <TabPanel value="jobs">
          {current}
          {(others?.length !== 0 || isListedAbove.size === 0) && (
            <PageGroup title={isListedAbove.size > 0 ? 'Other jobs' : 'All jobs'}>
              <Sheet>
                {others?.map((job) => (
                  <JobRow key={job.id} job={job} />
                ))}
                {jobs?.length === 0 && (
                  <EmptyState
                    icon={Zap}
                    title="No jobs yet"
                    text="Each workflow shows up here as a job, with how its runs have gone."
                  />
                )}
                {!jobs &&
                  (error ? (
                    <ErrorState text={error.message} onRetry={() => void refetch()} />
                  ) : (
                    <LoadingRows />
                  ))}
              </Sheet>
            </PageGroup>
          )}
        </TabPanel>
        <TabPanel value="runs">
          {current}
          <PageGroup title="Earlier runs">
            <RunsTable except={new Set(inFlightRuns.map(({ id }) => id))} />
          </PageGroup>
        </TabPanel>
      </Tabs>
    </Page>
  );
}
