/*
 * Shows facts about one connection: its status, its calls, its process and its audit log. The
 * status is handed in, while the other three fetch by the connection's id when they are mounted.
 * The counts and the process details stand within a line, so they draw nothing until there is
 * something to tell; the log is a panel of its own and shows loading, failure and emptiness.
 */
import { ArrowLeft, Check, TriangleAlert, X } from 'lucide-react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';
import type { Connection } from '#shared/schemas/connection.ts';
import { counted } from './queries.ts';

/**
 * A status without a line here would break the lookup in ConnectionStatus. The last icon is null
 * and not left out, so that `Icon` can be taken from whichever line was found.
 */
const STATUSES = {
  connected: { tone: 'done', label: 'Connected', Icon: Check },
  connecting: { tone: 'running', label: 'Connecting', Icon: Spinner },
  needs_reauth: { tone: 'needs', label: 'Sign-in needed', Icon: TriangleAlert },
  error: { tone: 'failed', label: 'Failed', Icon: X },
  disconnected: { tone: 'neutral', label: 'Not connected', Icon: null },
} as const;

interface ConnectionStatusProps extends Pick<Connection, 'status'> {
  /** It is opened by a key, and has no sign-in. */
  hasKey?: boolean;
}

/**
 * With `hasKey` the status needs_reauth reads 'Key needed', in the same tone and with the same
 * icon. For the other statuses it changes nothing.
 */
export function ConnectionStatus({ status, hasKey }: ConnectionStatusProps) {
  const { tone, label, Icon } = STATUSES[status];
  return (
    <Pill tone={tone} className="tracking-normal">
      {Icon && <Icon />}
      {hasKey && status === 'needs_reauth' ? 'Key needed' : label}
    </Pill>
  );
}

interface OfConnection {
  connectionId: string;
}

export function ConnectionStats({ connectionId }: OfConnection) {
  // Counts grow while agents work, so with no stale time a new mount asks again even if an answer
  // is cached.
  const { data } = api.connections.getStats.useQuery({ connectionId }, { staleTime: 0 });
  // Covers loading, an answer of null and zero calls alike. Errors are therefore told only beside
  // a number of calls.
  if (!data?.totalCalls) return null;
  return (
    <span>
      {counted(data.totalCalls, 'call')}
      {data.errors > 0 && <span className="text-failed-ink"> · {counted(data.errors, 'error')}</span>}
    </span>
  );
}

export function ConnectionResourceInfo({ connectionId }: OfConnection) {
  const { data } = api.connections.getResourceUsage.useQuery({ id: connectionId });
  // An answer need not have a process. The check for `pid` also narrows the type, so the uptime
  // can be read below.
  if (!data || !('pid' in data)) return null;
  // Whole minutes: 90,000 ms is 1.5 and shows as 2m, while anything under 30,000 ms rounds to 0
  // and is left out. Hours are not split off, so two hours read 120m.
  const minutes = Math.round(data.uptimeMs / 60_000);
  return (
    <span className="text-small text-ink-3">
      PID {data.pid}
      {minutes > 0 && ` · ${minutes}m uptime`}
    </span>
  );
}

export function AuditLogPanel({ connectionId, onClose }: OfConnection & { onClose: () => void }) {
  // Asks for at most 50 events, and anew at each opening. If a later fetch fails, the events that
  // were already there stay below the error.
  const log = api.connections.getAuditLog.useQuery({ connectionId, limit: 50 }, { staleTime: 0 });
  return (
    <Dialog
      open
      side
      onOpenChange={onClose}
      title="Audit Log"
      actions={
        <Button onClick={onClose}>
          <ArrowLeft /> Back
        </Button>
      }
    >
      {log.isPending && <LoadingRows />}
      {log.isError && <ErrorState text={log.error.message} onRetry={() => void log.refetch()} />}
      {log.data?.length === 0 && <p className="text-ui text-ink-2">No audit events recorded yet.</p>}
      <ul className="divide-y divide-line text-ui">
        {log.data?.map(({ id, eventType, details, createdAt }) => (
          <li key={id} className="py-2">
            <p className="flex items-baseline justify-between gap-3">
              <b>{eventType}</b>
              <time dateTime={createdAt} className="text-small text-ink-3">
                {dateAndTime(createdAt)}
              </time>
            </p>
            {details && <p className="text-ink-2 wrap-anywhere">{details}</p>}
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
