/*
 * Lets the lead run of a request about a card either save the answers that the owner stated or end
 * its reply with the card as it is. Both ways start in cardOfRun, which ties the run to the card
 * and the revision its request was accepted with. Recording holds new answers against the owner's
 * messages, then writes the card and the run's inputs in one transaction. Leaving writes a receipt
 * and no new revision. The order matters: once answers are recorded, the run's inputs and the
 * card's revision both make leaving fail, and the card has to be published.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { feedItems, getDb, programRoomRequests, timestamp, workflowRuns } from '#main/db/index.ts';
import { defineTool, requiredText, wholeNumber, type ToolExecutionContext } from '#main/tools/index.ts';
import type { QuestionChoice } from '#shared/rooms/cardParts.ts';
import { cardAnswersSchema, pendingFollowupsOf, roomInputsOf } from '#shared/rooms/index.ts';
import { writeRoomRunInputs } from '../../requests/requestRows.ts';
import { offeredQuestions } from '../store/cardModules.ts';
import { refreshReviewOf } from '../store/changeCard.ts';
import { owningRoom } from '../store/owningRoom.ts';
import { announceCard, cardField, getRoomRecord } from '../store/records.ts';
import { canonicalRoomResultBinding, carriesReceipt } from './binding.ts';
import { saveRoomAnswers } from './saveRoomAnswers.ts';

// The two tools with which a run about a card deals with the owner's reply, beside publishing the card again.

const CARD_CHANGED = 'This card changed in this turn. Publish it with publish_room_result instead.';

/**
 * Gives the binding as it was accepted beside the card as it stands now, so that a caller can tell
 * whether the card has moved on since. The caller passes the message for a task without a run or
 * with a parent run.
 */
function cardOfRun(context: ToolExecutionContext, notTheLead: string) {
  const { workspaceId, task } = context;
  const { programId, session } = owningRoom(context);
  const { runId } = task;
  if (!runId || task.parentRunId) throw new Error(notTheLead);
  // Null here means that the run's inputs name no card. A malformed binding, or one without its
  // request, throws inside the call instead.
  const binding = canonicalRoomResultBinding(workspaceId, runId);
  const run = getDb()
    .select({
      inputs: workflowRuns.inputs,
      objective: programRoomRequests.objective,
      requesterKind: programRoomRequests.requesterKind,
    })
    .from(workflowRuns)
    .innerJoin(programRoomRequests, eq(programRoomRequests.runId, workflowRuns.id))
    .where(eq(workflowRuns.id, runId))
    .get();
  if (!binding || !run) throw new Error('This run is not replying to a card.');
  const { result: card } = getRoomRecord(workspaceId, programId, binding.id);
  return { programId, sessionId: session.id, runId, run, binding, card };
}

/**
 * Closes the reply by putting a receipt on the card whose accepted and published revisions are the
 * same, which is how carriesReceipt later recognises it.
 */
export function leaveRoomCardUnchanged(context: ToolExecutionContext): { id: string; revision: number } {
  const { runId, run, binding, card } = cardOfRun(
    context,
    'Only the lead item run can close its card reply.',
  );
  const { id, revision, requestId } = binding;
  const { roomResultAnswer, roomResultAnswers } = roomInputsOf(run);
  // A run accepted at revision 3 that records one answer leaves the card at 4, so the comparison
  // fails. The two input fields catch answers of this run on their own, whatever the revision
  // says.
  if (card.revision !== revision || roomResultAnswer || roomResultAnswers?.length)
    throw new Error(CARD_CHANGED);
  // A repeated call ends here without a second write, so the receipt keeps its first time.
  if (carriesReceipt(card, runId, binding)) return { id, revision };

  // No change of the card: the owner's open editor keeps its revision, and nobody is told.
  const receipt = {
    runId,
    requestId,
    acceptedRevision: revision,
    publishedRevision: revision,
    at: timestamp(),
  };
  // The whole payload is written back from the card read above. The revision in the condition
  // keeps this from overwriting a change made in between: then no row matches and the count is 0.
  const { changes } = getDb()
    .update(feedItems)
    .set({ payload: { ...card, lastResolution: receipt } })
    .where(and(eq(feedItems.id, id), eq(cardField('revision'), revision)))
    .run();
  if (changes !== 1) throw new Error(CARD_CHANGED);
  return { id, revision };
}

/** What the owner wrote about the card. The objective of a button or a job is a model's text, not theirs. */
function ownerMessages(run: ReturnType<typeof cardOfRun>['run']): string[] {
  const { roomDisplayText, roomCardAction, roomBackground, roomWorkRole } = roomInputsOf(run);
  const isOwners =
    run.requesterKind === 'local_user' &&
    !roomBackground &&
    !roomWorkRole &&
    roomCardAction?.origin !== 'generator';
  // Recorded replies count whoever started the run, so a run begun by a button can still save what
  // the owner wrote to it afterwards.
  const replies = pendingFollowupsOf(run).filter(({ state }) => state === 'recorded');
  // The display text goes first because the objective may be an instruction to the agent, as it is
  // in submitRoomResultAnswers.
  return [...(isOwners ? [roomDisplayText ?? run.objective] : []), ...replies.map(({ content }) => content)];
}

/**
 * Serves as input and output of the recording tool. Going in, the revision is the one the agent
 * has seen; coming out, it is the one after saving, and the values are all those now on the card.
 */
const answersSchema = z.object({
  id: requiredText.describe('The card that this request is about'),
  revision: wholeNumber.describe('Its current revision'),
  values: cardAnswersSchema.describe(
    `From question key to the answer, in the owner's own words or the label of the choice they named: {"q1": "Tuesday"}`,
  ),
});
type StatedAnswers = z.infer<typeof answersSchema>;

export function recordRoomAnswers(
  context: ToolExecutionContext,
  { id, revision, values }: StatedAnswers,
): StatedAnswers {
  const { workspaceId, task } = context;
  const bound = cardOfRun(context, 'Only the lead item run can record answers on its card.');
  const { programId, sessionId, runId, run, card } = bound;
  // The revision is held against the card of now, not the accepted one, so a run can record more
  // than once: after 3 has become 4, the next call must say 4.
  if (id !== bound.binding.id || revision !== card.revision) {
    throw new Error(
      `This request is about the card ${bound.binding.id}, now at revision ${card.revision}. Use that id and revision.`,
    );
  }
  // Without this an empty call would still raise the revision and take back the card's review.
  if (Object.keys(values).length === 0) throw new Error('Give at least one answer that the owner stated.');

  const messages = ownerMessages(run);
  // All answers are checked before anything is written, so one that fails keeps the others from
  // being saved too.
  for (const [key, answer] of Object.entries(values)) {
    const question = card.missing.find((open) => open.key === key);
    if (!question) {
      const keys = card.missing.map((open) => `"${open.key}"`).join(', ') || 'none';
      throw new Error(`"${key}" is not a question on this card. Its question keys are: ${keys}.`);
    }
    // An answer equal to the saved one needs no proof again. A blank one gets no such pass and is
    // then refused by answerStatedIn.
    const isSaved = answer.trim() !== '' && card.values[key] === answer;
    if (!isSaved && !messages.some((message) => answerStatedIn(message, answer, question.options))) {
      throw new Error(
        `The owner's message does not state this answer to "${key}". Save their own words, or ask them instead.`,
      );
    }
  }

  // A throw in either step undoes the card's new revision, so the card does not move on without
  // the run's note of why.
  const saved = getDb().transaction((tx) => {
    const answers = { id, revision, values };
    const room = { workspaceId, programId, sessionId, runId, ownerAgentId: task.agentId };
    const choices = offeredQuestions(workspaceId, programId, card);
    const next = saveRoomAnswers(tx, { ...room, ...answers, choices });
    // Added to what the run recorded before, so a second call keeps the first. A list that is not
    // empty also stops leaveRoomCardUnchanged.
    writeRoomRunInputs(runId, {
      roomResultAnswers: [...(roomInputsOf(run).roomResultAnswers ?? []), answers],
    });
    return next;
  });
  // After the commit, so that nobody hears of a change that is then rolled back.
  announceCard(workspaceId, programId, id);
  refreshReviewOf(workspaceId, saved);
  return { id, revision: saved.revision, values: saved.values };
}

/**
 * Lower-case words with single blanks between them. What stands inside a word or a number stays, so that
 * "don't" holds no "t" and "12.50" no "50".
 */
function plainWords(text: string): string {
  // Folds the curly apostrophe into the straight one, so both spellings of "don't" compare equal.
  // "It's $12.50, Anna" becomes "it's 12.50 anna": the point stands between digits and stays, the
  // comma does not.
  const plain = text.normalize('NFKC').toLowerCase().replaceAll('’', "'");
  return (plain.match(/[\p{L}\p{M}\p{N}]+(?:(?:'|(?<=\p{N})[.,](?=\p{N}))[\p{L}\p{M}\p{N}]+)*/gu) ?? []).join(
    ' ',
  );
}

/**
 * Both forms count, since an agent may hand in the stored value while the owner wrote the label.
 */
const choicePhrases = ({ label, value }: QuestionChoice): string[] => [label, value].map(plainWords);

/**
 * The added blanks make only whole words match: "may" is not found in "call the mayor". The first
 * test matters when the message is empty too, where two blanks would contain two blanks.
 */
const namedIn = (words: string, phrase: string): boolean =>
  phrase !== '' && ` ${words} `.includes(` ${phrase} `);

/** Whether the owner's message gives this answer: in so many words, or by naming its choice and no other. */
export function answerStatedIn(
  turn: string,
  value: string,
  choices: readonly QuestionChoice[] = [],
): boolean {
  const words = plainWords(turn);
  const answer = plainWords(value);
  if (!answer) return false;
  if (namedIn(words, answer)) return true;
  const meant = choices.find((choice) => choice.value === value || choicePhrases(choice).includes(answer));
  const named = choices.filter((choice) => choicePhrases(choice).some((phrase) => namedIn(words, phrase)));
  // With the choices v/Visa and Cash, the value "v" is given by "Use Visa", which names that
  // choice alone. "Visa or cash" names two and gives neither by this path. A value that fits no
  // choice leaves meant undefined and fails here.
  return named.length === 1 && named[0] === meant;
}

/**
 * Not parallel, because two recordings side by side would carry the same revision and the second
 * would be refused.
 */
const CARD_WRITE = {
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
} as const;

export const recordRoomAnswersTool = defineTool({
  ...CARD_WRITE,
  name: 'record_room_answers',
  description:
    "Save what the owner's message answers of this card's open questions, before you revise the card with publish_room_result. Save only what they said; when it is unclear, ask them instead. It approves and imports nothing.",
  input: answersSchema,
  userOnlyInputs: ['values'],
  requiredInputSources: { id: 'upstream', revision: 'upstream', values: 'user' },
  outputSchema: answersSchema,
  mockResponse: { id: 'sample-result', revision: 2, values: { answer: 'sample' } },
  run: (answers, context) => recordRoomAnswers(context, answers),
});

export const leaveCardUnchangedTool = defineTool({
  ...CARD_WRITE,
  name: 'leave_card_unchanged',
  description:
    "End a reply to the card this request is about without changing the card, when the owner asked a question about it or wrote something that is neither an answer to its questions nor a request to change it. Write your answer to them beside this call, which ends your turn. Never use it after recording answers, after acting on the card's subject, or when the owner asked for a change: publish the card with publish_room_result instead.",
  input: z.object({
    reason: requiredText.describe(
      'One line on why nothing on the card changes, for the record. The owner does not see it.',
    ),
  }),
  bookkeeping: true,
  userOnlyInputs: [],
  requiredInputSources: { reason: 'derived' },
  outputSchema: answersSchema.omit({ values: true }),
  mockResponse: { id: 'sample-result', revision: 2 },
  // The owner has asked something, so without words they would get no answer.
  endsTurn: (words) => words || undefined,
  // The reason is not passed on, and the receipt does not hold it.
  run: (_, context) => leaveRoomCardUnchanged(context),
});
