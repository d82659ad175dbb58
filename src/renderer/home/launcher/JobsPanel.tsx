/*
 * Lists up to six jobs of a workspace under three headings, in the order to review, scheduled, on
 * demand. The panel fetches the jobs, sorts and cuts them, and hands each one to a small component
 * that can start it or open its run. Both the choice of jobs and the headings go by jobVariant, so
 * a job stands under the same variant that its row is drawn with.
 */
import { CalendarClock, TriangleAlert, Workflow } from 'lucide-react';
import { useNavigate } from 'react-router';
import { useRunNow } from '#renderer/runs/jobs/useRunNow.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { PanelMore } from '../widgets/listPieces.tsx';
import { JobGroupLabel, JobRow, jobVariant, type JobVariant, type ListedPlaybook } from './JobRow.tsx';

const SHOWN = 6;
/**
 * The order matters twice: it is the order on the screen, and earlier groups take the limited
 * places first.
 */
const GROUPS = [
  { variant: 'attention', icon: TriangleAlert, label: 'To review', tone: 'attn' },
  { variant: 'scheduled', icon: CalendarClock, label: 'Scheduled' },
  { variant: 'on_demand', icon: Workflow, label: 'On demand' },
] as const;

/**
 * A job that never ran gives Date.parse(''), which is NaN and would upset the sorting. As 0 it
 * comes after those that have run.
 */
const lastStart = ({ lastRun }: ListedPlaybook): number => Date.parse(lastRun?.startTime ?? '') || 0;

/** The owner's workflows: those that wait for them first, then the ones that ran last. */
export function JobsPanel({ workspaceId }: { workspaceId: string }) {
  const navigate = useNavigate();
  // With no stale time, a list from the cache counts as old at once and is fetched again when the
  // panel mounts.
  const { data: jobs } = api.playbooks.list.useQuery({ workspaceId }, { staleTime: 0 });
  if (!jobs) return null;
  if (jobs.length === 0) {
    return (
      <EmptyPanel
        title="No jobs yet"
        text="Work that you have set up once, to run again or on a schedule."
        action="Set up a workflow"
        onAction={() => void navigate('/playbooks/new')}
      />
    );
  }
  // Jobs are sorted within their group, but the cut goes over all groups together. With 4 to
  // review, 3 scheduled and 5 on demand, the panel shows 4 and 2, and the last group gets no
  // heading.
  const shown = GROUPS.flatMap(({ variant }) =>
    jobs
      .filter((job) => jobVariant(job) === variant)
      .toSorted((one, other) => lastStart(other) - lastStart(one)),
  ).slice(0, SHOWN);
  return (
    <>
      {GROUPS.map(({ variant, ...heading }) => {
        const ofGroup = shown.filter((job) => jobVariant(job) === variant);
        return (
          ofGroup.length > 0 && (
            <section key={variant}>
              <JobGroupLabel {...heading} />
              <ul>
                {ofGroup.map((job) => (
                  <Job key={job.id} {...{ workspaceId, job, variant }} />
                ))}
              </ul>
            </section>
          )
        );
      })}
      <PanelMore label="All jobs" onClick={() => void navigate('/jobs')} />
    </>
  );
}

interface JobProps {
  workspaceId: string;
  job: ListedPlaybook;
  variant: JobVariant;
}

/**
 * A component for each job, because useRunNow is a hook and cannot be called inside the panel's
 * loop. Each row so has its own pending state and its own dialogs, which must be rendered here to
 * appear.
 */
function Job({ workspaceId, job, variant }: JobProps) {
  const navigate = useNavigate();
  const openRun = (runId: string) => void navigate(runNotificationUrl({ id: runId, playbookId: job.id }));
  const { runNow, runStarting, dialogs } = useRunNow({
    workspaceId,
    playbookId: job.id,
    playbook: job,
    onRunStarted: openRun,
  });
  // A waiting job's button opens the run that waits. For other jobs it calls runNow, and openRun
  // follows once the new run has its id.
  const { lastRun } = job;
  return (
    <>
      <JobRow
        job={job}
        variant={variant}
        pending={runStarting}
        onOpen={() => void navigate(`/jobs/${encodeURIComponent(job.id)}`)}
        onRun={variant === 'attention' && lastRun ? () => openRun(lastRun.id) : runNow}
      />
      {dialogs}
    </>
  );
}

interface EmptyPanelProps {
  title: string;
  text: string;
  action: string;
  onAction: () => void;
}

/** What a list will hold, and where its contents come from. */
export const EmptyPanel = ({ title, text, action, onAction }: EmptyPanelProps) => (
  <div className="py-4 text-ui">
    <h3 className="font-medium">{title}</h3>
    <p className="text-ink-2">{text}</p>
    <PanelMore label={action} onClick={onAction} />
  </div>
);
