/*
 * Draws an agent's runs as links, in the order in which the server returns them. The state of the
 * query decides what shows: loading rows, a retry after a failure, an empty state for no runs, or
 * one row for each run. The error counts only while there is no data, so rows that have loaded
 * stay when a later fetch fails.
 */
import { History } from 'lucide-react';
import { Link } from 'react-router';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { RunStatusPill } from '#renderer/shell/runs/RunStatusPill.tsx';
import { runNotificationName, runNotificationUrl } from '#renderer/shell/runs/watchedRun.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { ProfileUnavailable } from '../parts.tsx';
import type { Agent } from './agentForm.ts';

/**
 * The limit asked of the server. There is no paging here, so further runs are not mentioned.
 */
const SHOWN_RUNS = 20;

export function RecentRuns({ agent: { id: agentId, workspaceId } }: { agent: Agent }) {
  // With a stale time of 0 a cached list is out of date at once, so it can be fetched again when
  // the section is next opened.
  const { data, isError, refetch } = api.runs.list.useQuery(
    { workspaceId, agentId, limit: SHOWN_RUNS },
    { staleTime: 0 },
  );
  return (
    <PageGroup title="Recent runs">
      <Sheet className="divide-y divide-line text-ui">
        {!data && (isError ? <ProfileUnavailable label="Runs" retry={refetch} /> : <LoadingRows />)}
        {data?.length === 0 && (
          <EmptyState
            icon={History}
            title="No runs yet"
            text="The workflows that this agent runs show here."
          />
        )}
        {data?.map((run) => (
          <Link
            key={run.id}
            to={runNotificationUrl(run)}
            className="grid h-9 grid-cols-[11rem_1fr_auto] items-center gap-3 px-4 first:rounded-t-3 last:rounded-b-3 hover:bg-hover"
          >
            <RunStatusPill status={run.status} hasHeldBack={hasHeldBack(run)} className="w-fit" />
            <span className="truncate">{runNotificationName(run)}</span>
            <span className="text-ink-2">
              <RelativeTime iso={run.startTime} />
            </span>
          </Link>
        ))}
      </Sheet>
    </PageGroup>
  );
}
