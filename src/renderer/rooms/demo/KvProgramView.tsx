/*
 * Opens a demo room, or explains that the program isn't available. The room is drawn by
 * OpenedRoom, which gets Split as its layout and hands it the timeline and composer parts. Split
 * places the conversation beside a wall and reads the rest from the room context.
 */
import { Group, Panel, Separator, useDefaultLayout } from 'react-resizable-panels';
import { splitterStyles } from '#renderer/chat/standalone/splitterStyles.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { isDemoProgramId, type DemoProgramId } from '#shared/rooms/index.ts';
import type { RoomParts } from '../screen/GenericProgramRoom.tsx';
import { OpenedRoom } from '../screen/OpenedRoom.tsx';
import { useRoom } from '../screen/roomContext.ts';
import { ProgramWall } from '../wall/ProgramWall.tsx';
import { KV_CONFIGS } from './kvConfigs.ts';
import { KvRoom, KvWall } from './KvRoom.tsx';

/** A room of the demo workspace. The program is served only while the demo is on. */
export function KvProgramView({ programId }: { programId: DemoProgramId }) {
  const workspaceId = useActiveProjectId();
  const { data: program } = api.programs.getById.useQuery({ workspaceId, id: programId });
  // While the query has no answer the program is undefined, and the room is opened without
  // waiting. Only null or an explicit installed: false leads to the notice.
  if (program !== null && program?.installed !== false)
    return <OpenedRoom programId={programId} layout={Split} />;
  return (
    <div className="mx-auto mt-24 max-w-120 px-8 text-center">
      <h1 className="text-head">This program isn't available here</h1>
      <p className="mt-1.5 text-ui text-ink-2">
        It belongs to the Kel Vane demo workspace — seed it with{' '}
        <code className="whitespace-nowrap">TAVRIN_KELVANE_DEMO=1 npm start</code> and launch with the demo
        profile.
      </p>
    </div>
  );
}

function Split(parts: RoomParts) {
  const { program, programId, wall } = useRoom();
  // The program id is part of the key, so each room remembers its own widths across visits.
  const layout = useDefaultLayout({ id: `kv-room-wall-split-${programId}`, storage: localStorage });
  // Stands after the hooks, which must run on every render, and narrows the id so that it can
  // index the configs.
  if (!isDemoProgramId(programId)) return null;
  const config = KV_CONFIGS[programId];
  return (
    <Group {...layout} className="min-h-0 flex-1">
      <Panel id="kv-room" defaultSize="54%" minSize="35%">
        <KvRoom config={config} {...parts} />
      </Panel>
      <Separator className={splitterStyles} aria-label="Width of the wall" />
      <Panel id="kv-wall" defaultSize="46%" minSize="24%">
        <aside aria-label="Wall" className="grid h-full grid-cols-1 grid-rows-1 pr-6 pb-4 pl-3">
          {wall.isOpen ? <ProgramWall /> : <KvWall config={config} name={program.name} />}
        </aside>
      </Panel>
    </Group>
  );
}
