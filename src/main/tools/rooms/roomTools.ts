import { type ProgramRoomRequestKind } from '#shared/rooms/index.ts';
import { EVERY_ROOM, toolsWhere, type ToolFacts } from '#shared/tools/index.ts';

/** The kinds of request in which a room has the tool. */
export const lanesOf = ({ atHand = [], onCall = [] }: ToolFacts): ProgramRoomRequestKind[] =>
  EVERY_ROOM.filter((lane) => atHand.includes(lane) || onCall.includes(lane));

const isOnlyForWorkflows = (lanes: readonly string[]) => lanes.length === 1 && lanes[0] === 'workflow';

/** The built-in tools that a room's run may use at all. A program's own tools join them in its room. */
export const PROGRAM_ROOM_BUILTIN_TOOLS: readonly string[] = toolsWhere((tool) => {
  const lanes = lanesOf(tool);
  return lanes.length > 0 && !isOnlyForWorkflows(lanes) && !tool.isOfProgram;
});

/** What the plan of a room's own workflow works with besides: judging, one document, and what was seen before. */
export const PROGRAM_ROOM_WORKFLOW_TOOLS: ReadonlySet<string> = new Set(
  toolsWhere((tool) => isOnlyForWorkflows(lanesOf(tool))),
);

/** What a review of the room's source works with. */
export const PROGRAM_ROOM_SESSION_TOOLS: ReadonlySet<string> = new Set(
  toolsWhere(({ roomPart }) => roomPart === 'source_review'),
);

/** What the interview works with that sets a room up. */
export const PROGRAM_ROOM_SETUP_TOOLS: readonly string[] = toolsWhere(({ roomPart }) => roomPart === 'setup');
