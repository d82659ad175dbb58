/*
 * Shows a row of figures about the workspace: work done this week, success rate, runs in progress,
 * open to-dos and what needs the owner. The run figures are polled here, while the other two
 * counts come from the parent, which also decides what a click on them does.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { countOf } from '#shared/countOf.ts';
import { IN_PROGRESS_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { LIST_POLL } from '../jobs/runAttention.ts';

/**
 * An undefined openTodoCount hides that figure, whereas 0 is shown. A needsYouCount of 0 hides its
 * button.
 */
interface OperationsStatStripProps {
  needsYouCount: number;
  onAttentionClick: () => void;
  openTodoCount?: number;
  onTodosClick: () => void;
}

/**
 * The bounds belong to the better tone: 90 is done, 89 and 70 are needs, 69 is failed. A rate of 0
 * is failed too, as only undefined counts as unknown.
 */
function rateTone(rate: number | undefined): string {
  if (rate === undefined) return 'text-ink-2';
  return rate >= 90 ? 'text-done-ink' : rate >= 70 ? 'text-needs-ink' : 'text-failed-ink';
}

export function OperationsStatStrip({
  needsYouCount,
  onAttentionClick,
  openTodoCount,
  onTodosClick,
}: OperationsStatStripProps) {
  const workspaceId = useActiveProjectId();
  // Until the counts arrive the sum is 0, so the figure for runs in progress stays away.
  const { data: counts = [] } = api.runs.statusCounts.useQuery({ workspaceId }, LIST_POLL);
  // The interval stands after the spread and so overrides one from LIST_POLL: these figures are
  // fetched every 10 seconds.
  const { data: week } = api.runs.completedCounts.useQuery(
    { workspaceId },
    { ...LIST_POLL, refetchInterval: 10_000 },
  );
  // Those that wait for the owner are counted as such.
  const inProgress = counts
    .filter(({ status }) => IN_PROGRESS_RUN_STATUSES.has(status) && !WAITING_RUN_STATUSES.has(status))
    .reduce((sum, { count }) => sum + count, 0);
  // Undefined until the week has loaded, or when it carries no rate; a dash is shown then.
  const rate = week?.successRate;
  return (
    <div className="mt-4 flex min-h-6 flex-wrap items-center gap-3 text-ui text-ink-2">
      <Stat value={week?.completed ?? 0} tone="text-done-ink" label="done this week" />
      <Stat value={rate === undefined ? '—' : `${rate}%`} tone={rateTone(rate)} label="success" divider />
      {inProgress > 0 && <Stat value={inProgress} tone="text-accent-ink" label="in progress" divider />}
      {openTodoCount !== undefined && (
        <button
          type="button"
          aria-label={countOf(openTodoCount, 'open to-do')}
          className="rounded-1 hover:text-ink"
          onClick={onTodosClick}
        >
          <Stat
            value={openTodoCount}
            tone="text-ink"
            label={openTodoCount === 1 ? 'open to-do' : 'open to-dos'}
            divider
          />
        </button>
      )}
      {needsYouCount > 0 && (
        <button type="button" className="relative flex rounded-1" onClick={onAttentionClick}>
          <Pill tone="needs" aria-hidden>
            <span className="size-1.5 rounded-full bg-needs-ink" />
            {needsYouCount} need you
          </Pill>
          <span className="sr-only">
            {needsYouCount} {needsYouCount === 1 ? 'item needs' : 'items need'} your attention
          </span>
        </button>
      )}
    </div>
  );
}

interface StatProps {
  value: number | string;
  tone: string;
  label: string;
  divider?: boolean;
}

/**
 * The divider is a border on the left, so the first figure goes without it.
 */
const Stat = ({ value, tone, label, divider }: StatProps) => (
  <span className={cn('block', divider && 'border-l border-line-2 pl-3')}>
    <b className={tone}>{value}</b> {label}
  </span>
);
