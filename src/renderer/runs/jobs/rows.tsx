import { ChevronRight, Clock, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { useElapsedSeconds } from '#renderer/chat/thread/ReplyClock.tsx';
import { nextRunInWords } from '#renderer/playbooks/schedule/nextRunInWords.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationName } from '#renderer/shell/runs/watchedRun.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Flag } from '#renderer/ui/Flag.tsx';
import { formatElapsed, timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { countOf } from '#shared/countOf.ts';
import { textOf } from '#shared/isRecord.ts';
import { ACTIVE_RUN_STATUSES, WAITING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { WAIT_WORDS, waitKindOf, type WaitKind } from '#shared/schemas/chatStream.ts';
import { CancelRunButton } from '../CancelRunButton.tsx';
import type { AttentionJob, Job, ListedRun } from './runAttention.ts';

interface RowProps {
  mark: ReactNode;
  title: string;
  detail: ReactNode;
  children?: ReactNode;
  /** Where it leads, unless to what it names. */
  opens?: string;
  isSelected?: boolean;
  onClick: () => void;
}

/** A row of a sheet that opens as a whole: its button is stretched over it, so that others can lie on top. */
const Row = ({ mark, title, detail, children, opens, isSelected, onClick }: RowProps) => (
  <div
    data-row
    className={cn(
      'relative flex min-h-14 items-center gap-4 border-t border-line py-2 pr-4 text-ui first:rounded-t-3 first:border-t-0 last:rounded-b-3 hover:bg-hover',
      isSelected && 'bg-selected',
    )}
  >
    <div className="flex w-32 shrink-0 pl-4">{mark}</div>
    <button
      type="button"
      aria-current={isSelected}
      onClick={onClick}
      className="min-w-0 flex-1 rounded-1 text-left after:absolute after:inset-0"
    >
      <b title={title} className="relative z-1 block truncate text-body">
        {title}
      </b>
      <span className="block truncate text-ink-2">{detail}</span>
    </button>
    {children}
    <span aria-hidden className="flex items-center gap-1.5 font-medium whitespace-nowrap text-ink-2">
      {opens}
      <ChevronRight className="size-3.5!" />
    </span>
  </div>
);

const REASONS = {
  failed: { Icon: TriangleAlert, tone: 'failed', word: 'Failed', label: 'Last run failed' },
  overdue: { Icon: Clock, tone: 'needs', word: 'Overdue', label: 'Missed its schedule' },
} as const;

function ReasonPill({ reason }: Pick<AttentionJob, 'reason'>) {
  const { Icon, tone, word } = REASONS[reason];
  return (
    <Pill tone={tone}>
      <Icon />
      {word}
    </Pill>
  );
}

export function AttentionJobRow({ id, name, triggerLabel, reason }: AttentionJob) {
  const navigate = useNavigate();
  return (
    <Row
      mark={<ReasonPill reason={reason} />}
      title={name}
      detail={[REASONS[reason].label, triggerLabel].filter(Boolean).join(' · ')}
      onClick={() => void navigate(`/jobs/${encodeURIComponent(id)}`)}
    />
  );
}

/** "Mondays at 8:00 AM · Next run Mon, Jan 4, 8:00 AM". */
export const whenItRuns = (trigger: Job['trigger']): string =>
  [trigger?.label ?? 'On demand', trigger?.nextRunAt && nextRunInWords(trigger.nextRunAt)]
    .filter(Boolean)
    .join(' · ');

export function JobRow({ job: { name, href, trigger, latestRun, overdue, trust } }: { job: Job }) {
  const navigate = useNavigate();
  const status = latestRun ? (
    <RunStatusPill status={latestRun.status} hasHeldBack={latestRun.hasHeldBack} />
  ) : (
    <TrustBar trust={trust} />
  );
  return (
    <Row
      mark={overdue ? <ReasonPill reason="overdue" /> : status}
      title={name}
      detail={[whenItRuns(trigger), latestRun && `Last run ${timeAgo(latestRun.at)}`]
        .filter(Boolean)
        .join(' · ')}
      onClick={() => void navigate(href)}
    >
      {trust.runCount > 0 && <TrustBar trust={trust} />}
    </Row>
  );
}

/** A run of any of the lists. Only the list of waiting runs knows what a run waits for. */
export type ShownRun = Pick<
  ListedRun,
  | 'id'
  | 'status'
  | 'playbookId'
  | 'playbookName'
  | 'taskTitle'
  | 'agentName'
  | 'startTime'
  | 'endTime'
  | 'error'
> & { pendingInput?: Record<string, unknown> | null; isAnswered?: boolean };

export const needsOwner = ({ status, isAnswered }: ShownRun): boolean =>
  WAITING_RUN_STATUSES.has(status) && !isAnswered;

const WaitFlag = ({ kind }: { kind: WaitKind }) => (
  <Flag text={WAIT_WORDS[kind]} className="-ml-6.5 w-29.5 pl-8" />
);

interface OperationsCardProps {
  run: ShownRun;
  isSelected?: boolean;
  onClick: () => void;
  children?: ReactNode;
}

/** A run as a row of a sheet. */
function OperationsCard({ run, ...row }: OperationsCardProps) {
  const { status, agentName, isAnswered, error } = run;
  const waitsFor =
    status === 'awaiting_input' ? waitKindOf(textOf(run.pendingInput?.panelType) ?? '') : 'approval';
  const pill = isAnswered ? (
    <StatusPill variant="info" label="Answered" />
  ) : (
    <RunStatusPill status={status} />
  );
  const note = isAnswered ? 'Waits for a free place' : (error ?? agentName);
  return (
    <Row
      {...row}
      mark={needsOwner(run) ? <WaitFlag kind={waitsFor} /> : pill}
      title={runNotificationName(run)}
      detail={
        <>
          {note && `${note} · `}
          {ACTIVE_RUN_STATUSES.has(status) ? (
            <Elapsed since={run.startTime} />
          ) : (
            `Started ${timeAgo(run.startTime)}`
          )}
        </>
      }
    />
  );
}

export const InProgressRow = ({
  onCancelled,
  ...card
}: OperationsCardProps & { onCancelled?: () => void }) => (
  <OperationsCard {...card}>
    <CancelRunButton runId={card.run.id} onCancelled={onCancelled} />
  </OperationsCard>
);

interface WaitingRowProps {
  kind: WaitKind;
  title: string;
  detail: string;
  onClick: () => void;
}

/** An approval or a question that belongs to no run. */
export const WaitingRow = ({ kind, ...row }: WaitingRowProps) => (
  <Row {...row} mark={<WaitFlag kind={kind} />} opens="Answer on Home" />
);

/** Counts up by itself. */
export function Elapsed({ since }: { since: string }) {
  useElapsedSeconds();
  return <span>{formatElapsed(since)}</span>;
}

// The height tells them apart where the colour does not.
const SEGMENTS: Record<string, string> = {
  clean: 'h-3.5 bg-edge',
  repaired: 'h-2.5 bg-needs-ink',
  failed: 'h-1.5 bg-failed',
};

export function TrustBar({ trust: { runCount, repairCount, lastCleanStreak, recent } }: Pick<Job, 'trust'>) {
  if (runCount === 0) return <span className="text-small whitespace-nowrap text-ink-2">No runs yet</span>;
  return (
    <span className="flex items-center gap-2.5 text-small whitespace-nowrap text-ink-2">
      <span>
        {lastCleanStreak === runCount
          ? countOf(runCount, 'clean run')
          : (lastCleanStreak > 0 ? `Last ${lastCleanStreak} clean · ` : '') + countOf(runCount, 'run')}
        {repairCount > 0 && (
          <>
            {' '}
            · <span className="text-needs-ink">{repairCount} repaired</span>
          </>
        )}
      </span>
      {recent.length > 0 && (
        <span
          role="img"
          aria-label={`Recent runs: ${recent.join(', ')}`}
          className="flex h-3.5 items-end gap-0.5"
        >
          {recent.map((outcome, index) => (
            <span
              // A segment is nothing but its place.
              // eslint-disable-next-line react/no-array-index-key
              key={index}
              className={cn('w-1.25 rounded-[1px]', SEGMENTS[outcome] ?? 'h-3.5 bg-line-2')}
            />
          ))}
        </span>
      )}
    </span>
  );
}
