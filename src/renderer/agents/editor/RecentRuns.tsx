import { History } from 'lucide-react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { getStatusConfig } from '#renderer/shell/runs/getStatusConfig.ts';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { ProfileUnavailable } from '../parts.tsx';
import type { Agent } from './agentForm.ts';

const SHOWN_RUNS = 20;

export function RecentRuns({ agent: { id: agentId, workspaceId } }: { agent: Agent }) {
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
        {data?.map(({ id, status, playbookId, playbookName, startTime }) => {
          const { icon: Icon, color, bgColor } = getStatusConfig(status);
          return (
            <Link
              key={id}
              to={
                playbookId
                  ? `/jobs/${encodeURIComponent(playbookId)}/runs/${encodeURIComponent(id)}`
                  : '/tasks?tab=active'
              }
              className="grid h-9 grid-cols-[11rem_1fr_auto] items-center gap-3 px-4 first:rounded-t-3 last:rounded-b-3 hover:bg-hover"
            >
              <Pill className={cn('w-fit', color, bgColor)}>
                <Icon />
                {status.replaceAll('_', ' ')}
              </Pill>
              <span className="truncate">{playbookName || 'Unknown'}</span>
              <span className="text-ink-2">{new Date(startTime).toLocaleDateString()}</span>
            </Link>
          );
        })}
      </Sheet>
    </PageGroup>
  );
}
