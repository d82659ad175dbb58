import { Play } from 'lucide-react';
import { Link, useNavigate, useParams } from 'react-router';
import { BackLink, playbookPath } from '#renderer/playbooks/PlaybooksLayout.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Page, PageHeading } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { StoredPlaybook } from '../playbook/usePlaybookUpdate.ts';
import { PlaybookRunsTab } from './PlaybookRunsTab.tsx';
import { TrustBar, whenItRuns } from './rows.tsx';
import { LIST_POLL } from './runAttention.ts';
import { useRunNow } from './useRunNow.tsx';

/** In the owner's words. After its first line, a room tells its job how to work there. */
function taskOf({ instructions, description, programId }: StoredPlaybook): string {
  const told = instructions?.trim();
  return (programId ? told?.split('\n', 1)[0] : told) || description;
}

/** One job with its runs, or one of these runs. The runs of a playbook that is archived or gone stay readable. */
export function JobScreen() {
  const { playbookId = '', runId } = useParams();
  useSetPageContext('jobs', 'playbook', playbookId);
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { data: jobs } = api.jobs.list.useQuery({ workspaceId }, runId ? {} : LIST_POLL);
  const { data: playbook } = api.playbooks.getById.useQuery({ id: playbookId }, { enabled: !runId });
  const job = jobs?.find(({ id }) => id === playbookId);
  const basePath = `/jobs/${encodeURIComponent(playbookId)}`;
  const { runNow, runStarting, dialogs } = useRunNow({
    workspaceId,
    playbookId,
    playbook: playbook ?? undefined,
    onRunStarted: (id) => void navigate(`${basePath}/runs/${encodeURIComponent(id)}`),
  });
  const trust = job && job.trust.runCount > 0 && <TrustBar trust={job.trust} />;
  const runs = (
    <PlaybookRunsTab {...{ playbookId, basePath, runStarting }} onRunNow={job && runNow} aside={trust} />
  );

  if (runId) return <main className="flex min-h-0 flex-1 flex-col">{runs}</main>;
  return (
    <Page strip={<BackLink to="/jobs">Jobs</BackLink>}>
      <PageHeading
        title={job?.name ?? playbook?.name ?? 'Job'}
        subtitle={
          playbook && (
            <span title={taskOf(playbook)} className="line-clamp-3 wrap-anywhere whitespace-pre-line">
              {taskOf(playbook)}
            </span>
          )
        }
        actions={
          job && (
            <>
              <Link to={playbookPath(playbookId)} className={buttonStyles()}>
                Open workflow
              </Link>
              <Button variant="accent" pending={runStarting} disabled={!playbook} onClick={runNow}>
                {!runStarting && <Play />}
                Run now
              </Button>
            </>
          )
        }
      />
      <div className="-mt-3 mb-4 flex min-h-5 flex-wrap items-center gap-x-4 text-ui text-ink-2">
        {job ? whenItRuns(job.trigger) : jobs && 'This workflow is archived or no longer exists.'}
        {job?.overdue && <Pill tone="needs">Missed its schedule</Pill>}
        {trust}
      </div>
      {runs}
      {dialogs}
    </Page>
  );
}
