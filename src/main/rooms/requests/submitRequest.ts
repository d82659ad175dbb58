/*
 * Takes in work for a room and turns it into a request with a run of its own, or into a reply that
 * waits on the run already open for the same card. It first builds an admission, a normalized
 * record of what was asked, which is stored and later compared when the same client request id
 * comes in again. A known id with equal work answers with the earlier request. Otherwise the run
 * and the request row are written in one transaction, and only then is the engine told to start,
 * unless the caller has deferred that.
 */
import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, programRoomRequests, timestamp, workflowRuns } from '#main/db/index.ts';
import { prepareAdHocQuickRun } from '#main/engine/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { contentTimeOf } from '#shared/schemas/artifact.ts';
import {
  pendingFollowupsOf,
  programRoomRequestSchema,
  roomInputsOf,
  roomRequestDisplayText,
  type ProgramRoomIdentity,
  type ProgramRoomRequest,
  type ProgramRoomRequestKind,
  type RoomAdmission,
  type RoomBackgroundAdmission,
  type RoomCardActionStamp,
  type RoomFollowup,
  type RoomRecordTarget,
  type RoomResult,
  type RoomRunInputs,
  type RoomSetupEvent,
  type SubmitRoomRequestInput,
} from '#shared/rooms/index.ts';
import { getRoomArtifact } from '../artifacts/roomArtifacts.ts';
import { answeredReplyPlan } from '../cards/answers/answeredReply.ts';
import { leadOfCard } from '../cards/store/ownerWork.ts';
import { getRoomRecord } from '../cards/store/records.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { validateRoomRecordTarget } from './cardTarget.ts';
import { captureRoomExecutionSelection } from './executionSelection.ts';
import {
  openCardRun,
  requestAndRun,
  requestAndRunOf,
  writeRoomRunInputs,
  type RequestRow,
  type RequestWithRun,
} from './requestRows.ts';
import { toProgramRoomRequest } from './servedRequest.ts';

/**
 * Counts the replies on one run that are neither continued nor applied.
 */
const MAX_OPEN_REPLIES = 10;
const MAX_TITLE_CHARS = 80;

export interface RoomSubmission extends Omit<SubmitRoomRequestInput, 'kind' | 'contextRefs'> {
  /**
   * Counts as `finite_preparation` when left out.
   */
  kind?: ProgramRoomRequestKind | undefined;
  contextRefs?: RoomAdmission['contextRefs'] | undefined;
  cardAction?: RoomCardActionStamp | undefined;
  setupEvent?: RoomSetupEvent | undefined;
  background?: RoomBackgroundAdmission | undefined;
  /** Stores the run without a place in the queue: the caller finishes its preparation and starts it. */
  deferExecution?: boolean | undefined;
  /** Stored with the run, but not compared when the request is sent again. */
  extraInputs?: RoomRunInputs | undefined;
  /**
   * Goes into the run's inputs but not into the admission, so a difference here doesn't make a
   * repeated request a conflict.
   */
  followupParentRunId?: string | undefined;
  /** What the reply was first sent with, so that sending it again finds this request. */
  followupAdmission?: RoomAdmission | undefined;
}

export interface SubmittedRequest {
  /** For a reply that waits on its card's run, the request of that run. */
  request: ProgramRoomRequest;
  /**
   * True when nothing was stored because the same work had arrived before, as a request or as a
   * reply.
   */
  deduplicated: boolean;
  /**
   * True when this call added a reply to the card's open run. Repeating that reply gives false
   * here and true for `deduplicated`.
   */
  attached: boolean;
}

/** Stores what a room is asked, then hands it to the engine. */
export function submitProgramRoomRequest(input: RoomSubmission): SubmittedRequest {
  const { workspaceId, programId, clientRequestId } = input;
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) throw new ServiceError('PRECONDITION_FAILED', 'Open this room before assigning work');
  // Built before any row is looked for, so an objective that the schema rejects stops the call
  // early.
  const admission = input.followupAdmission ?? admissionOf(input);
  // Reads the request and run back from the database, so the answer shows what is stored by then,
  // including the effect of a start.
  const answer = (runId: string, outcome?: Partial<SubmittedRequest>): SubmittedRequest => {
    const stored = requestAndRunOf(workspaceId, runId);
    if (!stored) throw new Error('Room request has no execution run');
    const request = toProgramRoomRequest(stored.request, stored.run, programId);
    return { request, deduplicated: false, attached: false, ...outcome };
  };

  // Must come before the target is validated: a repeated request has to find its first result even
  // if the card has changed since.
  const earlier = requestAndRun(room.id, clientRequestId);
  if (earlier) {
    if (isSameWork(roomInputsOf(earlier.run).roomAdmission, earlier.request.objective, admission)) {
      return answer(earlier.run.id, { deduplicated: true });
    }
    throw new ServiceError(
      'CONFLICT',
      'This client request ID is already bound to different room work. Send a new request for changed content or settings.',
    );
  }

  // Without a target, the card, its lead and its open run all stay undefined and the request goes
  // straight to a new run.
  const target = input.target && validateRoomRecordTarget(workspaceId, programId, input.target);
  const card = target && getRoomRecord(workspaceId, programId, target.id).result;
  const lead = card && leadOfCard(workspaceId, programId, card);
  const open = target && openCardRun(workspaceId, target.id);
  if (target && card && open) {
    const working = requestAndRunOf(workspaceId, open.id);
    const attached = attachReply(input, admission, target, { card, lead }, working);
    return answer(open.id, { attached, deduplicated: !attached });
  }

  // An agent named by the caller wins over the card's lead, and the lead over the room's executor.
  // The admission holds just the named agent, so a repeated request still compares equal after the
  // lead has changed.
  const agentId = input.agentId ?? lead ?? room.executorAgentId;
  // The prepared run and its request row are stored together or not at all. Starting waits until
  // the transaction has ended, so that the engine doesn't pick up a run whose request may still be
  // rolled back.
  const runId = getDb().transaction(() => storeRequest(room, input, admission, agentId, target));
  if (!input.deferExecution) executionEngine.startRun(runId);
  return answer(runId);
}

/** Every field in a fixed order, since admissions are compared as text. */
function admissionOf(input: RoomSubmission): RoomAdmission {
  const {
    target,
    artifactTarget,
    requiredReview,
    cardAnswers,
    cardAction,
    displayText,
    setupEvent,
    background,
  } = input;
  // Defaults are filled in, so leaving out `kind` and sending `finite_preparation` give the same
  // text. References and targets are rebuilt from named keys, which drops extra keys and fixes
  // their order. The order of the references themselves still counts: a, b and b, a are different
  // work.
  return {
    version: 1,
    // A request that could not be served would fail every listing of its room.
    objective: programRoomRequestSchema.shape.objective.parse(input.objective),
    agentId: input.agentId ?? null,
    modelOverride: input.modelOverride ?? null,
    kind: input.kind ?? 'finite_preparation',
    contextRefs: (input.contextRefs ?? []).map(({ type, id }) => ({ type, id })),
    target: target ? { kind: 'record', id: target.id, revision: target.revision } : null,
    artifactTarget: artifactTarget ? { id: artifactTarget.id, revision: artifactTarget.revision } : null,
    ...(requiredReview && { requiredReview }),
    ...(cardAnswers && { cardAnswers }),
    ...(cardAction && { cardAction }),
    ...(displayText && { displayText }),
    ...(setupEvent && { setupEvent }),
    ...(background && { background }),
  };
}

/**
 * Without a saved admission only the text can be compared, so another agent or model then makes no
 * difference.
 */
const isSameWork = (saved: RoomAdmission | undefined, savedText: string, admission: RoomAdmission): boolean =>
  saved ? JSON.stringify(saved) === JSON.stringify(admission) : savedText === admission.objective;

/** A card has one run at a time: what the owner writes meanwhile waits on it. False when the reply waits already. */
function attachReply(
  input: RoomSubmission,
  admission: RoomAdmission,
  target: RoomRecordTarget,
  { card, lead }: { card: RoomResult; lead: string | undefined },
  working: RequestWithRun | undefined,
): boolean {
  // The card has an open run, but its request could not be read, so there is nothing to attach the
  // reply to.
  if (!working) throw new ServiceError('CONFLICT', 'The active card attempt changed. Retry this reply.');
  const { run } = working;
  if (run.status === 'interrupted') {
    throw new ServiceError(
      'CONFLICT',
      'The work on this card was interrupted. Resume or dismiss it in the room, then reply.',
    );
  }
  // The caller would prepare and start a run that is not its own.
  if (input.deferExecution) {
    throw new ServiceError(
      'CONFLICT',
      'The room is still working on this card. Try again when it has finished.',
    );
  }
  // The run must be updating this very card, and its agent must be the card's lead. A card without
  // a lead passes the second test, because the run's own agent stands in.
  if (roomInputsOf(run).roomResultUpdate?.id !== target.id || (lead ?? run.agentId) !== run.agentId) {
    throw new ServiceError('CONFLICT', 'This follow-up belongs to a different card lead.');
  }
  const replies = pendingFollowupsOf(run);
  const same = replies.find(({ clientRequestId }) => clientRequestId === input.clientRequestId);
  // Looked for before the limit is applied, so that repeating one of ten waiting replies is
  // answered and not refused. The same id with other content is a conflict.
  if (same) {
    if (isSameWork(same.admission, same.content, admission)) return false;
    throw new ServiceError('CONFLICT', 'This client request ID is already bound to a different reply.');
  }
  // With nine open replies a tenth is accepted, and with ten the next is refused. Continued and
  // applied replies stay in the list, where a repeated id still finds them, but take up no place.
  if (
    replies.filter(({ state }) => state !== 'continued' && state !== 'applied').length >= MAX_OPEN_REPLIES
  ) {
    throw new ServiceError(
      'TOO_MANY_REQUESTS',
      'This card has too many pending replies. Wait for the room to catch up.',
    );
  }
  // The admission is kept with the reply so that a repeat can be compared on every setting, not
  // just on its text.
  const reply: RoomFollowup = {
    clientRequestId: programRoomRequestSchema.shape.clientRequestId.parse(input.clientRequestId),
    content: admission.objective,
    at: timestamp(),
    ...(card.sourceRevision && { sourceRevision: card.sourceRevision }),
    state: 'queued',
    admission,
  };
  // The run reads the replies that are there when it starts, and then needs what they mention.
  const { contextRefs = [] } = roomInputsOf(run);
  // A reference is known when both its type and id match. If the run has n1 and the reply mentions
  // n1 and n2 of the same type, only n2 is added.
  const mentioned = admission.contextRefs.filter(
    ({ type, id }) => !contextRefs.some((known) => known.type === type && known.id === id),
  );
  writeRoomRunInputs(run.id, {
    roomPendingFollowups: [...replies, reply],
    contextRefs: [...contextRefs, ...mentioned],
  });
  return true;
}

/**
 * The revision to match is the document's content time. If it has moved on, the request is
 * refused, since the revision would start from content the caller has not seen. The title is the
 * document's current name.
 */
function documentToRevise(
  { workspaceId, programId }: ProgramRoomIdentity,
  target: { id: string; revision: string },
) {
  const document = getRoomArtifact(workspaceId, programId, target.id);
  if (contentTimeOf(document) !== target.revision) {
    throw new ServiceError('CONFLICT', 'This document changed. Reopen it before asking for a revision.');
  }
  return { ...target, title: document.name };
}

/**
 * Has to run inside a transaction: it prepares a run, adjusts its row and then inserts the request
 * that points to it. A failure half-way would otherwise leave a run without a request.
 */
function storeRequest(
  room: ProgramRoomIdentity,
  input: RoomSubmission,
  admission: RoomAdmission,
  agentId: string,
  target: RoomRecordTarget | undefined,
): string {
  const { id: roomId, workspaceId, programId } = room;
  const { objective, kind, modelOverride, artifactTarget, displayText, background } = admission;
  // Made up front because the run's inputs name the request before its row exists.
  const requestId = generateId();
  // The extra inputs are spread first, so a key set below wins over an extra one of the same name.
  const inputs: RoomRunInputs = {
    ...input.extraInputs,
    roomId,
    roomProgramId: programId,
    roomRequestId: requestId,
    roomRequestKind: kind,
    contextRefs: admission.contextRefs,
    roomAdmission: admission,
    ...(target && { roomTarget: target, roomResultUpdate: { id: target.id, revision: target.revision } }),
    ...(artifactTarget && { roomArtifactTarget: documentToRevise(room, artifactTarget) }),
    ...(displayText && { roomDisplayText: displayText }),
    ...(admission.requiredReview && { roomRequiredReview: admission.requiredReview }),
    ...(admission.cardAction && { roomCardAction: admission.cardAction }),
    ...(admission.cardAnswers && { roomCardAnswers: true }),
    ...(admission.setupEvent && { roomSetupEvent: admission.setupEvent }),
    ...(background && { roomBackground: background }),
    ...(input.followupParentRunId && { roomFollowupParentRunId: input.followupParentRunId }),
  };
  // What a room is told while it is set up is no name for the work.
  const name = admission.setupEvent && `Setup of ${localProgramDefinition(workspaceId, programId)?.name}`;
  // A setup name comes first, then the display text, then a text drawn from the objective. Only
  // its first line is used, cut to 80 characters below.
  const [title = ''] = (name ?? displayText ?? roomRequestDisplayText(objective)).split('\n', 1);
  // Work on a card is classed as `card` whatever its kind, and the execution selection is captured
  // for that class.
  const taskClass = target ? 'card' : kind;
  const { runId } = prepareAdHocQuickRun({
    workspaceId,
    agentId,
    prompt: objective,
    taskTitle: title.slice(0, MAX_TITLE_CHARS),
    inputs: { ...inputs },
    runtimeSnapshot: captureRoomExecutionSelection({
      workspaceId,
      programId,
      agentId,
      modelOverride,
      taskClass,
    }),
    triggerKind: background ? 'room_background' : 'room_message',
  });
  const db = getDb();
  const write = (change: Partial<typeof workflowRuns.$inferInsert>) =>
    db.update(workflowRuns).set(change).where(eq(workflowRuns.id, runId)).run();
  if (input.deferExecution) write({ queuedAt: null });
  // Only a reply that carries card answers can bring a plan. The plan is written here, inside the
  // transaction, so it is in place before the engine starts the run.
  const answered = admission.cardAnswers && target && getRoomRecord(workspaceId, programId, target.id);
  const planData = answered && answeredReplyPlan(workspaceId, answered.result);
  if (planData) write({ playbookSnapshot: { planData } });
  // Comes last because the row needs the id of the prepared run.
  recordRoomRequest({
    id: requestId,
    roomId,
    workspaceId,
    clientRequestId: input.clientRequestId,
    kind,
    objective,
    runId,
  });
  return runId;
}

/** Makes a prepared run the room's: it shows in the conversation, takes its turn and counts against the budget. */
export function recordRoomRequest(
  request: Pick<
    RequestRow,
    'id' | 'roomId' | 'workspaceId' | 'clientRequestId' | 'kind' | 'objective' | 'runId'
  >,
): void {
  // The client request id is parsed here too, because other callers can reach this function
  // without going through a submission. The schema's refusal comes before the insert.
  getDb()
    .insert(programRoomRequests)
    .values({
      ...request,
      clientRequestId: programRoomRequestSchema.shape.clientRequestId.parse(request.clientRequestId),
      requesterKind: 'local_user',
      acceptedAt: timestamp(),
    })
    .run();
}
