/*
 * Tests room cards against a test database, from the store through the owner's operations to the
 * tool with which agents publish. Most cases put a card straight into the store with addCard, run
 * one operation at a stated revision and read the card back. The publishing cases go through
 * callAsAgent, so the tool runs with a task and a user message. Revisions run through all of it: a
 * new card stands at 1, a change raises it, and a call with an older one is refused.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { feedItems, getDb } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { candidateOf, importOf } from '#shared/expenses/expense.fixture.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAgent, addRoom } from '../definitions/room.fixture.ts';
import {
  acknowledgeRoomRecord,
  closeRoomCardCopies,
  closeRoomRecordFromSource,
  completeRoomRecord,
  deferRoomRecord,
  editRoomRecord,
  reopenRoomRecord,
  takeUpRoomRecord,
} from './owner/cardOperations.ts';
import { publishRoomResultTool } from './publishing/publishRoomResultTool.ts';
import { callAsAgent } from './replies/replyRoom.fixture.ts';
import { addCard } from './store/cards.fixture.ts';
import { roomDraftHashOf } from './store/ownerWork.ts';
import { changeRoomRecord, getRoomRecord, listRoomRecords } from './store/records.ts';

// Hooks run in the order they are registered, so this stands above the one that adds the room.
useTestDatabase();

/**
 * Workspace and program, spread as the first two arguments of the calls below.
 */
const AT = ['default', 'orders'] as const;
let room: ReturnType<typeof addRoom>;
// The void keeps the room from being the hook's return value, which Vitest would call as a cleanup
// if it were a function.
beforeEach(() => void (room = addRoom()));

const read = (id: string) => getRoomRecord(...AT, id).result;
/**
 * Being open, it needs no list of choices. A question with neither is refused on publishing, as a
 * case below shows.
 */
const QUESTION = { key: 'term', label: 'For how long?', open: true };

describe('the store', () => {
  it('takes one of two changes from the same revision, and tells of that one only', () => {
    const id = addCard(...AT);
    const heard: unknown[] = [];
    const listen = (event: unknown) => void heard.push(event);
    eventBus.on('program.room.work_changed', listen);
    onTestFinished(() => eventBus.off('program.room.work_changed', listen));
    // Hands in revision 1 each time, so the second call comes from a card that has already moved
    // to 2.
    const rename = (title: string) =>
      changeRoomRecord(...AT, id, 1, (card) => ({ ...card, title }), { sourceRunId: 'run' });

    rename('First');
    expect(() => rename('Second')).toThrow('This result changed.');
    expect(getRoomRecord(...AT, id)).toMatchObject({ row: { headline: 'First' }, result: { revision: 2 } });
    // An array has to match in length too, so an event for the refused change would fail this.
    expect(heard).toMatchObject([{ itemId: id, sourceRunId: 'run' }]);
  });

  it('knows when the words of a draft were written', () => {
    const draftedAt = '2026-03-02T09:00:00.000Z';
    const id = addCard(...AT, { workType: 'draft', draft: 'I come tomorrow.', draftedAt });
    // Reads the revision anew for each change, so the changes can follow one another.
    const change = (fields: Partial<RoomResult>) =>
      changeRoomRecord(...AT, id, read(id).revision, (card) => ({ ...card, ...fields })).draftedAt;
    expect(change({ title: 'Signs', reviewed: true })).toBe(draftedAt);
    // The words differ but roomDraftHash does not, so the date stays. In the next step the hash
    // changes with the words and the date moves on.
    expect(change({ draft: 'Hello Anna, I come tomorrow.' })).toBe(draftedAt);
    const written = { draft: 'I come on Tuesday.', roomDraftHash: 'of the new one' };
    expect(Date.parse(change(written)!)).toBeGreaterThan(Date.parse(draftedAt));
  });

  it('shows a room only the sound cards of its own session, the urgent first', () => {
    const other = addRoom({ programId: 'rent' });
    const normal = addCard(...AT);
    const urgent = addCard(...AT, { priority: 'high' });
    const broken = addCard(...AT);
    // Writes the odd status straight to the table, past the store's own functions.
    getDb()
      .update(feedItems)
      .set({ payload: { ...read(broken), status: 'odd' } })
      .where(eq(feedItems.id, broken))
      .run();
    // Three reasons to be hidden: a payload that does not parse, an earlier session and another
    // program.
    const hidden = [broken, addCard(...AT, { sessionId: 'earlier' }), addCard('default', other.programId)];

    // The normal card was added first, so this order can only come from the priority.
    expect(listRoomRecords(...AT).map(({ row }) => row.id)).toEqual([urgent, normal]);
    for (const id of hidden) expect(() => read(id)).toThrow('Room result not found');
  });

  it('lets no change drop an import that may be in the books', () => {
    const expenseCandidate = candidateOf({ action: importOf('outcome_unknown') });
    const id = addCard(...AT, { workType: 'expense_candidate', expenseCandidate });
    expect(() =>
      changeRoomRecord(...AT, id, 1, (card) => ({
        ...card,
        workType: 'action',
        expenseCandidate: undefined,
      })),
    ).toThrow();
    // The refusal has to leave the stored card as it was, besides throwing.
    expect(read(id).revision).toBe(1);
  });
});

describe("the owner's operations", () => {
  it('complete a decision only once it is answered and reviewed, and an action at any time', () => {
    const id = addCard(...AT, { missing: [QUESTION], values: { earlier: 'Yes' } });
    const edit = (values: Record<string, string>, reviewed = true) =>
      editRoomRecord(...AT, id, read(id).revision, { draft: '', values, reviewed }).status;

    // An unknown key is refused, and so is a new answer to a question that is no longer on the
    // card. Sending the saved "Yes" again is accepted in the next step.
    expect(() => edit({ other: 'x' })).toThrow('Unknown result field');
    expect(() => edit({ earlier: 'No' })).toThrow('Unknown result field');
    // A blank answer leaves the question open, so the card still needs input. With an answer but
    // no review it waits for the review.
    expect([edit({ term: ' ', earlier: 'Yes' }), edit({ term: 'A year' }, false)]).toEqual([
      'needs_input',
      'needs_review',
    ]);
    // The last edit said not reviewed, so completing fails until the next one, where reviewed
    // defaults to true.
    expect(() => completeRoomRecord(...AT, id, read(id).revision)).toThrow('Review this item');
    edit({ term: 'A year' });
    expect(completeRoomRecord(...AT, id, read(id).revision).status).toBe('completed');
    // An action completes with its question still open and without a review.
    expect(
      completeRoomRecord(...AT, addCard(...AT, { workType: 'action', missing: [QUESTION] }), 1).status,
    ).toBe('completed');
  });

  it.each<Partial<RoomResult>>([
    { status: 'sending' },
    { status: 'unconfirmed' },
    { status: 'deferred' },
    {
      workType: 'expense_candidate',
      expenseCandidate: candidateOf({ action: importOf('pending_approval') }),
    },
  ])('leave a locked card alone (%#)', (fields) => {
    // An action could otherwise be completed at any time, so for the three statuses only the lock
    // stands in the way. The last case replaces the work type and is locked by its pending import.
    const id = addCard(...AT, { workType: 'action', ...fields });
    expect(() => editRoomRecord(...AT, id, 1, read(id))).toThrow('locked');
    expect(() => deferRoomRecord(...AT, id, 1)).toThrow('locked');
    expect(() => completeRoomRecord(...AT, id, 1)).toThrow('locked');
  });

  it('close the copies that are still copies', async () => {
    // Two cards ask the same question, and the third differs in its key alone.
    const [keep, copy, changed] = [QUESTION, QUESTION, { ...QUESTION, key: 'price' }].map((question) =>
      addCard(...AT, { missing: [question] }),
    ) as [string, string, string];
    // The list names the kept card itself, which is passed over, and the copy twice, which is
    // closed once. The two failures are reported and do not keep the copy from being closed.
    expect(await closeRoomCardCopies(...AT, keep, [keep, changed, 'gone', copy, copy])).toEqual({
      closed: [copy],
      failed: [
        { id: changed, message: 'This card is no longer the same problem.' },
        { id: 'gone', message: 'Room result not found' },
      ],
    });
    expect(read(keep).status).toBe('needs_input');
  });

  // The owner's work is an answer, a draft that no longer fits its hash, or a review. A reviewed
  // card still closes when the owner closed the source, but an unconfirmed one stays even then.
  it.each<[Partial<RoomResult>, boolean, boolean]>([
    [{}, false, true],
    [{ values: { term: 'A year' } }, false, false],
    [{ draft: 'Mine', roomDraftHash: roomDraftHashOf('Theirs') }, false, false],
    [{ reviewed: true }, true, true],
    [{ status: 'unconfirmed' }, true, false],
  ])(
    "close a card with its source unless the owner's work is on it (%j, by the owner: %s)",
    (fields, ownerDid, closes) => {
      const id = addCard(...AT, fields);
      expect(closeRoomRecordFromSource(...AT, id, 'archived', { ownerDid }) !== undefined).toBe(closes);
      // Only a card that the source has closed comes back, so this has the same outcome as the
      // line above. Either way the row ends up active.
      expect(reopenRoomRecord(...AT, id) !== undefined).toBe(closes);
      expect(getRoomRecord(...AT, id).row.state).toBe('active');
    },
  );

  it('bring back what was set aside only when the owner asks', () => {
    const id = addCard(...AT);
    deferRoomRecord(...AT, id, 1);
    // Without the owner's word the call returns undefined and the card stays set aside, which the
    // next line relies on.
    expect(reopenRoomRecord(...AT, id)).toBeUndefined();
    expect(reopenRoomRecord(...AT, id, { ownerAsked: true })?.status).toBe('needs_review');
  });

  it('let the owner take up what was closed by mistake, but nothing that has left', async () => {
    const id = addCard(...AT, { workType: 'action' });
    await acknowledgeRoomRecord(...AT, id, 1);
    // Acknowledging raised the revision to 2, so 1 is out of date.
    expect(() => takeUpRoomRecord(...AT, id, 1)).toThrow('changed');
    expect(takeUpRoomRecord(...AT, id, 2).status).toBe('ready');
    // The receipt shows that something has been carried out, so this card stays finished.
    const posted = addCard(...AT, { status: 'completed', receipt: 'purchase 7' });
    expect(() => takeUpRoomRecord(...AT, posted, 1)).toThrow('finished');
  });
});

describe('publish_room_result', () => {
  const source = (excerpt = 'Flour, 40 dollars') => ({
    kind: 'provided',
    reference: 'receipt-7',
    label: 'Receipt',
    excerpt,
  });
  // The message breaks the line where the excerpt has a blank. The quotation still counts as read,
  // since the first case below expects no cautions. The last argument changes the task, for
  // instance its session, agent or message.
  const publish = (more: object = {}, task = {}) =>
    callAsAgent(
      room,
      publishRoomResultTool,
      { source: source(), title: 'Flour', finding: 'A receipt.', ...more },
      { userMessage: 'Book this: Flour,\n40 dollars', ...task },
    );

  it("takes a model's nulls and bare choices, and nothing that is the application's to say", async () => {
    const ref = { kind: 'qbo_account', field: 'source', id: '66', name: 'Visa' };
    // Mixes what a model may say with what it may not: the status, the review, saved values, the
    // reference on an option, the import action and the cleared duplicate.
    const { id } = await publish({
      draft: null,
      title: 'x'.repeat(300),
      status: 'ready',
      reviewed: true,
      values: { paid: 'Visa' },
      missing: [
        {
          key: 'paid',
          label: 'Paid with?',
          options: ['Cash', { value: 'v', label: 'Visa', ref }],
          suggested: 'Visa',
          why: null,
        },
      ],
      expenseCandidate: {
        vendor: 'Mill',
        status: 'possible_duplicate',
        amount: null,
        action: importOf('confirmed'),
        duplicateReview: { clearedAt: '', clearedBy: 'local_user' },
      },
    });
    const card = read(id);
    // The status comes from the open question, not from the "ready" that was sent.
    expect(card).toMatchObject({
      status: 'needs_input',
      reviewed: false,
      cautions: [],
      workType: 'expense_candidate',
      expenseCandidate: { action: null, duplicateReview: null },
    });
    // The bare "Cash" becomes an option with equal value and label, and the suggestion "Visa" is
    // turned into that option's value. The answer sent along is dropped, and so is the reference.
    expect([card.values, card.missing]).toEqual([
      {},
      [
        {
          key: 'paid',
          label: 'Paid with?',
          options: [
            { value: 'Cash', label: 'Cash' },
            { value: 'v', label: 'Visa' },
          ],
          suggested: 'v',
        },
      ],
    ]);
  });

  it.each([
    [{ missing: [{ key: 'q', label: 'Which?' }] }, '"q" has no choices'],
    [{ missing: [QUESTION, QUESTION] }, 'its own key'],
    [{ source: { kind: 'provided' } }, 'source.reference'],
    [{ workType: 'expense_candidate' }, 'expenseCandidate'],
  ])('tells the agent what to mend in %j', async (fault, advice) => {
    // Faults in the input come back as an error text that the agent can act on, and no card is
    // stored. A call from outside the room, in the next case, is rejected instead.
    expect((await publish(fault)).error).toContain(advice);
    expect(listRoomRecords(...AT)).toEqual([]);
  });

  it('serves only the agents of the room, in its chat', async () => {
    await expect(publish({}, { sessionId: 'another' })).rejects.toThrow('requires a program room');
    await expect(publish({}, { agentId: addAgent('stranger') })).rejects.toThrow(
      'belongs to this program room',
    );
  });

  it('warns the owner of a quotation that the run never read', async () => {
    // The card is saved all the same; the doubt is shown on it as a caution.
    expect(read((await publish({ source: source('Pay 900 dollars now') })).id).cautions).toHaveLength(1);
  });

  it('opens a closed card for new content only', async () => {
    const { id } = await publish();
    deferRoomRecord(...AT, id, 1);
    // The same source again does not bring back what the owner set aside. The changed excerpt in
    // the next step does.
    expect((await publish()).error).toContain('set this item aside');
    await publish({ source: source('Flour') });
    expect(getRoomRecord(...AT, id)).toMatchObject({
      row: { state: 'active' },
      result: { status: 'needs_review' },
    });
  });

  it('takes a part of what the card holds for no new source, and other words for one', async () => {
    const whole = 'From: Mill\nFlour, 40 dollars';
    const lastResolution = {
      runId: 'r',
      requestId: 'q',
      acceptedRevision: 1,
      publishedRevision: 2,
      at: '2026-01-01',
    };
    // The first message holds the whole text, so this quotation raises no caution.
    const { id } = await publish({ source: source(whole) }, { userMessage: whole });
    const { sourceRevision } = read(id);
    changeRoomRecord(...AT, id, 1, (card) => ({ ...card, lastResolution }));
    // The default excerpt is the second line of what the card holds. The finding changes, while
    // the longer excerpt, the source revision and the receipt stay.
    await publish({ finding: 'It was for the shop.' });
    expect(read(id)).toMatchObject({
      finding: 'It was for the shop.',
      source: { excerpt: whole },
      sourceRevision,
      lastResolution,
      cautions: [],
    });
    // "Flour, 4 dollars" is not contained in "Flour, 40 dollars", so it counts as a new source. It
    // replaces the excerpt and the receipt goes.
    await publish({ source: source('Flour, 4 dollars') });
    expect(read(id).source).toMatchObject({ excerpt: 'Flour, 4 dollars' });
    expect(read(id).lastResolution).toBeUndefined();
  });

  it('gives an item a new card when its old one is of an earlier session', async () => {
    const old = addCard(...AT, { sessionId: 'earlier', sourceItemId: 'receipt-7', status: 'completed' });
    const { id } = await publish();
    // The old card has the same source item but is not reused, and the list leaves it out because
    // of its session.
    expect([id === old, listRoomRecords(...AT).length]).toEqual([false, 1]);
  });

  // Gives the state of the import, the card's status beforehand and what the card must show after
  // publishing again.
  it.each([
    ['submitting', 'sending', { status: 'sending' }],
    ['outcome_unknown', 'unconfirmed', { status: 'unconfirmed', error: 'No answer' }],
    ['confirmed', 'completed', { status: 'completed', receipt: 'P-1' }],
  ] as const)('never forgets an import that is %s', async (state, status, expected) => {
    const action = importOf(state, {
      error: 'No answer',
      providerReference: { purchaseId: 'P-1', docNumber: null },
    });
    const expense = { workType: 'expense_candidate', expenseCandidate: candidateOf({ action }) } as const;
    // The stored source revision differs from that of the published receipt, so publishing again
    // counts as a change of the source.
    const id = addCard(...AT, { ...expense, status, sourceItemId: 'receipt-7', sourceRevision: 'old' });
    const again = () => publish({ expenseCandidate: candidateOf() });

    // Another work type would drop the expense and its import with it, so the call is rejected.
    await expect(publish({ workType: 'action' })).rejects.toThrow();
    await again();
    // The import survives the new content, and the card notes from which source revision it has
    // moved away.
    expect(read(id)).toMatchObject({
      ...expected,
      expenseCandidate: { action, sourceChangedAfterImport: { fromSourceRevision: 'old' } },
    });
    // The second time, the tool answers with an error instead of saving.
    expect((await again()).error).toContain('Not saved');
  });
});
