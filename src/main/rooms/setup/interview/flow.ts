/** The turns of the interview: how it opens, goes on after each click, and ends. */
import { and, eq, isNull } from 'drizzle-orm';
import { chatMessages, getDb, programRoomRequests as requests } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { API_KEY_PROVIDERS, hasOwnKey, isManagedRouteAvailable } from '#main/models/index.ts';
import {
  programOwnsRfpPipeline,
  type RoomSetupEvent,
  type SubmitRoomRequestInput,
} from '#shared/rooms/index.ts';
import { isProgramPaused } from '../../definitions/charterRow.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { listJobRows } from '../../jobs/jobRows.ts';
import { readRequests, requestAndRun, runInput } from '../../requests/requestRows.ts';
import { submitProgramRoomRequest, type SubmittedRequest } from '../../requests/submitRequest.ts';
import { addMaterial, type Material } from '../../workspace/materials.ts';
import { findAccount } from '../accounts.ts';
import { afterActivatedSetupBindingChange } from '../creation/activation.ts';
import { getActivatedProgramRoomSetup } from '../drafts.ts';
import { markRoomFirstUse, markRoomSetupInterview, readRoomSetupInterviewMarks } from '../firstUse.ts';
import { getProgramSourceBinding } from '../sources.ts';
import { offerCompanyFacts } from './companySetup.ts';
import {
  dismissOpenItems,
  isInitialSettings,
  markRoomSetupQuestionsAnswered,
  resolveItem,
  roomItem,
} from './items.ts';
import {
  roomSetupInterviewRunning,
  roomSetupInterviewState,
  settleRoomSetupInterview,
  setupClientRequestId,
} from './state.ts';

const log = createLogger('room-setup');

const OPENING_OBJECTIVE = 'The owner opened this room for the first time.';

const submitTurn = (
  workspaceId: string,
  programId: string,
  setupEvent: RoomSetupEvent,
  about: string[],
  objective: string,
): string =>
  submitProgramRoomRequest({
    workspaceId,
    programId,
    clientRequestId: setupClientRequestId(setupEvent, ...about),
    objective,
    kind: 'setup',
    setupEvent,
  }).request.id;

/** A turn is asked for only once, so none is spent while it could only fail. */
const roomSetupCanTakeTurn = (workspaceId: string, programId: string): boolean =>
  !isProgramPaused(workspaceId, programId) &&
  (isManagedRouteAvailable() || API_KEY_PROVIDERS.some((provider) => hasOwnKey(provider)));

function roomHasOwnerHistory(workspaceId: string, roomId: string, sessionId: string): boolean {
  const asked = and(
    eq(requests.workspaceId, workspaceId),
    eq(requests.roomId, roomId),
    eq(requests.requesterKind, 'local_user'),
    isNull(runInput('roomBackground')),
    isNull(runInput('roomSetupEvent')),
  );
  if (readRequests(asked, 1).length > 0) return true;
  const written = and(eq(chatMessages.sessionId, sessionId), eq(chatMessages.role, 'user'));
  return getDb().select({ id: chatMessages.id }).from(chatMessages).where(written).get() !== undefined;
}

/** Called whenever the room is opened. A room that is in use already gets no interview. */
export function startRoomSetup(
  workspaceId: string,
  programId: string,
  /** What the owner wrote when they looked for such a room. */
  said = '',
): { active: boolean; requestId: string | null } {
  const none = { active: false, requestId: null };
  const { enabled, started, completed, skipped } = roomSetupInterviewState(workspaceId, programId);
  const room = enabled && !completed && !skipped && resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) return none;
  if (!started && roomHasOwnerHistory(workspaceId, room.id, room.sessionId)) {
    markRoomSetupInterview(workspaceId, programId, 'completedAt');
    return none;
  }
  if (!roomSetupCanTakeTurn(workspaceId, programId)) return none;
  markRoomSetupInterview(workspaceId, programId, 'startedAt');
  const { startedAt = '' } = readRoomSetupInterviewMarks(workspaceId, programId);
  const about = [room.id, startedAt];
  const earlier = requestAndRun(room.id, setupClientRequestId('open', ...about))?.request.id;
  const objective = said.trim()
    ? `${OPENING_OBJECTIVE} Before, they wrote: “${said.trim()}”`
    : OPENING_OBJECTIVE;
  return {
    active: true,
    requestId: earlier ?? submitTurn(workspaceId, programId, 'open', about, objective),
  };
}

/** Whether the interview runs, or begins as the room is opened: nothing that its answers steer starts before it. */
export function isRoomSetupAhead(workspaceId: string, programId: string): boolean {
  const { enabled, active, completed, skipped } = roomSetupInterviewState(workspaceId, programId);
  if (active || !enabled || completed || skipped) return active;
  // Its list may be drawn, and ask for mail, before the room itself is made.
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  return (
    roomSetupCanTakeTurn(workspaceId, programId) &&
    !(room && roomHasOwnerHistory(workspaceId, room.id, room.sessionId))
  );
}

/** The jobs that have waited for the interview. Those that lack an account go on waiting for it. */
function startWaitingJobs(workspaceId: string, programId: string): void {
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  if (setup) void afterActivatedSetupBindingChange(workspaceId, setup.id);
}

/** Jobs that the owner has accepted and that still waited for the source start; drafted ones stay drafts. */
function endInterviewEarly(workspaceId: string, programId: string, mark: 'completedAt' | 'skippedAt'): void {
  const wasRunning = roomSetupInterviewRunning(workspaceId, programId);
  markRoomSetupInterview(workspaceId, programId, mark);
  if (wasRunning) startWaitingJobs(workspaceId, programId);
}

/** When the source came after the settings, the jobs that waited for it start now. Answers whether it is finished. */
function settleAndStartJobs(workspaceId: string, programId: string): boolean {
  if (!settleRoomSetupInterview(workspaceId, programId)) return false;
  startWaitingJobs(workspaceId, programId);
  return true;
}

const roomSetupTurnKind = (workspaceId: string, programId: string): 'setup' | null =>
  roomSetupInterviewRunning(workspaceId, programId) && !settleAndStartJobs(workspaceId, programId)
    ? 'setup'
    : null;

/** Whatever the window asks of a room. While the interview runs, a plain message is the owner's answer in it. */
export function submitOwnerRequest(input: SubmitRoomRequestInput): SubmittedRequest {
  const { workspaceId, programId } = input;
  const isMessage = input.kind === 'conversation' && !input.target && !input.artifactTarget;
  const room = isMessage && resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) return submitProgramRoomRequest(input);
  // A message that is sent again stays in its lane, whatever became of the interview meanwhile.
  const lane =
    requestAndRun(room.id, input.clientRequestId)?.request.kind ?? roomSetupTurnKind(workspaceId, programId);
  const submitted = submitProgramRoomRequest(lane === 'setup' ? { ...input, kind: 'setup' } : input);
  // Also after the interview, which may have left a question open.
  if (!submitted.deduplicated) markRoomSetupQuestionsAnswered(workspaceId, room.id);
  // What is said in the interview stands on its settings card.
  if (!submitted.deduplicated && lane !== 'setup' && programOwnsRfpPipeline(programId)) {
    const { runId } = submitted.request;
    void offerCompanyFacts({ workspaceId, programId, roomId: room.id, runId }, input.objective);
  }
  return submitted;
}

export function continueRoomSetup(
  workspaceId: string,
  programId: string,
  itemId: string,
  event: string,
): string | null {
  if (!roomSetupInterviewRunning(workspaceId, programId)) return null;
  const requestId = submitTurn(workspaceId, programId, 'event', [itemId], event);
  settleAndStartJobs(workspaceId, programId);
  return requestId;
}

/** Keeps a file for the room, which may be all that its accepted jobs have waited for. */
export function keepRoomMaterial(workspaceId: string, programId: string, artifactId: string): Material[] {
  const materials = addMaterial(workspaceId, programId, artifactId);
  if (listJobRows(workspaceId, programId).length > 0) return materials;
  if (!roomSetupInterviewRunning(workspaceId, programId)) startWaitingJobs(workspaceId, programId);
  else if (roomSetupInterviewState(workspaceId, programId).settingsResolved)
    continueRoomSetup(workspaceId, programId, artifactId, 'A file was added for the room.');
  return materials;
}

function connectionCard(workspaceId: string, programId: string, itemId: string) {
  const { item } = roomItem(workspaceId, programId, itemId);
  if (item.kind !== 'connection')
    throw new ServiceError('BAD_REQUEST', 'This card is not a connection card.');
  return item;
}

export const alreadyAnswered = () => new ServiceError('CONFLICT', 'This card was already answered.');

export function completeRoomSetupConnection(workspaceId: string, programId: string, itemId: string) {
  const { state, payload } = connectionCard(workspaceId, programId, itemId);
  const { sourcePast, sourceDeclined } = roomSetupInterviewState(workspaceId, programId);
  if (!sourcePast || sourceDeclined)
    throw new ServiceError('PRECONDITION_FAILED', `${payload.label} is not connected yet.`);
  if (state === 'dismissed' || state === 'superseded') return { continued: null };
  resolveItem(itemId, 'applied');
  const sourceKey =
    payload.mode === 'email' && localProgramDefinition(workspaceId, programId)?.workContract?.sourceKey;
  const binding = sourceKey && getProgramSourceBinding(workspaceId, programId, sourceKey);
  const account = binding && findAccount(binding.connectionId)?.name;
  const receipt = `${payload.label} connected${account ? `: ${account}` : ''}.`;
  return { continued: continueRoomSetup(workspaceId, programId, itemId, receipt) };
}

export function declineRoomSetupConnection(workspaceId: string, programId: string, itemId: string) {
  const { state, payload } = connectionCard(workspaceId, programId, itemId);
  // Before the mark: a source that was connected must not come to count as declined.
  if (state === 'applied') throw alreadyAnswered();
  resolveItem(itemId, 'dismissed');
  markRoomFirstUse(workspaceId, programId, 'source');
  return {
    continued: continueRoomSetup(workspaceId, programId, itemId, `Not connecting ${payload.label} for now.`),
  };
}

export function dismissRoomSetupItem(workspaceId: string, programId: string, itemId: string): void {
  const { item } = roomItem(workspaceId, programId, itemId);
  if (resolveItem(itemId, 'dismissed') && isInitialSettings(item))
    endInterviewEarly(workspaceId, programId, 'completedAt');
}

export function skipRoomSetup(workspaceId: string, programId: string): void {
  endInterviewEarly(workspaceId, programId, 'skippedAt');
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (room) dismissOpenItems(workspaceId, room.id);
}

/** The lead's last word. The accepted settings stand without it. */
export function closeRoomSetup(
  workspaceId: string,
  programId: string,
  itemId: string,
  receipt: string,
): string | null {
  try {
    return roomSetupCanTakeTurn(workspaceId, programId)
      ? submitTurn(workspaceId, programId, 'close', [itemId], receipt)
      : null;
  } catch (err) {
    log.warn({ err, programId }, 'room setup closing turn not started');
    return null;
  }
}
