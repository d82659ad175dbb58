/*
 * Draws one job as a row and holds the rules for its wording. A job is first sorted into one of
 * three variants by its last run and its trigger. The variant then picks the subtitle, the word on
 * the button and whether a time or a waiting mark is shown. The row starts and opens nothing by
 * itself, but leaves both to its caller.
 */
import { Play, type LucideIcon } from 'lucide-react';
import { describeTrigger } from '#renderer/playbooks/schedule/describeTrigger.ts';
import type { Answers } from '#renderer/runs/jobs/runAttention.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { ListRow } from '../widgets/listPieces.tsx';

export type ListedPlaybook = Answers['playbooks']['list'][number];
/** Its last run waits for the owner, it runs by itself, or only when asked. */
export type JobVariant = 'attention' | 'scheduled' | 'on_demand';

/**
 * Waiting is tested first, so a scheduled job whose last run waits counts as 'attention'. A
 * schedule that is switched off leaves the job 'on_demand'.
 */
export function jobVariant({ lastRun, trigger }: Pick<ListedPlaybook, 'lastRun' | 'trigger'>): JobVariant {
  if (lastRun && WAITING_RUN_STATUSES.has(lastRun.status)) return 'attention';
  return trigger?.type === 'schedule' && trigger.enabled ? 'scheduled' : 'on_demand';
}

/**
 * The variant should come from jobVariant for the same job, since the branches rely on it:
 * 'scheduled' describes the trigger without looking whether it is a schedule.
 */
export function jobSubtitle(
  {
    lastRun,
    usageCount,
    description,
    trigger,
  }: Pick<ListedPlaybook, 'lastRun' | 'usageCount' | 'description' | 'trigger'>,
  variant: JobVariant,
): string {
  if (variant === 'scheduled') return describeTrigger(trigger).label;
  if (variant === 'attention') {
    return lastRun?.status === 'awaiting_input'
      ? 'Ran — needs your input to continue'
      : 'Ran — needs your sign-off';
  }
  // A count of 0 and a blank description both fall through `||`. Five runs give "On demand · run
  // 5×", while no runs and " Sums up " give "Sums up".
  return usageCount ? `On demand · run ${usageCount}×` : description?.trim() || 'On demand';
}

const ACTIONS = { attention: 'Review', scheduled: 'Run now', on_demand: 'Run' };

interface JobRowProps {
  job: ListedPlaybook;
  variant: JobVariant;
  /** A run of it is being started. */
  pending: boolean;
  onOpen: () => void;
  /**
   * Called by the button in each variant. For a job that waits, the button says "Review", so the
   * caller must pass something that opens the run and does not start another.
   */
  onRun: () => void;
}

export function JobRow({ job, variant, pending, onOpen, onRun }: JobRowProps) {
  const now = useMinute();
  const action = ACTIONS[variant];
  const isWaiting = variant === 'attention';
  // A run that has not ended is dated by its start.
  const lastTime = job.lastRun?.endTime ?? job.lastRun?.startTime;
  return (
    <ListRow
      title={job.name}
      titleTitle={job.name}
      onOpen={onOpen}
      meta={
        <>
          {isWaiting && <Pill tone="needs">Awaiting you</Pill>}
          <span className="line-clamp-2">{jobSubtitle(job, variant)}</span>
          {!isWaiting && lastTime && <span className="text-ink-3">{formatTimeAgo(lastTime, now)}</span>}
        </>
      }
      trailing={
        <Button
          size="sm"
          pending={pending}
          aria-label={`${action}: ${job.name}`}
          className="text-ink"
          onClick={onRun}
        >
          {!isWaiting && !pending && <Play />}
          {action}
        </Button>
      }
    />
  );
}

interface JobGroupLabelProps {
  icon: LucideIcon;
  label: string;
  tone?: 'attn' | 'quiet';
}

export const JobGroupLabel = ({ icon: Icon, label, tone = 'quiet' }: JobGroupLabelProps) => (
  <h3 className={cn('kind mt-3 flex items-center gap-1.5', tone === 'attn' && 'text-needs-ink')}>
    <Icon className="size-3.5!" />
    {label}
  </h3>
);
