import type { RoomSources } from '#main/contracts/roomTurns.ts';
import type { ProgramDefinition, ProgramWorkContract } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { listRoomRows, programForRoomAgent } from '../definitions/roomBinding.ts';
import { resolveProgramSourceBinding } from './sources.ts';

/** An agent may lead several rooms, and must still be able to use its tools outside them. */
function programsLedBy(workspaceId: string, agentId: string): (ProgramDefinition | undefined)[] {
  const rooms = listRoomRows(workspaceId).filter(({ executorAgentId }) => executorAgentId === agentId);
  return rooms.length > 0
    ? rooms.map(({ programId }) => localProgramDefinition(workspaceId, programId))
    : [programForRoomAgent(workspaceId, agentId)];
}

function totalLimit({ firstTask, scanOptions }: ProgramWorkContract, request: string): number {
  if (scanOptions && /This is a full scan:/i.test(request)) return scanOptions.fullMaxItems;
  if (scanOptions && /This is an incremental scan:/i.test(request)) return scanOptions.incrementalMaxItems;
  return firstTask.maxItems;
}

/** Keeps a search of the room's source to as many items as its work contract allows. */
export const enforceProgramWorkSourceLimit: RoomSources['enforceProgramWorkSourceLimit'] = ({
  workspaceId,
  agentId,
  toolName,
  args,
  request,
  roomScope,
}) => {
  const programs = roomScope
    ? [localProgramDefinition(workspaceId, roomScope.programId)]
    : programsLedBy(workspaceId, agentId);
  for (const program of programs) {
    const contract = program?.workContract;
    const adapter = contract?.sourceAdapter;
    if (!program || !adapter || !toolName.endsWith(`_${adapter.searchTool}`)) continue;
    resolveProgramSourceBinding(workspaceId, program.id, contract.sourceKey);

    const limit = Math.min(totalLimit(contract, request), adapter.pageSizeMax ?? Infinity);
    const asked = args[adapter.limitInputKey];
    return typeof asked === 'number' && asked > 0 && asked <= limit
      ? { args, changed: false, limit }
      : { args: { ...args, [adapter.limitInputKey]: limit }, changed: true, limit };
  }
  return { args, changed: false };
};
