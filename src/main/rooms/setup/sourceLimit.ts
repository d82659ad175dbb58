import { type RoomScope } from '#main/contracts/agents.ts';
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

/** `usual` when the search names no number, `most` when it does. */
function limitsOf({ firstTask, scanOptions }: ProgramWorkContract, request: string, pageSize: number) {
  const atMost = (items: number) => ({ usual: Math.min(items, pageSize), most: Math.min(items, pageSize) });
  if (scanOptions && /This is a full scan:/i.test(request)) return atMost(scanOptions.fullMaxItems);
  if (scanOptions && /This is an incremental scan:/i.test(request))
    return atMost(scanOptions.incrementalMaxItems);
  const review = atMost(firstTask.maxItems);
  // "Archive all newsletters" is no review: held to its few items, it would take ten times the questions.
  return request.includes(firstTask.prompt) || pageSize === Infinity ? review : { ...review, most: pageSize };
}

/** Keeps a search of the room's source to as many items as its work contract allows. */
export function enforceProgramWorkSourceLimit({
  workspaceId,
  agentId,
  toolName,
  args,
  request,
  roomScope,
}: {
  workspaceId: string;
  agentId: string;
  toolName: string;
  args: Record<string, unknown>;
  /** The message of the turn. */
  request: string;
  roomScope?: RoomScope | undefined;
}): { args: Record<string, unknown>; changed: boolean; limit?: number } {
  const programs = roomScope
    ? [localProgramDefinition(workspaceId, roomScope.programId)]
    : programsLedBy(workspaceId, agentId);
  for (const program of programs) {
    const contract = program?.workContract;
    const adapter = contract?.sourceAdapter;
    if (!program || !adapter || !toolName.endsWith(`_${adapter.searchTool}`)) continue;
    resolveProgramSourceBinding(workspaceId, program.id, contract.sourceKey);

    const { usual, most } = limitsOf(contract, request, adapter.pageSizeMax ?? Infinity);
    const asked = args[adapter.limitInputKey];
    const isNamed = typeof asked === 'number' && asked > 0;
    if (isNamed && asked <= most) return { args, changed: false, limit: most };
    const limit = isNamed ? most : usual;
    return { args: { ...args, [adapter.limitInputKey]: limit }, changed: true, limit };
  }
  return { args, changed: false };
}
