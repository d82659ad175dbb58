/** What the owner's "Looks good" saves and starts. */
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  firstRunPrompt,
  MINUTES_PER_DAY,
  programOwnsRfpPipeline,
  standingRuleKey,
  type RoomSetupChecks,
  type RoomSetupSettings,
} from '#shared/rooms/index.ts';
import { saveProgramCharterAsOwner } from '../../definitions/charter.ts';
import { moduleCycleId, programModule } from '../../definitions/programModules.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { activateProgramRoomResponsibilities } from '../../jobs/activateJobs.ts';
import { configureRoomBackground } from '../../jobs/background/configure.ts';
import { acceptedSetupOf, listJobRows } from '../../jobs/jobRows.ts';
import { getRoomBackground } from '../../jobs/background/view.ts';
import { changeRoomJobCadence } from '../../jobs/planEdits.ts';
import { submitProgramRoomRequest } from '../../requests/submitRequest.ts';
import { addAgentToProgramCrew } from '../../workspace/crew/crewChanges.ts';
import { readExtras } from '../../workspace/extrasRecord.ts';
import { addStandingRule } from '../../workspace/standingRules.ts';
import { finishRoomResponsibilityActivation } from '../creation/activation.ts';
import { getActivatedProgramRoomSetup } from '../drafts.ts';
import { markRoomFirstUse, readRoomSetupInterviewMarks } from '../firstUse.ts';
import { getProgramSourceBinding, isProgramSourceReady } from '../sources.ts';
import { applyRfpRoomSetup } from './companySetup.ts';
import { alreadyAnswered, closeRoomSetup, continueRoomSetup } from './flow.ts';
import { isInitialSettings, listRoomSetupItems, resolveItem, roomItem } from './items.ts';
import {
  roomSetupChecksSupport,
  roomSetupInterviewEnabled,
  roomSetupInterviewRunning,
  roomSetupSourceReady,
  settleRoomSetupInterview,
  setupClientRequestId,
  unmetRequirements,
} from './state.ts';

const log = createLogger('room-setup');

/** The owner's switches on the card, which hold over what it proposed. */
interface Switches {
  firstPass?: boolean | undefined;
  dailyScan?: boolean | undefined;
}

/**
 * A program that checks its source itself does so here too. Any other room's agents review it, once for a card:
 * without one it is the review of the room's first settings, or else of the room.
 */
export function startFirstSourceReview(
  workspaceId: string,
  programId: string,
  itemId?: string,
): string | null {
  // Null here means that nothing was started, because the program has no source adapter or its
  // source is not ready.
  const contract = localProgramDefinition(workspaceId, programId)?.workContract;
  if (!contract?.sourceAdapter || !isProgramSourceReady(workspaceId, programId, contract.sourceKey))
    return null;
  const module = programModule(workspaceId, programId);
  if (module) {
    // The cycle is not awaited, so a failure in it reaches the log but not the caller, who gets
    // the cycle's id at once.
    module
      .runCycle({ workspaceId, trigger: 'manual' })
      .catch((err: unknown) => log.warn({ err, programId }, 'The first check of a room failed'));
    return moduleCycleId(module);
  }
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) return null;
  // The id chosen here goes into clientRequestId below, so a second call for the same card asks
  // under the same id.
  const cardId = itemId ?? listRoomSetupItems(workspaceId, room.id).findLast(isInitialSettings)?.id;
  const connectionId = getProgramSourceBinding(workspaceId, programId, contract.sourceKey)?.connectionId;
  try {
    return submitProgramRoomRequest({
      workspaceId,
      programId,
      clientRequestId: setupClientRequestId('first-review', cardId ?? room.id),
      objective: firstRunPrompt(
        contract.firstTask.prompt,
        { sourceMode: 'connected', sourceText: '', connectionId },
        contract,
      ),
      kind: 'source_review',
    }).request.id;
  } catch (err) {
    // An acceptance has saved its settings before it gets here, so a review that cannot start is
    // logged and answered with null, and the rest of the acceptance goes on.
    log.warn({ err, programId }, 'Setup first review could not start');
    return null;
  }
}

function addRules(workspaceId: string, programId: string, rules: readonly string[]): void {
  // Rules are compared by key and not by text, and the set grows inside the loop: of two new rules
  // with the same key, the first is added and the second skipped. Rules saved by an earlier,
  // failed attempt are skipped in the same way.
  const kept = new Set(
    readExtras(workspaceId, programId).standingRules.map(({ text }) => standingRuleKey(text)),
  );
  for (const rule of rules) {
    const key = standingRuleKey(rule);
    if (!kept.has(key)) addStandingRule(workspaceId, programId, rule);
    kept.add(key);
  }
}

function setChecks(workspaceId: string, programId: string, checks: RoomSetupChecks): void {
  const room = { workspaceId, programId };
  if (checks.mode === 'off') {
    // A room that was never configured gets no configuration just to have it switched off. The
    // mark after this is set in both cases, so the owner's choice is recorded either way.
    if (getRoomBackground(workspaceId, programId).configured)
      configureRoomBackground({ ...room, enabled: false });
    markRoomFirstUse(workspaceId, programId, 'checks');
  } else if (checks.mode === 'daily') {
    configureRoomBackground({
      ...room,
      enabled: true,
      intervalMinutes: MINUTES_PER_DAY,
      dailyAt: checks.dailyAt,
    });
  } else configureRoomBackground({ ...room, enabled: true, intervalMinutes: checks.intervalMinutes });
}

/** Every step can be repeated: after a failure the card stays open, and accepting it again does the rest. */
function applyRoomSetupSettings(workspaceId: string, programId: string, itemId: string): RoomSetupSettings {
  // The tests from here to the missing source come before the first write, so a refusal leaves
  // both the room and the card as they were.
  const { item } = roomItem(workspaceId, programId, itemId);
  if (item.kind !== 'settings') throw new ServiceError('BAD_REQUEST', 'This card is not a settings card.');
  if (item.state === 'superseded') throw new ServiceError('CONFLICT', 'A newer proposal replaced this card.');
  if (item.state !== 'open') throw alreadyAnswered();
  const { goal, guardrails, rules = [], crewAdd = [], responsibilities = [] } = item.payload;
  // This is false when the room does not support background checks, and the proposed checks are
  // then passed over both in the source test and at the end.
  const checks = roomSetupChecksSupport(workspaceId, programId) === 'background' && item.payload.checks;
  if (checks && checks.mode !== 'off' && !roomSetupSourceReady(workspaceId, programId)) {
    const label = localProgramDefinition(workspaceId, programId)?.workContract?.sourceLabel ?? 'the source';
    throw new ServiceError(
      'PRECONDITION_FAILED',
      `Checks need ${label} connected first. Connect it, or choose Change something to leave checks off.`,
    );
  }
  if (goal ?? guardrails)
    saveProgramCharterAsOwner({ workspaceId, programId, goalText: goal, guardrailsText: guardrails });
  addRules(workspaceId, programId, rules);
  for (const { agentId } of crewAdd) addAgentToProgramCrew(workspaceId, programId, agentId);
  // An entry without a change leaves its job's cadence alone.
  for (const { change } of responsibilities)
    if (change) changeRoomJobCadence(workspaceId, programId, change.key, change.cadence);
  // Last, because switching checks on accepts the room as it is by then.
  if (checks) setChecks(workspaceId, programId, checks);
  // From here on the card no longer counts as open, and accepting it again ends in
  // alreadyAnswered.
  resolveItem(itemId, 'applied');
  return item.payload;
}

/** Unless a card asks for it already. */
function askForSource(workspaceId: string, programId: string, itemId: string): void {
  // Without a resolved room there is no list to search, and the ask goes ahead.
  const roomId = resolveProgramRoom(workspaceId, programId)?.identity?.id;
  const cards = roomId ? listRoomSetupItems(workspaceId, roomId) : [];
  if (cards.some(({ kind, state }) => kind === 'connection' && state === 'open')) return;
  continueRoomSetup(workspaceId, programId, itemId, 'Settings saved. The work waits for the source.');
}

/** Answers why nothing could start. A job whose own first run fails shows that itself. */
async function startJobs(workspaceId: string, programId: string): Promise<string | null> {
  if (!getActivatedProgramRoomSetup(workspaceId, programId)) return null;
  // Unmet requirements that name no integration do not hold the jobs back here. The first one that
  // does supplies the whole message, even if several are missing.
  const missing = unmetRequirements(workspaceId, programId).find(({ integrationId }) => integrationId);
  if (missing) return `${missing.label} is not ready yet. ${missing.detail}`;
  try {
    const activated = activateProgramRoomResponsibilities(workspaceId, programId);
    const { firstRuns } = await finishRoomResponsibilityActivation(workspaceId, programId, activated);
    // One started run is enough to answer null: an error beside a run id gives null, while a
    // single run that failed gives its error text.
    if (firstRuns.some(({ runId }) => runId)) return null;
    return firstRuns.find(({ error }) => error)?.error ?? null;
  } catch (err) {
    // The failure is handed back as text, so that acceptRoomSetupSettings can report it beside
    // what was saved and startDraftedRoomJobs can decide whether to throw it.
    log.warn({ err, programId }, 'The jobs of an accepted setup could not be activated');
    return err instanceof Error ? err.message : String(err);
  }
}

/** What the interview has left unstarted: it was ended early, or an account was missing. */
export function listDraftedRoomJobs(workspaceId: string, programId: string) {
  // Three things must hold: the interview was started for this room or is not enabled in the
  // workspace, it is not running now, and the room has no job rows yet. Otherwise the list is
  // empty, which startDraftedRoomJobs answers with a conflict.
  const isOpen =
    (Boolean(readRoomSetupInterviewMarks(workspaceId, programId).startedAt) ||
      !roomSetupInterviewEnabled(workspaceId)) &&
    !roomSetupInterviewRunning(workspaceId, programId) &&
    listJobRows(workspaceId, programId).length === 0;
  const plan = isOpen ? acceptedSetupOf(workspaceId, programId)?.plan : undefined;
  return (plan?.responsibilities ?? []).map(({ key, title, cadence }) => ({
    key,
    title,
    cadence: cadence.description,
  }));
}

export async function startDraftedRoomJobs(workspaceId: string, programId: string): Promise<void> {
  if (listDraftedRoomJobs(workspaceId, programId).length === 0)
    throw new ServiceError('CONFLICT', 'These jobs have been started already.');
  const problem = await startJobs(workspaceId, programId);
  // Of jobs that are on by now, each shows by itself why its first run could not start.
  if (problem && listJobRows(workspaceId, programId).length === 0)
    throw new ServiceError('PRECONDITION_FAILED', problem);
}

/**
 * The order matters: the settings are applied, the interview is settled, the first review or scan
 * is started, the closing request is made, and the jobs come last. A card that cannot be accepted
 * throws in the first step, before any work is started, while a problem with the jobs comes back
 * as activationError beside the rest.
 */
export async function acceptRoomSetupSettings(
  workspaceId: string,
  programId: string,
  itemId: string,
  switches: Switches = {},
) {
  const applied = applyRoomSetupSettings(workspaceId, programId, itemId);
  // A switch counts only for something the card proposed. With dailyScan absent from the card, a
  // switch set to true still gives false; with firstPass true on the card, a switch set to false
  // turns it off, and an undefined one leaves it on.
  const isOn = (name: keyof Switches) => applied[name] !== undefined && (switches[name] ?? applied[name]);
  const isInitial = applied.purpose === 'initial';
  // Settling is tried for the initial card alone. A later settings card is saved with completed
  // false, so it brings no closing request, no ask for the source and no start of jobs.
  const completed = isInitial && settleRoomSetupInterview(workspaceId, programId);
  const firstReviewRequestId =
    isInitial && isOn('firstPass') ? startFirstSourceReview(workspaceId, programId, itemId) : null;
  // Programs without this pipeline get an empty result of the same shape, so the code below need
  // not tell the two apart.
  const { runIds, firstScanError } = programOwnsRfpPipeline(programId)
    ? await applyRfpRoomSetup(workspaceId, {
        company: applied.company,
        firstPass: isOn('firstPass'),
        dailyScan: isOn('dailyScan'),
      })
    : { runIds: [], firstScanError: null };
  // A review by the room's agents has the last word itself.
  const isReviewing = firstReviewRequestId !== null && !programModule(workspaceId, programId);
  // At most one sentence is added, and the scan goes before the review: with both run ids and a
  // review id, the closing text is "Setup saved. First scan started."
  const started =
    (runIds.length > 0 && ' First scan started.') || (firstReviewRequestId && ' First check started.');
  // Before the jobs: a room does one thing at a time, and the owner should not wait for them to hear back.
  const closingRequestId =
    completed && !isReviewing
      ? closeRoomSetup(workspaceId, programId, itemId, `Setup saved.${started || ''}`)
      : null;
  if (isInitial && !completed) askForSource(workspaceId, programId, itemId);
  // Otherwise the source that is still missing will start them.
  const activationError = completed ? await startJobs(workspaceId, programId) : null;
  return {
    firstReviewRequestId,
    completed,
    activationError,
    closingRequestId,
    firstScanRunIds: runIds,
    firstScanError,
  };
}
