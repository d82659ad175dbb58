import { useIsMutating } from '@tanstack/react-query';
import { getMutationKey } from '@trpc/react-query';
import { CalendarClock, Pause, Play, Settings, Trash2, Users } from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';

/** The parts of a room that open beside its conversation. */
type RoomPanel = 'about' | 'crew' | 'direvi' | 'advanced';

interface ProgramMenuItemsProps {
  programId: string;
  /** The room's address. */
  route: string;
  /** Given by the room's own screen, which opens its panels itself. */
  onOpenPanel?: (panel: RoomPanel) => void;
  /** Further items, after those that open panels. */
  roomControls?: ReactNode;
}

/** What can be done with a room. The caller owns the menu around it. */
export function ProgramMenuItems({ programId, route, onOpenPanel, roomControls }: ProgramMenuItemsProps) {
  const workspaceId = useActiveProjectId();
  const room = { programId, workspaceId };
  const navigate = useNavigate();
  const utils = api.useUtils();
  const { data: charter, isPending } = api.programs.getCharter.useQuery(room);
  const setPaused = api.programs.setProgramPaused.useMutation({
    onSuccess: ({ paused }) => {
      toast.success(paused ? 'Room paused. Schedules hold until you resume.' : 'Room resumed.');
      return Promise.all([
        utils.programs.getCharter.invalidate(),
        utils.programs.machinery.invalidate(),
        utils.programs.roomBackground.invalidate(room),
        utils.programs.indexSummary.invalidate(),
      ]);
    },
    onError: (error) => toast.error(error.message),
  });
  // The menu closes on a choice: opened again, it must know of a change that is still under way.
  const isChanging = useIsMutating({
    mutationKey: getMutationKey(api.programs.setProgramPaused),
    predicate: ({ state }) => (state.variables as typeof room | undefined)?.programId === programId,
  });
  const isPaused = Boolean(charter?.pausedAt);
  const open = (panel: RoomPanel) => () =>
    onOpenPanel ? onOpenPanel(panel) : void navigate(`${route}?panel=${panel}`);
  return (
    <>
      <MenuItem icon={Settings} onSelect={open('about')}>
        Settings
      </MenuItem>
      <MenuItem icon={Users} onSelect={open('crew')}>
        Crew
      </MenuItem>
      <MenuItem icon={CalendarClock} onSelect={open('direvi')}>
        Schedule
      </MenuItem>
      {roomControls}
      <MenuItem
        icon={isPaused ? Play : Pause}
        disabled={isPending || isChanging > 0}
        onSelect={() => setPaused.mutate({ ...room, paused: !isPaused })}
      >
        {isPaused ? 'Resume room' : 'Pause room'}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} destructive onSelect={open('advanced')}>
        Archive or remove…
      </MenuItem>
    </>
  );
}
