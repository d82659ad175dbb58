import { Plus } from 'lucide-react';
import { useNavigate } from 'react-router';
import { PageHeader } from '#renderer/shell/PageHeader.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Page } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { ProgramTile, TILE_ROW } from './ProgramTile.tsx';

const REFRESH_MS = 30_000;

/** The workspace's rooms, and the ready-made ones that it could have. */
export function ProgramsIndexView() {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const { data: programs, error, refetch } = api.programs.list.useQuery({ workspaceId });
  const { data: summary } = api.programs.indexSummary.useQuery(
    { workspaceId },
    { refetchInterval: REFRESH_MS, staleTime: 0 },
  );
  const isDemo = Boolean(programs?.length) && programs?.every(({ demo }) => demo);
  return (
    <Page>
      <PageHeader
        title="Rooms"
        description="Shared spaces where your team works together, takes action, and keeps you up to date."
        className="mb-4"
      />
      <Sheet className="divide-y divide-line">
        {!programs &&
          (error ? (
            <ErrorState text={error.message} onRetry={() => void refetch()} />
          ) : (
            <LoadingRows rows={1} />
          ))}
        {programs?.map((program) => {
          const { id, installed, route, contributingPackIds: packs } = program;
          const address = installed ? route : `/programs/new?pack=${encodeURIComponent(packs[0] ?? '')}`;
          return (
            <ProgramTile
              key={id}
              program={program}
              entry={summary?.[id]}
              onOpen={() => void navigate(address)}
            />
          );
        })}
        {!isDemo && (
          <button type="button" className={TILE_ROW} onClick={() => void navigate('/programs/new?fresh=1')}>
            <span className="grid size-7 shrink-0 place-items-center rounded-2 border border-dashed border-line-2">
              <Plus />
            </span>
            <span className="grid gap-0.5">
              <span className="font-semibold">New room</span>
              <span className="text-ui text-ink-2">
                Describe what you want looked after, or start from a ready-made room.
              </span>
            </span>
          </button>
        )}
      </Sheet>
    </Page>
  );
}
