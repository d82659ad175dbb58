/** What a room asks of the owner before it runs well: one thing at a time. */
import { isSetupStepResolved, readInstalledMap } from '#main/db/index.ts';
import { listStateCandidates } from '#main/knowledge/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { findPackScheduledPlaybook, missingKeyOf } from '#main/packs/index.ts';
import {
  programOwnsRfpPipeline,
  programScheduleLabel,
  type MomentDoor,
  type MomentPayload,
  type RoomFirstUse,
  type RoomFirstUseKey,
  type RoomSetupStep,
} from '#shared/rooms/index.ts';
import { isProgramPaused } from '../definitions/charterRow.ts';
import { roomBackgroundChecksEnabled } from '../jobs/background/policy.ts';
import { getSetupEligibleAt, readRoomSetupInterviewMarks } from '../setup/firstUse.ts';
import { roomSetupInterviewEnabled, roomSetupInterviewRunning } from '../setup/interview/state.ts';
import { deriveRoomSetupSteps } from '../setup/steps.ts';
import { isActiveRun, type ScanRun } from '../workspace/activity/scans.ts';
import type { MomentFacts, SpeakingRoom } from './templates.ts';

const notNow = (firstUseKey: RoomFirstUseKey): MomentDoor => ({
  id: 'not-now',
  label: 'Not now',
  kind: 'decline_ask',
  firstUseKey,
  tone: 'ghost',
});

/**
 * Doors for the steps that need no details of their own. The text for priorities ends in a space,
 * so the owner can type on from there.
 */
const FIRST_DOORS: Record<'source' | 'goal' | 'priorities', Omit<MomentDoor, 'tone'>> = {
  source: { id: 'open-sources', label: 'Open sources', kind: 'open_sources' },
  goal: { id: 'set-goal', label: 'Set the goal', kind: 'open_panel', panel: 'about' },
  priorities: { id: 'add-rule', label: 'Tell the room', kind: 'prefill', text: 'From now on, always ' },
};

/**
 * Takes the steps with details first, web access and then pack input, and returns before the
 * settings of the interview are looked at. The remaining steps depend on those settings.
 */
function askFor(
  { workspaceId, program }: SpeakingRoom,
  { step, webAccess, packInput, sourceLabel }: RoomSetupStep,
  openedAt: string,
): MomentFacts[] {
  // The key makes the id of the moment. It names the responsibility or the input where there is
  // one, so a question about another of them is a new moment.
  const ask = (key: string, at: string, facts: MomentPayload, doors: MomentDoor[]): MomentFacts[] => [
    { id: `setup:${program.id}:${key}`, type: 'setup_ask', at, payload: { step, ...facts }, doors },
  ];
  if (webAccess) {
    const { responsibilityId, title, reason, proposedAt } = webAccess;
    // Dated when the access was proposed, not when the room was opened, so it stands in its place
    // among the other moments.
    return ask(`${step}:${responsibilityId}`, proposedAt, { webAccess: { title, reason } }, [
      {
        id: 'grant-web',
        label: 'Give web access',
        kind: 'grant_web_access',
        responsibilityId,
        tone: 'primary',
      },
      { id: 'decline-web', label: 'Not now', kind: 'decline_web_access', responsibilityId, tone: 'ghost' },
    ]);
  }
  if (packInput) {
    const { packId, inputName, question, placeholder, saveLabel: label } = packInput;
    return ask(`${step}:${packId}:${inputName}`, openedAt, { question }, [
      {
        id: 'save-input',
        label,
        kind: 'save_setup_input',
        packId,
        inputName,
        placeholder,
        runLabel: `${label} and run`,
      },
    ]);
  }
  // The interview asks for the rest, and what the owner has skipped there is not asked again.
  const isOurs =
    !roomSetupInterviewEnabled(workspaceId) && getProgramFlag(workspaceId, 'programs.roomSetupConversation');
  // A step of these two kinds that came without its details has nothing to ask. Ruling them out
  // also leaves only steps that have an entry in FIRST_DOORS.
  if (!isOurs || step === 'web_access' || step === 'pack_input') return [];
  const at = getSetupEligibleAt(workspaceId, program.id)[step] ?? openedAt;
  // A step may become due later. Until then nothing is asked, and the caller may go on to the key
  // or the schedule.
  if (Date.parse(at) > Date.now()) return [];
  return ask(step, at, sourceLabel ? { sourceLabel } : {}, [
    { ...FIRST_DOORS[step], tone: 'primary' },
    notNow(step),
  ]);
}

/** The room for bids tells by itself which of its sources are blocked. */
function keyAsk({ workspaceId, program }: SpeakingRoom, openedAt: string): MomentFacts[] {
  if (programOwnsRfpPipeline(program.id)) return [];
  const installed = readInstalledMap(workspaceId);
  // Looks at installed packs only and takes the first that lacks a key, in the order of the
  // program's list. The next one is asked for once this key is there.
  const [missing] = program.contributingPackIds.flatMap((packId) => {
    const key = installed[packId] && missingKeyOf(packId, workspaceId);
    return key ? { packId, key } : [];
  });
  if (!missing) return [];
  const { packId, key } = missing;
  return [
    {
      id: `setup:${program.id}:key`,
      type: 'setup_ask',
      at: openedAt,
      payload: { step: 'sources_blocked' },
      text: `I need your ${key} before I can start.`,
      doors: [{ id: 'save-key', label: 'Save and start', kind: 'save_pack_key', packId, placeholder: key }],
    },
  ];
}

/** Asked once the owner has seen what a run brings, and nothing else is waiting. */
function scheduleAsk({ workspaceId, program }: SpeakingRoom, runs: readonly ScanRun[]): MomentFacts[] {
  // The runs begin with the newest, so this is the latest completed one. An older run started by
  // hand does not bring the question back when a scheduled run has completed since.
  const last = runs.find(({ status }) => status.startsWith('completed'));
  const finishedAt = last?.endTime;
  // What has just begun by itself has a schedule of another kind, such as that of the bids by mail.
  if (!finishedAt || last.triggerKind === 'schedule' || runs.some(isActiveRun)) return [];
  const scheduled = program.contributingPackIds.flatMap((packId) => {
    const found = findPackScheduledPlaybook(workspaceId, packId);
    return found ? { ...found, packId } : [];
  });
  // The first pack whose schedule is off is the one asked about. Packs without a scheduled
  // playbook were dropped above, and if all schedules are on there is no question.
  const off = scheduled.find(({ enabled }) => !enabled);
  if (
    !off ||
    isProgramPaused(workspaceId, program.id) ||
    roomBackgroundChecksEnabled(workspaceId, program.id) ||
    roomSetupInterviewRunning(workspaceId, program.id) ||
    // The first run's own question is about that program's scan alone.
    (programOwnsRfpPipeline(program.id) && isSetupStepResolved(workspaceId, 'digest')) ||
    (program.usesCompanyState && listStateCandidates(workspaceId).length > 0)
  ) {
    return [];
  }
  // Where the interview was still to end, the question comes after it, and not above what was said meanwhile.
  const { completedAt, skippedAt } = readRoomSetupInterviewMarks(workspaceId, program.id);
  // Takes the latest of the times that exist. A run that ended at 10:00 and an interview completed
  // at 10:05 put the question 1 ms after 10:05, below both.
  const since = [finishedAt, completedAt, skippedAt]
    .flatMap((time) => time ?? [])
    .toSorted()
    .at(-1);
  // A cost under one cent is left out, as it could show as $0.00, while 0.25 shows as $0.25. The
  // schedule is that of the pack which the button turns on.
  return [
    {
      id: `setup:${program.id}:direvi`,
      type: 'direvi_ask',
      at: new Date(Date.parse(since ?? finishedAt) + 1).toISOString(),
      payload: {
        step: 'direvi',
        schedule: programScheduleLabel(off.schedule),
        ...(last.cost >= 0.01 && { cost: `$${last.cost.toFixed(2)}` }),
      },
      doors: [
        {
          id: 'enable-schedule',
          label: 'Turn on the schedule',
          kind: 'enable_schedule',
          packId: off.packId,
          tone: 'primary',
        },
        notNow('direvi'),
      ],
    },
  ];
}

/**
 * Tries three sources in turn and stops at the first that has a question: an open setup step, a
 * missing key, the schedule. The runs must begin with the newest, as scheduleAsk relies on it.
 */
export function setupAsks(
  room: SpeakingRoom,
  firstUse: RoomFirstUse,
  runs: readonly ScanRun[],
  openedAt: string,
): MomentFacts[] {
  // Only the first open step is considered, so the later ones wait for their turn. A declined step
  // is passed over and does not block them.
  const open = deriveRoomSetupSteps(room.workspaceId, room.program, firstUse).find(
    ({ applies, resolved, declined }) => applies && !resolved && !declined,
  );
  const answers = open ? askFor(room, open, openedAt) : [];
  // An open step can still give no question, for example when the interview is to ask it. The key
  // is then asked for instead of leaving the owner with nothing.
  const asks = answers.length > 0 ? answers : keyAsk(room, openedAt);
  // Declining the schedule ends that question alone. Setup steps and keys are still asked for.
  return asks.length > 0 || firstUse.direviDeclined ? asks : scheduleAsk(room, runs);
}
