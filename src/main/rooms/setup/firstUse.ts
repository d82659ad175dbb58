/*
 * Keeps small records about a room as JSON text in the workspace settings: when its setup
 * interview started, completed or was skipped, which first-use flags are set, and from when asks
 * may be shown. Reading is forgiving, as broken JSON or a field of the wrong type is treated as
 * absent. The marking functions read a record, add to it and write it back whole, so a field that
 * the reader does not pick up is gone after the next write.
 */
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { ROOM_FIRST_USE_FLAGS, type RoomFirstUse, type RoomFirstUseKey } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { sourceNeedSnapshot } from './sources.ts';

const INTERVIEW_MARKS = ['startedAt', 'completedAt', 'skippedAt'] as const;
const ELIGIBLE_ASKS = ['source', 'goal', 'priorities', 'monitoring'] as const;

type InterviewMark = (typeof INTERVIEW_MARKS)[number];
export type RoomSetupInterviewMarks = Partial<Record<InterviewMark, string>>;

const interviewKey = (programId: string) => `program.setupInterview.${programId}`;
const firstUseKey = (programId: string) => `program.firstUse.${programId}`;
const eligibilityKey = (programId: string) => `program.setupEligibleAt.${programId}`;

/** What cannot be read counts as nothing. */
function readRecord(workspaceId: string, key: string): Record<string, unknown> {
  try {
    // A setting that was never stored is read as an empty record.
    const stored: unknown = JSON.parse(getSetting(workspaceId, key) ?? '{}');
    return isRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}

function textsOf<Name extends string>(record: Record<string, unknown>, names: readonly Name[]) {
  const texts: Partial<Record<Name, string>> = {};
  for (const name of names) {
    const value = record[name];
    if (typeof value === 'string') texts[name] = value;
  }
  return texts;
}

export const readRoomSetupInterviewMarks = (
  workspaceId: string,
  programId: string,
): RoomSetupInterviewMarks => textsOf(readRecord(workspaceId, interviewKey(programId)), INTERVIEW_MARKS);

/** The first time holds. */
export function markRoomSetupInterview(workspaceId: string, programId: string, mark: InterviewMark): void {
  const marks = readRoomSetupInterviewMarks(workspaceId, programId);
  if (marks[mark]) return;
  upsertSetting(workspaceId, interviewKey(programId), JSON.stringify({ ...marks, [mark]: timestamp() }));
}

export function getRoomFirstUse(workspaceId: string, programId: string): RoomFirstUse {
  const stored = readRecord(workspaceId, firstUseKey(programId));
  // The known flags all get a value, and nothing but a stored true counts: a missing flag or the
  // text "true" becomes false.
  const flags = Object.values(ROOM_FIRST_USE_FLAGS).map((flag) => [flag, stored[flag] === true]);
  return { ...(Object.fromEntries(flags) as RoomFirstUse), ...textsOf(stored, ['sourceDeclinedSnapshot']) };
}

/** A declined source stays declined only while it is as it was then. */
export function markRoomFirstUse(workspaceId: string, programId: string, key: RoomFirstUseKey): void {
  // A snapshot stored earlier comes along with the spread, so marking checks later does not lose
  // the one taken for source.
  const firstUse = { ...getRoomFirstUse(workspaceId, programId), [ROOM_FIRST_USE_FLAGS[key]]: true };
  // For another key, or a program without a local definition, no new snapshot is taken, but the
  // flag is still set.
  const program = key === 'source' && localProgramDefinition(workspaceId, programId);
  if (program) firstUse.sourceDeclinedSnapshot = sourceNeedSnapshot(workspaceId, program);
  upsertSetting(workspaceId, firstUseKey(programId), JSON.stringify(firstUse));
}

/** From when on each ask may be shown. */
export const getSetupEligibleAt = (workspaceId: string, programId: string) =>
  textsOf(readRecord(workspaceId, eligibilityKey(programId)), ELIGIBLE_ASKS);
