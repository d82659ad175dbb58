/*
 * Tests how an owner's answers reach a card, by two paths. In the first, a message starts a run
 * whose agent records the answers through tools, and these may save only what the owner's words
 * state. In the second, the answers are submitted as values and start a run themselves. Most tests
 * add a card at revision 1, act on it, then compare its revision, its receipt or the list of
 * requests to show what was saved and what was refused.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it } from 'vitest';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { candidateOf } from '#shared/expenses/expense.fixture.ts';
import { generateId } from '#shared/ids.ts';
import type { CardQuestion } from '#shared/rooms/index.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '../../requests/roomRuns.fixture.ts';
import { listProgramRoomRequests } from '../../requests/servedRequest.ts';
import type { RoomSubmission } from '../../requests/submitRequest.ts';
import { closeRoomRecordFromSource, editRoomRecord } from '../owner/cardOperations.ts';
import { listRoomResults } from '../owner/listRoomResults.ts';
import { publishRoomResultTool } from '../publishing/publishRoomResultTool.ts';
import { callAsAgent } from '../replies/replyRoom.fixture.ts';
import { addCard } from '../store/cards.fixture.ts';
import { getRoomRecord } from '../store/records.ts';
import { matchingRoomResolutionReceipt } from './binding.ts';
import { answerStatedIn, leaveCardUnchangedTool, recordRoomAnswersTool } from './cardRunTools.ts';
import { submitRoomResultAnswers } from './submitAnswers.ts';

useTestDatabase();
const { models } = useRoomRuns();

/**
 * The workspace and the program, spread as the first two arguments of most calls below.
 */
const AT = ['default', 'orders'] as const;
let room: ReturnType<typeof addRoom>;
// `void` keeps the hook from returning the room, as Vitest gives a meaning to what a hook returns.
beforeEach(() => void (room = addRoom()));

const read = (id: string) => getRoomRecord(...AT, id).result;
const progress = (id: string) => listRoomResults(...AT).find((card) => card.id === id)?.record.answerProgress;
/**
 * The values share no word with the labels, so an answer of "long" can be found in "Two years"
 * only by way of its choice.
 */
const options = [
  { value: 'long', label: 'Two years' },
  { value: 'short', label: 'One year' },
];
const TERM: CardQuestion = { key: 'term', label: 'For how long?', options };

/** A request about a card whose run is not started. */
const replyTo = (id: string, message: string, more: Partial<RoomSubmission> = {}) =>
  askRoom(room, message, {
    target: { kind: 'record', id, revision: read(id).revision },
    deferExecution: true,
    ...more,
  });

// In the sixth case "long" is not in the message, but its label is, and no other choice is named.
// In the seventh both labels occur, so neither counts as the answer. In the fourth, "12.50" stays
// one word and holds no "50".
it.each([
  ['Make it FRIDAY, please', 'friday', [], true],
  ["I don't know", 'no', [], false],
  ['Anything', ' ', [], false],
  ['It was 12.50', '50', [], false],
  ['It was $12.50.', '12.50', [], true],
  ['Go for two  years', 'long', options, true],
  ['One year, not two years', 'long', options, false],
  ['Two years', 'short', options, false],
])('%j states %j', (message, answer, choices, isStated) => {
  expect(answerStatedIn(message, answer, choices)).toBe(isStated);
});

describe('a run about a card', () => {
  it("saves the owner's answer and publishes the same card again, with a receipt", async () => {
    const id = addCard(...AT, { missing: [TERM], sourceRevision: 'first' });
    for (const tool of [recordRoomAnswersTool, publishRoomResultTool]) useTool(tool);
    const source = { kind: 'provided', reference: 'lease', excerpt: 'Quoted another way' };
    // The model's replies are used in order: one call records the answer, the next publishes the
    // draft, and plain text ends the run.
    models.reply({
      calls: [{ name: 'record_room_answers', input: { id, revision: 1, values: { term: 'long' } } }],
    });
    models.reply({
      calls: [
        {
          name: 'publish_room_result',
          input: {
            source,
            workType: 'draft',
            title: 'Lease',
            finding: 'Renewing.',
            draft: 'We renew for two years.',
          },
        },
      ],
    });
    models.reply('Here is the letter.');
    // Overrides the default of `replyTo`, because this run has to go through to its end.
    await requestReaches(room, replyTo(id, 'Two years please', { deferExecution: false }));

    expect(listRoomResults(...AT)).toHaveLength(1);
    // The request was accepted at revision 1, recording the answer made 2 and publishing made 3.
    // The receipt spans both changes.
    expect(read(id)).toMatchObject({
      values: { term: 'long' },
      missing: [],
      lastResolution: { acceptedRevision: 1, publishedRevision: 3 },
    });
    // A later edit by the owner moves the card past the published revision, yet the answers must
    // still be listed as applied.
    expect(editRoomRecord(...AT, id, 3, { ...read(id), reviewed: true }).status).toBe('ready');
    expect(progress(id)?.state).toBe('applied');
  });

  // Each row spoils one thing in an otherwise valid call, so the refusal can have no other cause.
  // The last row leaves the input alone and marks the request as coming from a button: the same
  // words are then not the owner's.
  it.each<[string, object, Partial<RoomSubmission>, string]>([
    ['an answer that the owner did not give', { values: { term: 'short' } }, {}, 'does not state'],
    ['a key that is no question', { values: { price: 'Two years' } }, {}, 'not a question'],
    ['another card', { id: 'other' }, {}, 'is about the card'],
    [
      "a button's text",
      {},
      { cardAction: { setId: 's', key: 'k', label: 'Renew', origin: 'generator' } },
      'does not state',
    ],
  ])('cannot record %s', async (_name, input, request, refusal) => {
    const id = addCard(...AT, { missing: [TERM] });
    const { runId } = replyTo(id, 'Two years', request);
    const call = callAsAgent(
      room,
      recordRoomAnswersTool,
      { id, revision: 1, values: { term: 'long' }, ...input },
      { runId },
    );
    await expect(call).rejects.toThrow(refusal);
    // A refused call must leave no partial save behind, which would show as a higher revision.
    expect(read(id).revision).toBe(1);
  });

  it('may leave the card as it is, but not once it has recorded answers', async () => {
    const id = addCard(...AT, { missing: [TERM] });
    // A question, but it also names "Two years" and no other choice, which is why recording "long"
    // further down is accepted.
    const { runId } = replyTo(id, 'Why two years?');
    const leave = (task = {}) =>
      callAsAgent(room, leaveCardUnchangedTool, { reason: 'A question' }, { runId, ...task });

    // A task with a parent run is not the lead's and may not settle the card, so there is still no
    // receipt after it.
    await expect(leave({ parentRunId: 'lead' })).rejects.toThrow('Only the lead');
    expect(matchingRoomResolutionReceipt(...AT, runId)).toBe(false);
    // Leaving the card twice gives the same answer and does not raise its revision.
    expect([await leave(), await leave()]).toEqual([
      { id, revision: 1 },
      { id, revision: 1 },
    ]);
    expect(matchingRoomResolutionReceipt(...AT, runId)).toBe(true);

    await callAsAgent(room, recordRoomAnswersTool, { id, revision: 1, values: { term: 'long' } }, { runId });
    await expect(leave()).rejects.toThrow('This card changed in this turn');
    // The card now holds answers that the run has not worked in.
    expect(matchingRoomResolutionReceipt(...AT, runId)).toBe(false);
  });

  it.each<[RunStatus, string, string | undefined]>([
    ['paused', 'working', undefined],
    ['interrupted', 'failed', 'Resume or dismiss'],
    ['completed', 'failed', 'finished without updating'],
  ])('is listed when it is %s, and holds the card while it works', (status, state, error) => {
    const id = addCard(...AT);
    const end = (runId: string, to: RunStatus) =>
      getDb().update(workflowRuns).set({ status: to }).where(eq(workflowRuns.id, runId)).run();
    // An earlier, cancelled request on the same card. The progress below must name the newer
    // request instead.
    end(replyTo(id, 'Earlier').runId, 'cancelled');
    const request = replyTo(id, 'Shorter');
    end(request.runId, status);

    expect(progress(id)).toMatchObject({
      state,
      requestId: request.id,
      ...(error && { error: expect.stringContaining(error) }),
    });
    // Closing gives undefined only while the run counts as working. A paused run therefore still
    // holds the card, and an interrupted or completed one lets it go.
    expect(closeRoomRecordFromSource(...AT, id, 'archived') === undefined).toBe(state === 'working');
  });
});

describe('submitted answers', () => {
  const account = (id: string, name: string) => ({
    value: id,
    label: name,
    ref: { kind: 'qbo_account', field: 'category', id, name } as const,
  });
  // The account is the only thing this expense lacks, so a single answer completes it and moves it
  // to review.
  const addExpense = () =>
    addCard(...AT, {
      workType: 'expense_candidate',
      expenseCandidate: candidateOf({ categoryAccountRef: null, status: 'missing_info' }),
      missing: [
        {
          key: 'category',
          label: 'Which account?',
          options: [account('31', 'Ingredients'), account('32', 'Repairs')],
        },
      ],
    });
  // Always sends revision 1, even for a repeat after the card has moved on, as a client sending
  // the same click again would.
  const submit = (id: string, values: Record<string, string>, clientRequestId = generateId()) =>
    submitRoomResultAnswers({ ...room, id, revision: 1, values, clientRequestId });

  it('pick the last open account and start one run, however often they are sent', () => {
    const id = addExpense();
    const click = generateId();
    // The blanks around the value are dropped: the repeat below sends "32" without them and counts
    // as the same answer.
    const first = submit(id, { category: ' 32 ' }, click);

    expect(first.result).toMatchObject({
      missing: [],
      status: 'needs_review',
      expenseCandidate: { categoryAccountRef: { id: '32' } },
    });
    // The request targets revision 2, the card with the answers saved, and not the revision 1 that
    // was submitted.
    expect(first.request.target).toMatchObject({ id, revision: 2 });
    expect(submit(id, { category: '32' }, click)).toMatchObject({
      deduplicated: true,
      request: { id: first.request.id },
    });
    // One click id stands for one set of answers. Other values under the same id are refused and
    // do not replace the first.
    expect(() => submit(id, { category: '31' }, click)).toThrow('different expense answers');
    expect(listProgramRoomRequests(...AT)).toHaveLength(1);
  });

  it('pass to the lead of the room when the teammate who led the card has left', () => {
    const id = addCard(...AT, { missing: [TERM], ownerAgentId: 'gone' });
    const { request, result } = submit(id, { term: 'long' });
    // The card itself gets the new lead, and the run is carried out by that same agent.
    expect([result.ownerAgentId, request.execution?.actor.id]).toEqual([room.agentId, room.agentId]);

    const asked = addCard(...AT, { ownerAgentId: 'gone' });
    const { id: waiting } = replyTo(asked, 'What is this?');
    // The second message joins the request still waiting on the card, so the id stays the same and
    // no second run competes for it.
    expect(replyTo(asked, 'And this?', { deferExecution: false })).toMatchObject({
      id: waiting,
      followups: [{ content: 'And this?' }],
    });
  });

  it('are not saved when the room cannot take the request', () => {
    const id = addExpense();
    expect(() => submit(id, { category: ' ' })).toThrow('at least one answer');
    expect(() => submit(id, { other: 'x' })).toThrow('Unknown result field');
    // This request is never started, but it is open and so holds the card against the next
    // submission.
    replyTo(id, 'What is this?');
    expect(() => submit(id, { category: '31' })).toThrow('still working on this card');
    // The card is still at revision 1, and the one request is the question asked above: none of
    // the three refused submissions left a trace.
    expect([read(id).revision, listProgramRoomRequests(...AT).length]).toEqual([1, 1]);
  });
});
