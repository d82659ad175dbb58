import { getDb, programRoomInstances as rooms } from '#main/db/index.ts';
import { eq } from 'drizzle-orm';
import {
  cronForRoomBackgroundInterval,
  roomBackgroundPolicySchema,
  type RoomBackgroundPolicy,
} from '#shared/rooms/index.ts';
import { parseSchedule, prevFireAt } from '#main/lib/index.ts';
import { readProgramCharterRow } from '../../definitions/charterRow.ts';
import { listRoomRows, roomRow, type RoomRow } from '../../definitions/roomBinding.ts';

/**
 * Whether the owner's guardrails rule out work that nobody asked for. A sentence that might is taken to: goal work
 * that stays off costs little, and the owner is told why.
 */

const NOT = String.raw`\b(?:do not|don.?t|never|no|not|must.?n.?t|cannot|can.t|avoid)`;
const CONSENT = String.raw`(?:approv|permission|review|consent|confirm|sign.?off|go.?ahead|ok\b|okay|asking|checking|say so)`;
const ASK = String.raw`\b(?:ask|get|obtain|seek|require|need|wait|check with|confirm with)`;
const WORK = String.raw`(?:work|task|action|acting|plan|step|doing|do\b|act\b|start|proceed|anything|everything)`;
/** Up to so many characters of the same sentence. */
const within = (chars: number) => `[^.!?;]{0,${chars}}?`;

const NEEDS_APPROVAL = [
  String.raw`${NOT} (?:\w+ )?(?:plan|work|act|do|take|start|proceed|task|action)\w*\b${within(40)}\b(?:without|until|unless|before) ${within(20)}(?:${CONSENT}|ask)`,
  String.raw`\bnothing\b${within(30)}\b(?:without|until|unless) ${within(20)}${CONSENT}`,
  String.raw`${ASK}\w* ${within(30)}${CONSENT}${within(15)}\b(?:before|for) (?:you |taking |any |all |every |each )*${WORK}`,
  String.raw`\b(?:ask|check with|confirm with)(?: me| us| the owner)?(?: first)? before (?:you |taking |any |all |every |each )*${WORK}`,
  String.raw`\b(?:all|any|every|each) (?:work|task|action)s? (?:needs?|requires?|must) ${within(20)}${CONSENT}`,
].map((pattern) => new RegExp(pattern, 'i'));

const DOCUMENT = String.raw`(?:artifact|document|report|brief|draft)s?\b`;
const FORBIDS_DOCUMENTS = [
  String.raw`${NOT} (?:ever )?(?:creat|writ|publish|sav|draft|prepar|produc|generat)(?:e|ing)?\b.{0,50}?\b${DOCUMENT}`,
  String.raw`\bno (?:new |internal )*${DOCUMENT} ?(?:[.!;]|$)`,
].map((pattern) => new RegExp(pattern, 'i'));

/** The stored policy of a room's background checks. */

export const ROOM_PAUSED_REASON = 'This room is paused. Resume it to go on with background checks.';
export const ROOM_ARCHIVED = 'This room is archived.';
export const FAILURE_HOLD = 'The last check did not finish, and neither did the one before it.';
export const INBOX_NOT_READY = 'Connect and verify this room’s inbox first.';
export const INBOX_UNAVAILABLE =
  'The inbox connection is unavailable. Reconnect it in this room’s Sources and try again.';
export const SCOPE_CHANGED =
  'Background work is paused or its accepted scope changed. Resume it under Schedule.';

export interface RoomKey {
  workspaceId: string;
  programId: string;
}

/** Derived from the room, so that a policy that is written afresh finds its hook again. */
export const backgroundHookId = (roomId: string): string => `room-checks-${roomId}`;

export const storedPolicyOf = (room: RoomRow | undefined): RoomBackgroundPolicy | null =>
  roomBackgroundPolicySchema.safeParse(room?.backgroundJson).data ?? null;

export const goalWorkBlockOf = ({ workspaceId, programId }: RoomKey): string | null =>
  goalWorkGuardrailBlock(readProgramCharterRow(workspaceId, programId)?.guardrailsText ?? '');

export function goalWorkGuardrailBlock(guardrails: string): string | null {
  // A line that goes on with a sentence is joined to it; an item of a list is a sentence of its own.
  const text = guardrails.replaceAll(/\n[ \t]*(?:[-*•]|\d+[.)])\s/g, '. ').replaceAll(/\s+/g, ' ');
  if (NEEDS_APPROVAL.some((pattern) => pattern.test(text))) {
    return 'The room guardrails require approval before autonomous work.';
  }
  const sentences = text.split(/(?<=[.!?]) /);
  return sentences.some((sentence) => FORBIDS_DOCUMENTS.some((pattern) => pattern.test(sentence)))
    ? 'The room guardrails prohibit creating internal documents.'
    : null;
}

/** Goal work is off while the guardrails forbid it. */
const effectiveRoomBackgroundPolicy = (room: RoomKey, policy: RoomBackgroundPolicy): RoomBackgroundPolicy =>
  policy.goalWorkEnabled && goalWorkBlockOf(room) ? { ...policy, goalWorkEnabled: false } : policy;

export function roomState(workspaceId: string, programId: string) {
  const room = roomRow(workspaceId, programId);
  const stored = storedPolicyOf(room);
  return { room, policy: stored && effectiveRoomBackgroundPolicy({ workspaceId, programId }, stored) };
}

export function writePolicy(roomId: string, backgroundJson: RoomBackgroundPolicy): void {
  getDb().update(rooms).set({ backgroundJson }).where(eq(rooms.id, roomId)).run();
}

/** Changes the policy as it is by now, unless it has left the given revision. Answers what it wrote. */
export function changePolicy(
  { workspaceId, programId }: RoomKey,
  revision: number,
  change: (policy: RoomBackgroundPolicy) => Partial<RoomBackgroundPolicy>,
): RoomBackgroundPolicy | undefined {
  const { room, policy } = roomState(workspaceId, programId);
  if (!room || policy?.revision !== revision) return undefined;
  const next = { ...policy, ...change(policy) };
  writePolicy(room.id, next);
  return next;
}

export const roomBackgroundChecksEnabled = (workspaceId: string, programId: string): boolean =>
  storedPolicyOf(roomRow(workspaceId, programId))?.enabled === true;

export const isBackgroundManagedWorkflow = (workspaceId: string, playbookId: string): boolean =>
  listRoomRows(workspaceId).some((room) => storedPolicyOf(room)?.adoptedWorkflowIds.includes(playbookId));

/** Without a time zone, so that it follows the computer's. */
export const roomBackgroundSchedule = ({ intervalMinutes, dailyAt }: RoomBackgroundPolicy) => ({
  cron: cronForRoomBackgroundInterval(intervalMinutes, dailyAt),
});

export const nextCheckTime = (policy: RoomBackgroundPolicy): string | null =>
  parseSchedule(roomBackgroundSchedule(policy))?.nextRun()?.toISOString() ?? null;

export function checkedThisInterval(policy: RoomBackgroundPolicy, now: number): boolean {
  const schedule = parseSchedule(roomBackgroundSchedule(policy));
  const due = schedule ? prevFireAt(schedule, now) : undefined;
  const admitted = Date.parse(policy.lastAdmittedAt ?? '');
  // A time after now is from before the clock was set back.
  return due !== undefined && admitted >= due && admitted <= now;
}
