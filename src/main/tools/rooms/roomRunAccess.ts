import { getProgramFlag } from '#main/lib/index.ts';
import { programRooms, type ProgramModuleTools, type RoomToolAccess } from '#main/rooms/directory/index.ts';
import { type ProgramRoomRequestKind } from '#shared/rooms/index.ts';
import { laneAllowsTool, rfpToolAllowed, setupToolAllowed } from './laneRules.ts';
import { PROGRAM_ROOM_BUILTIN_TOOLS, PROGRAM_ROOM_WORKFLOW_TOOLS } from './roomTools.ts';

export interface RoomRunScope {
  workspaceId: string;
  programId: string;
  kind: ProgramRoomRequestKind;
  /** The run works on one card. */
  cardBound: boolean;
}

/** What a run of the program's room may reach now. */
export const roomToolAccess = (workspaceId: string, programId: string): RoomToolAccess => ({
  connectionIds: new Set(programRooms.boundConnectionIds(workspaceId, programId)),
  addsVendorsOnApproval: programRooms.roomAddsVendorsOnApproval(workspaceId, programId),
});

const allowedBuiltIns = new Set(PROGRAM_ROOM_BUILTIN_TOOLS);

/** A built-in tool that rooms may use, or a tool of one of the room's own connections. */
export function programRoomCanUseTool(access: RoomToolAccess, toolName: string): boolean {
  if (allowedBuiltIns.has(toolName)) return true;
  return [...access.connectionIds].some((id) => toolName.startsWith(`mcp_${id}_`));
}

/** Whether a run of a room may use the tool: everything that has a say must agree. */
export function roomRunAllowsTool(
  access: RoomToolAccess,
  scope: RoomRunScope,
  toolName: string,
  modules: ProgramModuleTools = programRooms.programModuleTools(scope.workspaceId, scope.programId),
): boolean {
  const { workspaceId, programId, kind, cardBound } = scope;
  const interviewEnabled = () => getProgramFlag(workspaceId, 'programs.roomSetupInterview');
  const isOfWorkflow = kind === 'workflow' && PROGRAM_ROOM_WORKFLOW_TOOLS.has(toolName);
  return (
    (programRoomCanUseTool(access, toolName) || modules.adds(toolName) || isOfWorkflow) &&
    modules.allows(toolName) &&
    laneAllowsTool(kind, toolName, cardBound) &&
    setupToolAllowed(interviewEnabled, toolName) &&
    rfpToolAllowed(programId, toolName)
  );
}
