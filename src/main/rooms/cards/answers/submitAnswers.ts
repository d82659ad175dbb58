/*
 * Saves the answers sent for a card and starts a conversation run that resolves the card from
 * them. A request already made under the same client request ID is returned as it is, so sending
 * twice saves once. Otherwise saveRoomAnswers and submitProgramRoomRequest share one transaction.
 * The announcement, the review refresh and the start of the run wait until it has committed.
 */
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { roomInputsOf, type ProgramRoomRequest, type RoomResult } from '#shared/rooms/index.ts';
import { requireProgram } from '../../definitions/programs.ts';
import { resolveProgramRoom } from '../../definitions/roomBinding.ts';
import { requestAndRun } from '../../requests/requestRows.ts';
import { toProgramRoomRequest } from '../../requests/servedRequest.ts';
import { submitProgramRoomRequest } from '../../requests/submitRequest.ts';
import { offeredQuestions } from '../store/cardModules.ts';
import { refreshReviewOf } from '../store/changeCard.ts';
import { announceCard, getRoomRecord } from '../store/records.ts';
import { saveRoomAnswers } from './saveRoomAnswers.ts';

interface AnswerSubmission {
  workspaceId: string;
  programId: string;
  id: string;
  /**
   * The revision that the answers were given for. If the card has moved on, saveRoomAnswers
   * refuses them.
   */
  revision: number;
  values: Record<string, string>;
  /**
   * Stays the same when a send is repeated; together with the room it finds the earlier request.
   */
  clientRequestId: string;
  /** Who gave them, where that may be somebody else than the owner. */
  answeredBy?: string;
}

const RESOLVE_FROM_ANSWERS =
  "The owner's answers are saved on this card. Resolve it from them: look up what can be looked up safely, then publish_room_result for its same source item, keeping only the questions that are still open. Do not prepare or submit an import.";

/** Saves the answers and asks the room to resolve the card from them: both happen, or neither. */
export function submitRoomResultAnswers(input: AnswerSubmission): {
  request: ProgramRoomRequest;
  result: RoomResult;
  deduplicated: boolean;
} {
  const { workspaceId, programId, id, revision, clientRequestId } = input;
  // A blank answer stays in as an empty string and can replace a saved one, as long as another
  // answer has text. Trimming also makes a repeat that differs only in outer blanks equal to the
  // first.
  const values = Object.fromEntries(
    Object.entries(input.values).map(([key, answer]) => [key, answer.trim()]),
  );
  if (!Object.values(values).some(Boolean))
    throw new ServiceError('BAD_REQUEST', 'Enter at least one answer before sending.');
  requireProgram(workspaceId, programId);
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) throw new ServiceError('PRECONDITION_FAILED', 'Open this room before assigning work');
  const roomResultAnswer = { id, revision, values };
  const { result: card } = getRoomRecord(workspaceId, programId, id);

  // Has to come before saving: the first send raised the card's revision, so a repeat with the old
  // one would otherwise fail as a conflict.
  const earlier = requestAndRun(room.id, clientRequestId);
  if (earlier) {
    // The card and the revision are compared along with the values, so the same words for a later
    // revision need a new ID.
    if (stableJson(roomInputsOf(earlier.run).roomResultAnswer) !== stableJson(roomResultAnswer))
      throw new ServiceError(
        'CONFLICT',
        'This client request ID is already bound to different expense answers.',
      );
    // The result is the card as it stands now, which the earlier run may have changed since.
    return {
      request: toProgramRoomRequest(earlier.request, earlier.run, programId),
      result: card,
      deduplicated: true,
    };
  }

  const choices = offeredQuestions(workspaceId, programId, card);
  const { request, result } = getDb().transaction((tx) => {
    const lead = { sessionId: room.sessionId, ownerAgentId: room.executorAgentId };
    const saved = saveRoomAnswers(tx, {
      workspaceId,
      programId,
      ...lead,
      ...roomResultAnswer,
      choices,
    });
    // For answers sent at revision 3 the target says 4, the card after saving, while
    // roomResultAnswer keeps 3 for comparing repeats. Execution is deferred because the run must
    // not start before the commit.
    const admitted = submitProgramRoomRequest({
      workspaceId,
      programId,
      clientRequestId,
      kind: 'conversation',
      objective: RESOLVE_FROM_ANSWERS,
      displayText: answersInWords({ ...card, missing: choices }, values),
      target: { kind: 'record', id, revision: saved.revision },
      cardAnswers: true,
      deferExecution: true,
      extraInputs: { roomResultAnswer, ...(input.answeredBy && { expenseAnsweredBy: input.answeredBy }) },
    });
    // Throwing inside the transaction takes the saved answers back as well.
    if (admitted.attached) throw new Error('Room answer request was not saved');
    return { request: admitted.request, result: saved };
  });
  announceCard(workspaceId, programId, id);
  refreshReviewOf(workspaceId, result);
  executionEngine.startRun(request.runId);
  return { request, result, deduplicated: false };
}

/** As the conversation shows them. */
const answersInWords = ({ missing }: RoomResult, values: Record<string, string>): string =>
  Object.entries(values)
    .filter(([, answer]) => answer)
    .map(([key, answer]) => {
      // An answer "v" to "Paid with?" reads "Paid with? Visa" when that is the option's label. An
      // answer whose key has no question stands alone.
      const question = missing.find((open) => open.key === key);
      const words = question?.options?.find(({ value }) => value === answer)?.label ?? answer;
      return question ? `${question.label} ${words}` : words;
    })
    .join('\n');
