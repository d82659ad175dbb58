import { Zap } from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { PageHeader } from '#renderer/shell/PageHeader.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { TopStrip } from '#renderer/shell/TopStrip.tsx';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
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
  const waiting = inFlightRuns.filter(needsOwner);
  const atWork = inFlightRuns.filter((run) => !needsOwner(run));

  const rowOf = (run: ShownRun) => (
    <InProgressRow key={run.id} run={run} onClick={() => void navigate(runNotificationUrl(run))} />
  );
  const current = (
    <>
      {waiting.length + attentionJobs.length > 0 && (
        <Section title="Needs you" count={waiting.length + attentionJobs.length}>
          <Sheet>
            {waiting.map(rowOf)}
            {attentionJobs.map((job) => (
              <AttentionJobRow key={job.id} {...job} />
            ))}
          </Sheet>
        </Section>
      )}
      {atWork.length > 0 && (
        <Section title="In progress" count={atWork.length}>
          <Sheet>{atWork.map(rowOf)}</Sheet>
        </Section>
      )}
    </>
  );

  return (
    <>
      <TopStrip />
      <ScrollArea className="flex-1" viewportClassName="pr-7 pb-6 pl-8">
        <main>
          <PageHeader title="Jobs" />
          <Tabs
            label="Jobs and runs"
            className="mt-1.5"
            tabs={[
              { value: 'jobs', label: 'Jobs', count: jobs?.length },
              { value: 'runs', label: 'Runs' },
            ]}
            value={params.get('tab') === 'runs' ? 'runs' : 'jobs'}
            onValueChange={(tab) => setParams({ tab }, { replace: true })}
          >
            <TabPanel value="jobs">
              {current}
              <Section title="All jobs">
                <Sheet>
                  {jobs?.map((job) => (
                    <JobRow key={job.id} job={job} />
                  ))}
                  {jobs?.length === 0 && (
                    <EmptyState
                      icon={Zap}
                      title="No jobs yet"
                      text="Each playbook shows up here as a job, with how its runs have gone."
                    />
                  )}
                  {!jobs &&
                    (error ? (
                      <ErrorState detail={error.message} onRetry={() => void refetch()} />
                    ) : (
                      <LoadingRows />
                    ))}
                </Sheet>
              </Section>
            </TabPanel>
            <TabPanel value="runs">
              {current}
              <Section title="Earlier runs">
                <RunsTable except={new Set(inFlightRuns.map(({ id }) => id))} />
              </Section>
            </TabPanel>
          </Tabs>
        </main>
      </ScrollArea>
    </>
  );
}

const Section = ({ title, count, children }: { title: string; count?: number; children: ReactNode }) => (
  <section className="mt-5">
    <h2 className="mb-2 text-title">
      {title}
      {count !== undefined && <span className="ml-2 text-small font-medium text-ink-3">{count}</span>}
    </h2>
    {children}
  </section>
);
