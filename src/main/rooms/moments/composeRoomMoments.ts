/*
 * Builds the timeline of one room afresh at each reading, from stored runs, receipts, reviews,
 * setup questions and held work. Each source returns facts with a time, a payload and doors; the
 * facts then get the room's persona and a text, are sorted by time and cut to a maximum. The time
 * of the last reset limits the runs and is handed to the sources that look back. readRoomMoments
 * wraps this for the screen: one flag decides whether anything is composed, another whether the
 * result is passed on to be voiced.
 */
import { gte } from 'drizzle-orm';
import { getSetting, readInstalledMap, timestamp, workflowRuns } from '#main/db/index.ts';
import { getProgramFlag, type ProgramFlag } from '#main/lib/index.ts';
import type { RoomMoment } from '#shared/rooms/index.ts';
import { registeredProgramModule } from '../definitions/programModules.ts';
import { localProgramDefinition, programRow } from '../definitions/programs.ts';
import { resetAtKey } from '../definitions/resetRoom.ts';
import { roomRow } from '../definitions/roomBinding.ts';
import { getRoomFirstUse } from '../setup/firstUse.ts';
import { roomSetupInterviewRunning } from '../setup/interview/state.ts';
import { newestRuns } from '../workspace/activity/scans.ts';
import { programPlaybooks } from '../workspace/crew/machinery.ts';
import { heldWorkMoments } from './heldWorkMoments.ts';
import { receiptMoments } from './receiptMoments.ts';
import { moduleMoments, reviewMoments } from './reviewMoments.ts';
import { roomCopyFor } from './roomCopy.ts';
import { voiceRoomMoments } from './roomVoice.ts';
import { scanMoments } from './scanMoments.ts';
import { setupAsks } from './setupAsks.ts';
import { appProblemMoments, backgroundStoppedMoment } from './statusMoments.ts';
import { renderMomentTemplate, type MomentFacts, type SpeakingRoom } from './templates.ts';

export const MAX_MOMENTS = 30;
const RECENT_RUNS = 60;
const REVIEW_WINDOW_MS = 14 * 86_400_000;

/**
 * The program's own row wins. Without one, the earliest install date among the contributing packs
 * counts, and packs without a date are skipped. The result is undefined if neither exists, and the
 * caller then falls back to the room's opening or to now.
 */
function installedAt({ workspaceId, program }: SpeakingRoom): string | undefined {
  const packs = readInstalledMap(workspaceId);
  const ofPacks = program.contributingPackIds.flatMap((id) => packs[id]?.installedAt ?? []);
  return programRow(workspaceId, program.id)?.createdAt ?? ofPacks.toSorted()[0];
}

/**
 * Compares as text, which orders timestamps of one format correctly. The empty string of a room
 * that was never reset loses to any date.
 */
const latest = (one: string, other: string) => (one > other ? one : other);
const isAsk = ({ type }: RoomMoment) => type === 'setup_ask' || type === 'direvi_ask';

/** Oldest first. Nothing that happened before the room was started over is told. */
export function composeRoomMoments(workspaceId: string, programId: string): RoomMoment[] {
  const program = localProgramDefinition(workspaceId, programId);
  if (!program) return [];
  const copy = roomCopyFor(program);
  const room = { workspaceId, program, copy };
  const isOn = (flag: ProgramFlag) => getProgramFlag(workspaceId, flag);
  const resetAt = getSetting(workspaceId, resetAtKey(programId)) ?? '';
  const opened = roomRow(workspaceId, programId);
  const installed = installedAt(room) ?? opened?.createdAt ?? timestamp();
  const playbookIds = programPlaybooks(workspaceId, program).map(({ id }) => id);
  const runs = newestRuns(workspaceId, playbookIds, RECENT_RUNS, gte(workflowRuns.startTime, resetAt));
  const module = registeredProgramModule(programId);
  // Null unless the module offers such a moment, both flags are on and no setup interview is
  // running; the filter below drops the null.
  const blocked: MomentFacts | null =
    module?.sourcesBlockedMoment &&
    isOn('programs.quietRoomHeader') &&
    isOn('programs.unifiedRoomShell') &&
    !roomSetupInterviewRunning(workspaceId, programId)
      ? module.sourcesBlockedMoment(workspaceId)
      : null;

  const moments = [
    ...scanMoments(room, runs),
    ...receiptMoments(room, latest(installed, resetAt)),
    ...reviewMoments(room, latest(timestamp(Date.now() - REVIEW_WINDOW_MS), resetAt), MAX_MOMENTS),
    ...moduleMoments(room),
    ...setupAsks(
      room,
      getRoomFirstUse(workspaceId, programId),
      runs,
      latest(opened?.createdAt ?? installed, resetAt),
    ),
    ...(isOn('programs.appCardRule') ? appProblemMoments(room, resetAt) : []),
    opened && isOn('programs.backgroundStatusCard') ? backgroundStoppedMoment(room) : null,
    ...(opened ? heldWorkMoments(room) : []),
    blocked,
  ]
    .filter((facts) => facts !== null)
    .map((facts) => ({
      ...facts,
      persona: copy.voice,
      text: facts.text ?? renderMomentTemplate(facts.type, facts.payload, copy),
    }))
    .toSorted((one, other) => one.at.localeCompare(other.at));
  // A busy room must not push out what still waits for the owner.
  const kept = new Set(
    [...moments.filter((moment) => !isAsk(moment)), ...moments.filter(isAsk)].slice(-MAX_MOMENTS),
  );
  // Asks were put last before the cut, so the oldest other moments go first: of 40 others and 2
  // asks, the 28 newest others and both asks stay. With 30 asks or more nothing else remains.
  // Filtering the sorted list brings back the order by time, which the regrouping had broken.
  return moments.filter((moment) => kept.has(moment));
}

/** What the room's screen shows. */
export async function readRoomMoments(workspaceId: string, programId: string) {
  const program = localProgramDefinition(workspaceId, programId);
  // With the flag off nothing is composed, yet the intro and the receipt note are still answered.
  const composed = getProgramFlag(workspaceId, 'programs.roomMoments')
    ? composeRoomMoments(workspaceId, programId)
    : [];
  const moments = getProgramFlag(workspaceId, 'programs.roomVoiceLLM')
    ? await voiceRoomMoments(workspaceId, programId, composed)
    : composed;
  return {
    moments,
    intro: program ? roomCopyFor(program).intro : null,
    receiptNoteDue: !getRoomFirstUse(workspaceId, programId).receiptShown,
  };
}
