import { keepPreviousData } from '@tanstack/react-query';
import {
  ArrowDown,
  ArrowUp,
  Clock,
  Cog,
  Ellipsis,
  FlaskConical,
  Hand,
  History,
  Mail,
  MessageSquare,
  Play,
  Trash2,
  Users,
  Webhook,
  Zap,
  type LucideIcon,
} from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Link, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { UnsentMessages } from '#renderer/playbooks/UnsentMessages.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationName, runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';
import { formatElapsed, timeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Table, Td, Th } from '#renderer/ui/Table.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { useKeptState } from '#renderer/ui/wayBack.ts';
import { formatCredits } from '#shared/schemas/credits.ts';
import { ACTIVE_RUN_STATUSES, FAILED_RUN_STATUSES, hasHeldBack } from '#shared/schemas/runStatus.ts';
import { useRefreshRuns } from '../useRefreshRuns.ts';
import { Elapsed } from './rows.tsx';
import { LIST_POLL, type ListedRun } from './runAttention.ts';

export const RUNS_PAGE = 50;
/** As many as the main process hands out at once. */
const MAX_RUNS = 500;

const TRIGGERS: Record<NonNullable<ListedRun['triggerKind']>, [LucideIcon, string]> = {
  manual: [Hand, 'Manual'],
  schedule: [Clock, 'Schedule'],
  event: [Zap, 'Event'],
  email: [Mail, 'Email'],
  webhook: [Webhook, 'Webhook'],
  chat_handoff: [MessageSquare, 'Chat'],
  room_message: [Users, 'Room'],
  room_background: [Users, 'Room'],
  rehearsal: [FlaskConical, 'Rehearsal'],
  system: [Cog, 'Tavrin'],
};

const SORT_VALUES = {
  Started: (run: ListedRun) => Date.parse(run.startTime),
  Duration: (run: ListedRun) =>
    (run.endTime ? Date.parse(run.endTime) : Date.now()) - Date.parse(run.startTime),
  Cost: (run: ListedRun) => run.cost,
};

interface RunsTableProps {
  /** The runs of all playbooks when absent. */
  playbookId?: string;
  onRunNow?: () => void;
  runStarting?: boolean;
  /** What the addresses of the runs' pages begin with. */
  basePath?: string;
  /** Runs that stand above the table already. */
  except?: ReadonlySet<string>;
}

export function RunsTable({ playbookId, basePath, except, ...menu }: RunsTableProps) {
  const workspaceId = useActiveProjectId();
  const [limit, setLimit] = useKeptState('runs shown', RUNS_PAGE);
  const [sort, setSort] = useKeptState('order', {
    by: 'Started' as keyof typeof SORT_VALUES,
    descending: true,
  });
  const { data, error, refetch, isPlaceholderData } = api.runs.list.useQuery(
    { workspaceId, playbookId, limit },
    { ...LIST_POLL, placeholderData: limit > RUNS_PAGE ? keepPreviousData : undefined },
  );
  useMinute();
  const valueOf = SORT_VALUES[sort.by];
  const runs = data
    ?.filter(({ id }) => !except?.has(id))
    .toSorted((a, b) => (valueOf(a) - valueOf(b)) * (sort.descending ? -1 : 1));
  const sortable = (by: typeof sort.by) => ({
    children: by,
    order: sort.by === by ? (sort.descending ? ('descending' as const) : ('ascending' as const)) : undefined,
    onClick: () => setSort({ by, descending: sort.by !== by || !sort.descending }),
  });

  if (!runs?.length) {
    return (
      <Sheet>
        {runs && (
          <EmptyState
            icon={History}
            title="No earlier runs"
            text="Each run shows up here, with what it did and what it cost."
          />
        )}
        {!runs &&
          (error ? <ErrorState text={error.message} onRetry={() => void refetch()} /> : <LoadingRows />)}
      </Sheet>
    );
  }
  return (
    <>
      <Sheet className="@container overflow-x-auto">
        <Table aria-label="Runs" className="table-auto whitespace-nowrap">
          <thead>
            <tr>
              <Th className="w-33">Status</Th>
              {!playbookId && <Th>Workflow</Th>}
              <SortableTh {...sortable('Started')} />
              <SortableTh {...sortable('Duration')} figures />
              <SortableTh {...sortable('Cost')} figures />
              <Th className="@max-3xl:hidden">Steps</Th>
              <Th className="@max-4xl:hidden">Trigger</Th>
              <Th className="w-11">
                <span className="sr-only">Actions</span>
              </Th>
            </tr>
          </thead>
          <tbody>
            {runs.map((run) => (
              <RunRow
                key={run.id}
                run={run}
                address={
                  basePath ? `${basePath}/runs/${encodeURIComponent(run.id)}` : runNotificationUrl(run)
                }
                showsWorkflow={!playbookId}
                {...menu}
              />
            ))}
          </tbody>
        </Table>
      </Sheet>
      {(isPlaceholderData || (data?.length === limit && limit < MAX_RUNS)) && (
        <Button
          size="sm"
          className="mt-3"
          pending={isPlaceholderData}
          onClick={() => setLimit(limit + RUNS_PAGE)}
        >
          Show older runs
        </Button>
      )}
    </>
  );
}

interface SortableThProps {
  children: ReactNode;
  onClick: () => void;
  order?: 'ascending' | 'descending';
  figures?: boolean;
}

function SortableTh({ children, onClick, order, figures }: SortableThProps) {
  const Arrow = order === 'ascending' ? ArrowUp : ArrowDown;
  return (
    <Th aria-sort={order} figures={figures}>
      <button
        type="button"
        onClick={onClick}
        className={cn(
          'inline-flex items-center gap-1 rounded-1 uppercase hover:text-ink',
          order && 'text-ink',
        )}
      >
        {children}
        {order && <Arrow className="size-3.5!" />}
      </button>
    </Th>
  );
}

type MenuProps = Pick<RunsTableProps, 'onRunNow' | 'runStarting'> & { run: ListedRun };

function RunRow({
  address,
  showsWorkflow,
  ...menu
}: MenuProps & { address: string; showsWorkflow: boolean }) {
  const navigate = useNavigate();
  const { status, startTime, endTime, cost, stepsCompleted, stepsTotal, ...run } = menu.run;
  const isActive = ACTIVE_RUN_STATUSES.has(status);
  const name = run.playbookName || runNotificationName(run);
  const [TriggerIcon, trigger] = TRIGGERS[run.triggerKind ?? (run.triggeredBy ? 'event' : 'manual')];
  return (
    // For the keyboard, the row's time is its link.
    <tr className="h-12 cursor-pointer hover:bg-hover" onClick={() => void navigate(address)}>
      <Td className={cn(isActive && 'shadow-[inset_3px_0_var(--running)]')}>
        <RunStatusPill status={status} hasHeldBack={hasHeldBack(run)} />
      </Td>
      {showsWorkflow && (
        <Td title={name} className="w-[30%] max-w-0 truncate font-semibold">
          {name}
        </Td>
      )}
      <Td>
        <Link
          to={address}
          className="block w-fit rounded-1"
          onClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => {
            if (event.key !== ' ') return;
            event.preventDefault();
            event.currentTarget.click();
          }}
        >
          <span className="sr-only">Open run of </span>
          {dateAndTime(startTime)}
          <span className="block text-small text-ink-3">{timeAgo(startTime)}</span>
        </Link>
      </Td>
      <Td figures>{isActive ? <Elapsed since={startTime} /> : formatElapsed(startTime, endTime)}</Td>
      <Td figures className={cn(cost > 0 && 'font-semibold text-money-ink')}>
        {cost > 0 ? formatCredits(cost) : '—'}
      </Td>
      <Td className="text-ink-2 @max-3xl:hidden">
        {stepsTotal > 0 ? (
          <span className="flex items-center gap-2">
            <span className="h-1 w-14 overflow-hidden rounded-full bg-line">
              <span
                className={cn(
                  'block h-full',
                  FAILED_RUN_STATUSES.has(status) ? 'bg-failed' : isActive ? 'bg-running' : 'bg-edge',
                )}
                style={{ width: `${Math.round((100 * stepsCompleted) / stepsTotal)}%` }}
              />
            </span>
            {stepsCompleted} / {stepsTotal}
          </span>
        ) : (
          '—'
        )}
      </Td>
      <Td className="text-ink-2 @max-4xl:hidden">
        <span className="flex items-center gap-2">
          <TriggerIcon className="size-3.5!" />
          {trigger}
        </span>
      </Td>
      <Td className="pr-2!" onClick={(event) => event.stopPropagation()}>
        <RunRowMenu {...menu} />
      </Td>
    </tr>
  );
}

function RunRowMenu({ run, onRunNow, runStarting }: MenuProps) {
  const [isAsking, setIsAsking] = useState(false);
  const refreshRuns = useRefreshRuns();
  const remove = api.runs.delete.useMutation({
    onSuccess({ hidden }) {
      refreshRuns();
      toast.success(hidden ? 'Run removed from the list. Its room keeps the record of it.' : 'Run deleted');
    },
    onError: toastError,
    onSettled: () => setIsAsking(false),
  });
  return (
    <>
      <Menu
        align="end"
        className="min-w-40"
        trigger={<IconButton icon={Ellipsis} label={`Run actions, ${dateAndTime(run.startTime)}`} />}
      >
        {onRunNow && (
          <>
            <MenuItem icon={Play} disabled={runStarting} onSelect={onRunNow}>
              Run again
            </MenuItem>
            <MenuSeparator />
          </>
        )}
        <MenuItem
          icon={Trash2}
          destructive
          disabled={ACTIVE_RUN_STATUSES.has(run.status)}
          onSelect={() => setIsAsking(true)}
        >
          Delete run
        </MenuItem>
      </Menu>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title="Delete this run?"
        description={`This permanently removes the run from ${dateAndTime(run.startTime)} and its logs. This can't be undone.`}
        confirmLabel="Delete"
        variant="danger"
        pending={remove.isPending}
        onConfirm={() => remove.mutate({ runId: run.id })}
      >
        {isAsking && <UnsentMessages of={{ runId: run.id }} />}
      </ConfirmDialog>
    </>
  );
}
