/*
 * Lays out the room for bids and shows what its crew is doing. A setting decides between the
 * layout that OpenedRoom uses by itself and a split defined here, with roster, timeline and
 * composer on one side and the wall on the other. OpenedRoom hands the split its timeline and
 * composer props, while the roster reads the room from context. It works out each member's status
 * from polled runs or, for one member, from the cards waiting on the owner.
 */
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels';
import { splitterStyles } from '#renderer/chat/standalone/splitterStyles.ts';
import { RoomComposer } from '#renderer/rooms/composer/RoomComposer.tsx';
import { ProgramStandingLine } from '#renderer/rooms/composer/StandingLine.tsx';
import { PersonaTile } from '#renderer/rooms/conversation/PersonaTile.tsx';
import type { RoomParts } from '#renderer/rooms/screen/GenericProgramRoom.tsx';
import { OpenedRoom } from '#renderer/rooms/screen/OpenedRoom.tsx';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { RoomTimeline } from '#renderer/rooms/screen/RoomTimeline.tsx';
import { ProgramWall } from '#renderer/rooms/wall/ProgramWall.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { formatTimeAgo } from '#renderer/ui/formatTimeAgo.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { useDay, useMinute } from '#renderer/ui/useMinute.ts';
import { countOf } from '#shared/countOf.ts';
import { resolvePersona, RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { useWriterName } from './opportunities/useOpportunities.ts';
import { RfpScanControl } from './scans/RfpScanControl.tsx';

const ROSTER_POLL = { staleTime: 0, refetchInterval: 10_000 };
/**
 * A member whose last run is not among these reads 'standing by', as if it had never run.
 */
const ROSTER_RUNS = 50;
/**
 * Compared with the persona's name as it stands, so renaming the persona means changing this too;
 * otherwise its status would come from runs.
 */
const GATEKEEPER = 'Odile';

/** The room for bids: like every other room or, with that switched off, as a split under its crew. */
export function RfpProgramLayout() {
  const unified = api.settings.getUnifiedRoomShellEnabled.useQuery();
  // Waits for the setting, so that the room does not open in one layout and jump to the other. If
  // the query fails, `data` is undefined and the room opens without the split.
  if (unified.isLoading) return <LoadingRows className="px-4 pt-(--bar)" />;
  return <OpenedRoom programId={RFP_PROGRAM_ID} layout={unified.data === false ? RfpRoom : undefined} />;
}

function RfpRoom({ timeline, composer }: RoomParts) {
  // The sizes are stored under this id, so a new id forgets the width that the owner chose.
  const layout = useDefaultLayout({ id: 'rfp-room-wall-split', storage: localStorage });
  return (
    <Group {...layout} className="min-h-0 flex-1">
      <Panel id="rfp-room" defaultSize="54%" minSize="35%">
        <div className="flex h-full min-w-0 flex-col gap-2 pr-3 pb-4 pl-8">
          <Roster />
          <RoomTimeline {...timeline} DayDivider={DayDivider} />
          <ProgramStandingLine />
          <RfpScanControl />
          <RoomComposer {...composer} />
        </div>
      </Panel>
      <Separator className={splitterStyles} aria-label="Width of the wall" />
      <Panel id="rfp-wall" defaultSize="46%" minSize="24%">
        <aside aria-label="Wall" className="grid h-full grid-cols-1 grid-rows-1 pr-6 pb-4 pl-3">
          <ProgramWall />
        </aside>
      </Panel>
    </Group>
  );
}

function dayLabel(at: string): string {
  const [date, yesterday] = [new Date(at), new Date()];
  // Day 0 rolls back into the previous month, so on the first this still gives yesterday.
  yesterday.setDate(yesterday.getDate() - 1);
  if (date.toDateString() === new Date().toDateString()) return 'Today';
  if (date.toDateString() === yesterday.toDateString()) return 'Yesterday';
  return date.toLocaleDateString(undefined, { weekday: 'long', month: 'short', day: 'numeric' });
}

function DayDivider({ at }: { at: string }) {
  // The label depends on today's date as well as on `at`, so it goes stale at midnight without a
  // new render.
  useDay();
  return <p className="kind pt-3 text-center">{dayLabel(at)}</p>;
}

function Roster() {
  useMinute();
  const { workspaceId, program } = useRoom();
  const writer = useWriterName();
  const runs = api.runs.list.useQuery({ workspaceId, limit: ROSTER_RUNS }, ROSTER_POLL).data ?? [];
  const cards =
    api.home.decisionStack.useQuery({ workspaceId, surface: 'program', cap: 50 }).data?.cards ?? [];

  // Gives the text and whether the dot is lit. While the queries load, their lists are empty and
  // everyone looks idle.
  function statusOf(name: string): [text: string, isActive: boolean] {
    if (name === GATEKEEPER) {
      const open = cards.filter(({ kind }) => kind !== 'todo').length;
      return open > 0 ? [`${countOf(open, 'question')} waiting on you`, true] : ['nothing waiting', false];
    }
    // A run belongs to a member when its label or agent name sounds like bid work and its label
    // resolves to that persona. The label is the first of playbook, task and agent name that is
    // present.
    const own = runs.filter(({ playbookName, taskTitle, agentName }) => {
      const label = playbookName ?? taskTitle ?? agentName ?? '';
      return (
        /rfp|proposal|opportunit/i.test(`${label} ${agentName}`) &&
        resolvePersona(label, program).name === name
      );
    });
    // A run in progress wins over any finished one, however recent.
    if (own.some(({ status }) => ACTIVE_RUN_STATUSES.has(status))) return ['working now', true];
    // A run without an end counts by its start. The times are sorted as text, so the last is the
    // latest only if they share one format.
    const last = own
      .map(({ endTime, startTime }) => endTime ?? startTime)
      .toSorted()
      .at(-1);
    // A writer who is also the first persona reads 'last swept', not 'last drafted'.
    const did = name === writer && name !== program.personas[0]?.name ? 'last drafted' : 'last swept';
    return [last ? `${did} ${formatTimeAgo(last)}` : 'standing by', false];
  }

  return (
    <ul aria-label="Crew" className="space-y-1 pb-1 text-ui">
      {program.personas.map(({ name, role }) => {
        const [status, isActive] = statusOf(name);
        return (
          <li key={name} className="flex items-center gap-2">
            <PersonaTile personas={program.personas} name={name} size="sm" />
            <b className="font-semibold">{name}</b>
            <span
              className={cn(
                'size-1.75 shrink-0 rounded-full border border-edge',
                isActive && 'border-running bg-running',
              )}
            />
            <span className="min-w-0 flex-1 truncate text-ink-3">{role}</span>
            <span className="shrink-0 text-ink-2">{status}</span>
          </li>
        );
      })}
    </ul>
  );
}
