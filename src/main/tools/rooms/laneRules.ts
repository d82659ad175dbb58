import { programRooms } from '#main/rooms/directory/index.ts';
import { type ProgramRoomRequestKind } from '#shared/rooms/index.ts';
import { toolFacts } from '#shared/tools/index.ts';
import { lanesOf } from './roomTools.ts';

/** Whether the kind of request that a run answers leaves it this tool. */
export function laneAllowsTool(kind: ProgramRoomRequestKind, toolName: string, cardBound = false): boolean {
  const facts = toolFacts(toolName);
  if (!facts) return true;
  if (cardBound && facts.roomPart === 'source_review') return false;
  return lanesOf(facts).includes(kind);
}

/** The tools of the set-up interview exist only where there is one. */
export function setupToolAllowed(interviewEnabled: () => boolean, toolName: string): boolean {
  const part = toolFacts(toolName)?.roomPart;
  return (part !== 'setup' && toolName !== 'propose_company_facts') || interviewEnabled();
}

/** Company facts are confirmed, and proposals drafted, only in the room that looks for requests for proposals. */
export const rfpToolAllowed = (programId: string, toolName: string): boolean =>
  toolFacts(toolName)?.roomPart !== 'bids' || programRooms.programOwnsRfpPipeline(programId);
