import { programRooms, type ProgramRoomRequestKind } from '#main/contracts/rooms.ts';
import { PROGRAM_ROOM_SESSION_TOOLS } from './roomTools.ts';

const SETUP_LANE_EXCLUDED: ReadonlySet<string> = new Set(['start_source_review']);

/** Whether the kind of request that a run answers leaves it this tool. */
export function laneAllowsTool(
  kind: ProgramRoomRequestKind,
  roomScoped: boolean,
  toolName: string,
  cardBound = false,
): boolean {
  const isSessionTool = PROGRAM_ROOM_SESSION_TOOLS.has(toolName);
  if (isSessionTool && cardBound) return false;
  // A draft costs money: only the owner's own message starts one.
  if (toolName === 'start_rfp_proposal') return roomScoped && kind === 'conversation';
  switch (kind) {
    case 'conversation':
      return !isSessionTool;
    case 'setup':
    case 'workflow':
      return !isSessionTool && !SETUP_LANE_EXCLUDED.has(toolName);
    case 'source_review':
    case 'finite_preparation':
      return !(roomScoped && toolName === 'start_source_review');
  }
}

const lanesOfSetupTools: ReadonlyMap<string, readonly ProgramRoomRequestKind[]> = new Map([
  ['ask_setup_question', ['setup']],
  ['request_room_connection', ['setup']],
  ['end_room_setup', ['setup']],
  ['propose_room_settings', ['setup', 'conversation']],
  ['propose_company_facts', ['setup', 'conversation']],
]);

/** Keeps the tools of the set-up interview to the requests that they are made for. */
export function setupToolAllowed(
  roomScoped: boolean,
  kind: ProgramRoomRequestKind,
  interviewEnabled: () => boolean,
  toolName: string,
): boolean {
  const lanes = lanesOfSetupTools.get(toolName);
  return !lanes || (roomScoped && lanes.includes(kind) && interviewEnabled());
}

const RFP_ROOM_TOOLS: ReadonlySet<string> = new Set(['propose_company_facts', 'start_rfp_proposal']);

/** Company facts are confirmed, and proposals drafted, only in the room that looks for requests for proposals. */
export const rfpToolAllowed = (programId: string, toolName: string): boolean =>
  !RFP_ROOM_TOOLS.has(toolName) || programRooms.programOwnsRfpPipeline(programId);
