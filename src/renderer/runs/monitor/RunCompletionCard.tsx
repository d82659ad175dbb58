import { Activity, CircleCheck, CircleX, LoaderCircle, TriangleAlert, Wrench } from 'lucide-react';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { countOf } from '#shared/countOf.ts';
import type { ExplainedStep } from '#shared/schemas/explainProgress.ts';
import { isFinalRunStatus, type RunStatus } from '#shared/schemas/runStatus.ts';

const FIRST_POLL_MS = 5000;
const POLL_MS = 3000;

const isTerminal = (status: RunStatus) => isFinalRunStatus(status) || status === 'interrupted';

/** None of these got to its end, so "completed" would report a failure as a success. */
const UNFINISHED: Partial<Record<RunStatus, string>> = {
  completed_with_errors: 'Run ended with errors',
  failed: 'Run failed',
  cancelled: 'Run cancelled',
  interrupted: 'Run interrupted',
  paused: 'Run paused',
};

interface RunCompletionCardProps {
  runId: string;
  /** As the screen shows it elsewhere: what is fetched here comes later. */
  status: RunStatus;
  /** All is done but what waits for the owner's yes. */
  hasHeldBack?: boolean | undefined;
  /** Shows only when there were repairs, or approvals are open. */
  hideIfClean?: boolean;
  className?: string;
}

/** How far a run has got, and which repairs that took. */
export function RunCompletionCard({
  runId,
  status,
  hasHeldBack = false,
  hideIfClean = false,
  className,
}: RunCompletionCardProps) {
  const { data } = api.runs.explainProgress.useQuery(
    { runId },
    {
      refetchInterval: ({ state }) =>
        state.data ? !isTerminal(state.data.runStatus) && POLL_MS : FIRST_POLL_MS,
    },
  );
  if (!data) return null;
  const { totalRepairs, successfulRepairs, outstandingApprovals } = data;
  // Of a run that is tried again, the steps of its last attempt say nothing any more.
  const steps = isTerminal(data.runStatus) === isTerminal(status) ? data.steps : [];
  if (hideIfClean && totalRepairs + outstandingApprovals === 0) return null;
  const count = (...statuses: ExplainedStep['status'][]) =>
    steps.filter(({ status }) => statuses.includes(status)).length;
  const isHeld = status === 'completed_with_errors' && hasHeldBack;
  // Nothing went wrong: the run shows the same as while it asks.
  const [Icon, accent] = markOf(isHeld ? 'awaiting_approval' : status, totalRepairs);
  const ended = isHeld ? 'Run held something back' : UNFINISHED[status];
  return (
    <div className={className}>
      <h2 className="flex items-center gap-2 text-title">
        <Icon className={cn('shrink-0', accent)} />
        {ended ?? (isTerminal(status) ? 'Run completed' : 'Run in progress')}
        {totalRepairs > 0 && ` with ${countOf(totalRepairs, 'repair')}`}
      </h2>
      <p className="mt-0.5 text-ui text-ink-2">
        {/* An agent that carries the whole plan has one step on record, and the plan beside it tells more. */}
        {steps.length > 1 && `${count('completed', 'repaired')} of ${countOf(steps.length, 'step')} complete`}
        {count('failed') > 0 && ` · ${count('failed')} failed`}
        {successfulRepairs > 0 && ` · ${successfulRepairs} auto-recovered`}
        {outstandingApprovals > 0 && ` · ${outstandingApprovals} awaiting your review`}
      </p>
    </div>
  );
}

function markOf(runStatus: RunStatus, totalRepairs: number) {
  switch (runStatus) {
    case 'failed':
    case 'completed_with_errors':
      return [CircleX, 'text-failed-ink'] as const;
    case 'completed':
      return totalRepairs > 0
        ? ([Wrench, 'text-needs-ink'] as const)
        : ([CircleCheck, 'text-done-ink'] as const);
    case 'awaiting_approval':
    case 'awaiting_input':
      return [TriangleAlert, 'text-needs-ink'] as const;
    case 'running':
    case 'step_running':
    case 'queued':
      return [LoaderCircle, 'animate-spin text-ink-2'] as const;
    default:
      return [Activity, 'text-ink-2'] as const;
  }
}
