import { useQuery } from '@tanstack/react-query';
import { Compass } from 'lucide-react';
import { Link } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { readRoomAhead } from '../programViews.ts';
import { GenericProgramRoom, type RoomLayout } from './GenericProgramRoom.tsx';

/** Opens the room and shows it. Another room or another workspace begins with nothing of this one's state. */
export function OpenedRoom({ programId, layout }: { programId: string; layout?: RoomLayout }) {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const program = api.programs.getById.useQuery({ workspaceId, id: programId });
  const flags = api.settings.getRoomScreenFlags.useQuery({ workspaceId });
  // Opening again is harmless, and finds who leads the room now.
  const opened = useQuery({
    queryKey: [['programs', 'getRoomSession'], workspaceId, programId],
    queryFn: async () => {
      const key = { workspaceId, programId };
      const [session, view] = await Promise.all([
        utils.client.programs.getRoomSession.mutate(key),
        readRoomAhead(utils, key),
      ]);
      return { session, view };
    },
    enabled: Boolean(program.data?.installed),
    staleTime: 0,
  });

  if (program.data === null || program.data?.installed === false) {
    return (
      <main>
        <EmptyState
          icon={Compass}
          title="This room is not here"
          text="It is not set up in this workspace, or it was archived or removed."
          action={
            <Link to="/" className={buttonStyles({ size: 'sm' })}>
              Go to Home
            </Link>
          }
          className="mt-24"
        />
      </main>
    );
  }
  if (program.data && flags.data && opened.data) {
    return (
      <GenericProgramRoom
        key={`${workspaceId}/${programId}`}
        workspaceId={workspaceId}
        program={program.data}
        flags={flags.data}
        layout={layout}
        {...opened.data}
      />
    );
  }
  const failed = [program, flags, opened].find(({ error }) => error);
  return failed ? (
    <ErrorState
      title="This room could not be opened"
      text={failed.error?.message}
      onRetry={() => void failed.refetch()}
      className="mt-24"
    />
  ) : (
    <div className="px-8 pt-(--bar)">
      <LoadingRows />
    </div>
  );
}
