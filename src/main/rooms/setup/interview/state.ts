/** How far a room's interview has come. Nothing of it is stored but the marks and the cards. */
import { getProgramFlag } from '#main/lib/index.ts';
import {
  MINUTES_PER_DAY,
  programOwnsRfpPipeline,
  roomSetupChecksSchema,
  type ProgramDefinition,
  type RoomReadinessItem,
  type RoomSetupChecks,
} from '#shared/rooms/index.ts';
import { programSearch } from '../../definitions/programModules.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { getRoomBackground } from '../../jobs/background/view.ts';
import { stableId } from '../../requests/stableId.ts';
import { listMaterials } from '../../workspace/materials.ts';
import { getActivatedProgramRoomSetup } from '../drafts.ts';
import { getRoomFirstUse, markRoomSetupInterview, readRoomSetupInterviewMarks } from '../firstUse.ts';
import { blocksSetup, getProgramRoomSetupReadiness } from '../readiness.ts';
import { isProgramSourceReady } from '../sources.ts';
import { deriveRoomSetupSteps } from '../steps.ts';
import { isInitialSettings, listRoomSetupItems } from './items.ts';

export const RFP_SOURCES_LABEL = 'the bid sources';

/** The same event always asks under the same id, so that it never starts a second turn. */
export const setupClientRequestId = (...parts: string[]): string =>
  stableId(JSON.stringify(['room-setup', ...parts]));

/**
 * `sourcePast` means that there is nothing left to ask about the source: it is ready, it was
 * declined, or the room has none. `sourceDeclined` holds only while the source is still not ready.
 */
function sourceOf(workspaceId: string, program: ProgramDefinition | undefined) {
  // Without a program the source counts as past, and the connection tool then refuses to show a
  // card.
  if (!program) return { sourcePast: true, sourceDeclined: false, sourceLabel: null };
  const firstUse = getRoomFirstUse(workspaceId, program.id);
  if (programOwnsRfpPipeline(program.id)) {
    const { searchable } = programSearch().health(workspaceId);
    // A source that works outweighs an earlier no: searchable and once declined gives
    // `sourceDeclined` false and `sourcePast` true.
    const sourceDeclined = !searchable && firstUse.sourceDeclined;
    return { sourcePast: searchable || sourceDeclined, sourceDeclined, sourceLabel: RFP_SOURCES_LABEL };
  }
  const step = deriveRoomSetupSteps(workspaceId, program, firstUse).find(
    ({ step: name, applies }) => name === 'source' && applies,
  );
  return {
    sourcePast: !step || step.resolved || step.declined,
    sourceDeclined: Boolean(step?.declined && !step.resolved),
    sourceLabel: step?.sourceLabel ?? null,
  };
}

export function roomSetupInterviewState(workspaceId: string, programId: string) {
  const program = localProgramDefinition(workspaceId, programId);
  const room = program && resolveProgramRoom(workspaceId, programId)?.identity;
  // Without a room there are no cards, so `settingsResolved` is false and settleRoomSetupInterview
  // cannot complete the interview.
  const cards = room ? listRoomSetupItems(workspaceId, room.id) : [];
  const marks = readRoomSetupInterviewMarks(workspaceId, programId);
  const enabled = Boolean(program) && roomSetupInterviewEnabled(workspaceId);
  // Only an initial card that was applied or dismissed resolves the settings. Open and superseded
  // ones do not, nor does a card of purpose `change`.
  return {
    enabled,
    active: enabled && roomSetupInterviewRunning(workspaceId, programId),
    started: Boolean(marks.startedAt),
    completed: Boolean(marks.completedAt),
    skipped: Boolean(marks.skippedAt),
    ...sourceOf(workspaceId, program),
    settingsResolved: cards.some(
      (card) => isInitialSettings(card) && (card.state === 'applied' || card.state === 'dismissed'),
    ),
    openSettingsItemId: cards.find(({ kind, state }) => kind === 'settings' && state === 'open')?.id ?? null,
  };
}

export const roomSetupInterviewEnabled = (workspaceId: string): boolean =>
  getProgramFlag(workspaceId, 'programs.roomSetupInterview');

/** While it runs, the room asks for nothing else and starts no jobs. */
export function roomSetupInterviewRunning(workspaceId: string, programId: string): boolean {
  // Turning the flag off stops a started interview without touching its marks; turned on again, it
  // runs on if neither end mark is set.
  const { startedAt, completedAt, skippedAt } = readRoomSetupInterviewMarks(workspaceId, programId);
  return Boolean(startedAt) && !completedAt && !skippedAt && roomSetupInterviewEnabled(workspaceId);
}

export type RoomSetupInterviewState = ReturnType<typeof roomSetupInterviewState>;

/** Finishes an interview that has nothing left to ask. Answers whether it is finished. */
export function settleRoomSetupInterview(workspaceId: string, programId: string): boolean {
  const { started, completed, skipped, sourcePast, settingsResolved } = roomSetupInterviewState(
    workspaceId,
    programId,
  );
  // Before the start, or after a skip alone, the answer is false; once completed it is true. A
  // call after completion ends here and so does not write `completedAt` again.
  if (!started || completed || skipped) return completed;
  // A declined source and a dismissed card are enough: the interview needs the owner's decisions,
  // not a working source or saved settings.
  if (!sourcePast || !settingsResolved) return false;
  markRoomSetupInterview(workspaceId, programId, 'completedAt');
  return true;
}

/** `plan`: the cadences of the room's jobs rule, and no card changes them. */
export function roomSetupChecksSupport(
  workspaceId: string,
  programId: string,
): 'background' | 'plan' | 'none' {
  if (!localProgramDefinition(workspaceId, programId)) return 'none';
  // Background support is asked first, so a room that has both it and an activated setup answers
  // `background`.
  if (getRoomBackground(workspaceId, programId).sourceSupported) return 'background';
  return getActivatedProgramRoomSetup(workspaceId, programId) ? 'plan' : 'none';
}

export function checksNow(workspaceId: string, programId: string): RoomSetupChecks | undefined {
  if (roomSetupChecksSupport(workspaceId, programId) !== 'background') return undefined;
  const { enabled, intervalMinutes, dailyAt } = getRoomBackground(workspaceId, programId);
  if (!enabled) return { mode: 'off' };
  // The mode is worked out from the minutes: a whole day makes `daily`, while 60 minutes makes
  // `interval`.
  const mode = intervalMinutes === MINUTES_PER_DAY ? 'daily' : 'interval';
  // Values that the schema does not take give undefined, and a settings card then shows no
  // previous checks.
  return roomSetupChecksSchema.safeParse({ mode, intervalMinutes, dailyAt }).data;
}

/**
 * Stricter than `sourcePast`: a declined source is past but not ready. Outside the RFP room, one
 * without a source adapter is not ready either, so fieldsOf puts no first pass on its card.
 */
export function roomSetupSourceReady(workspaceId: string, programId: string): boolean {
  if (programOwnsRfpPipeline(programId)) return programSearch().health(workspaceId).searchable;
  const contract = localProgramDefinition(workspaceId, programId)?.workContract;
  return Boolean(contract?.sourceAdapter && isProgramSourceReady(workspaceId, programId, contract.sourceKey));
}

/** What the room's plan requires and does not have yet. */
export function unmetRequirements(workspaceId: string, programId: string): RoomReadinessItem[] {
  // Without an activated setup there is no plan to measure against, so nothing counts as unmet. Of
  // the materials, only whether there are any is passed on.
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  if (!setup) return [];
  return getProgramRoomSetupReadiness({
    workspaceId,
    setupId: setup.id,
    expectedRevision: setup.currentRevision,
    providedMaterial: listMaterials(workspaceId, programId).length > 0,
  }).items.filter(blocksSetup);
}
