/*
 * Drives expense cases from admission to a prepared import, against a test database and scripted
 * model replies. A test puts cards into the room that is made anew before it, then lets the queue
 * switch, an event or a direct call admit them. Runs go on in later turns, so the tests wait until
 * a card has no open run and has reached the expected state. Replies are queued before the step
 * that makes the model read. The last tests call the preparation directly and need no model.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getAppSetting, getDb, programSourceBindings, upsertSetting } from '#main/db/index.ts';
import { keepHeldWork } from '#main/engine/index.ts';
import { eventBus, holdOf, releaseEndedHolds, setProgramFlag } from '#main/lib/index.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addAgent, addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { editRoomRecord, getRoomRecord } from '#main/rooms/cards/index.ts';
import { listProgramRoomRequests, openCardRun } from '#main/rooms/requests/index.ts';
import { findRoomBackgroundBlocker } from '#main/rooms/requests/roomQueue.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { importOf } from '#shared/expenses/expense.fixture.ts';
import { REASSIGN } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { QUICKBOOKS_CONNECTION } from '#tests/support/standIns/connectQuickbooks.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { prepareExpenseAction } from '../posting/prepare.ts';
import { startExpenseWork } from '../startExpenses.ts';
import { runsOfCard } from './admission.ts';
import { reassignRoomCaseOwner, retryRoomCase } from './ownerActions.ts';
import { startQuestionChoicesRefresh } from './questionRefresh.ts';
import { cardAtRest, importIs, reading } from './reading.fixture.ts';
import {
  recoverVerifiedRoomConnectionCases,
  refillRoomCases,
  registerRoomCaseRefill,
  switchRoomCaseQueue,
} from './refill.ts';
import {
  expenseRoomQuickBooksStatus,
  healRoomQuickBooks,
  selectExpenseRoomQuickBooks,
} from './roomQuickBooks.ts';

useTestDatabase();
const { models } = useRoomRuns();
await useBooks();

const ROOM = ['default', 'accounts'] as const;
let room: Awaited<ReturnType<typeof addAccountingRoom>>;
beforeEach(async () => {
  room = await addAccountingRoom();
  onTestFinished(startExpenseWork());
});

/**
 * Reads the record anew at each call, so an assertion sees the latest revision and blocker rather
 * than those at creation.
 */
const card = (id: string) => getRoomRecord(...ROOM, id).result;
const prepared = (id: string) => cardAtRest('accounts', id, importIs('pending_approval'));
/**
 * The update has no where clause, so each stored binding gets this connection and label. It also
 * announces nothing, which lets a test change the binding without waking the queue.
 */
const bind = (connectionId: string, identityLabel: string) =>
  getDb().update(programSourceBindings).set({ connectionId, configJson: { identityLabel } }).run();

it('reads a card once its question is answered, even when that happens during a refill', async () => {
  switchRoomCaseQueue(...ROOM, true);
  const asking = addExpense(room, {}, { missing: [{ key: 'why', label: 'What for?' }] });
  const leaderless = addExpense(room, { amount: 5 }, { ownerAgentId: addAgent('gone') });
  // One reply is enough here: the card without a lead is blocked before the model is asked about
  // it.
  models.reply(reading());
  // The refill passes the first card over, and then writes on the second.
  const answer = ({ itemId }: { itemId: string }) => {
    // The second card changes again later, when it gets a new lead. The revision check keeps the
    // answer to one write, as the edit is made against revision 1.
    if (itemId === leaderless && card(asking).revision === 1)
      editRoomRecord(...ROOM, asking, 1, { draft: '', values: { why: 'Paper' }, reviewed: false });
  };
  eventBus.on('program.room.work_changed', answer);
  onTestFinished(() => eventBus.off('program.room.work_changed', answer));
  // The refill runs in a later turn. The answer given during it has to bring one more refill, or
  // the first card would stay unread.
  eventBus.emit({ type: 'program.room.work_changed', ...room, itemId: asking });
  await prepared(asking);
  // The refill comes first in the array, so a needless second admission would show in the count of
  // runs after it.
  expect([refillRoomCases(...ROOM), runsOfCard('default', asking).length]).toEqual([0, 1]);

  // Writing this blocker has raised the card from revision 1 to 2, the number that both
  // reassignments below pass. The refused one throws before it writes, so 2 still holds for the
  // next.
  expect(card(leaderless).resolutionBlocker?.nextAction).toBe(REASSIGN);
  expect(() => reassignRoomCaseOwner(...ROOM, leaderless, 2, 'gone')).toThrow('Choose an active teammate');
  models.reply(reading({ amount: 5 }));
  reassignRoomCaseOwner(...ROOM, leaderless, 2, 'penny');
  await prepared(leaderless);
});

it('tries a failed case again only when asked, also with the queue off', async () => {
  const id = addExpense(room);
  expect(() => retryRoomCase(...ROOM, id, 1)).toThrow('has not adopted');
  models.reply('No idea');
  switchRoomCaseQueue(...ROOM, true);
  // Switching the queue on has admitted the first ready card before it returned, so a case is
  // already open here.
  expect(() => retryRoomCase(...ROOM, id, 1)).toThrow('already has an open or completed case');
  const { revision } = await cardAtRest('accounts', id, (it) => it.resolutionBlocker);
  // A plain refill takes only cards without a blocker, so the failed one stays where it is until
  // the owner asks.
  expect(refillRoomCases(...ROOM)).toBe(0);
  switchRoomCaseQueue(...ROOM, false);
  models.reply(reading());
  // The retry needs a room that has adopted the queue, not one whose queue is switched on. It must
  // name the revision that the failure left behind.
  retryRoomCase(...ROOM, id, revision);
  await prepared(id);
  expect(runsOfCard('default', id)).toHaveLength(2);
});

it('gives a case to an agent when cards are not read in one call', async () => {
  setProgramFlag('default', 'programs.expenseSingleCallResolver', false);
  const id = addExpense(room);
  models.reply('I could not.');
  switchRoomCaseQueue(...ROOM, true);
  await cardAtRest('accounts', id, (it) => it.resolutionBlocker?.retryRequired);
  // With the flag off, the card goes to the model as an agent's task, recognised here by the
  // wording of its objective.
  expect(JSON.stringify(models.requests[0])).toContain('Resolve this one expense card.');
  expect(runsOfCard('default', id)).toHaveLength(1);
});

it('moves a room off a lost connection, but only into the same books, and its cases go on', async () => {
  switchRoomCaseQueue(...ROOM, true);
  bind('lost', 'Another company');
  const held = addExpense(room);
  const resolutionBlocker = { kind: 'connection', explanation: '', nextAction: '' } as const;
  const blocked = addExpense(room, { amount: 5 }, { resolutionBlocker });
  // Two cards are there, but one carries a blocker, so the plain refill admits just the other.
  expect(refillRoomCases(...ROOM)).toBe(1);
  // The label of the binding differs from the company of the live connection, so the room is not
  // moved by itself.
  expect(await healRoomQuickBooks(...ROOM)).toBe('needs_choice');
  expect(expenseRoomQuickBooksStatus(...ROOM)).toMatchObject({ boundConnectionId: 'lost', boundLive: false });
  // The admitted case keeps its place in the queue while its connection is gone, rather than
  // failing.
  expect(openCardRun('default', held)?.status).toBe('queued');
  // It may wait for days, and must not hold up the checks of other rooms.
  expect(findRoomBackgroundBlocker('default')).toBeUndefined();

  // The same lost connection now carries the label of the connected books, and that match is what
  // permits the move.
  bind('lost', 'Birch Roofing');
  // The room's job starts with the verified account, and asks the model too.
  for (const amount of [1, 2, 3, 4, 5, 6]) models.reply(reading({ amount }));
  // Rebinding must both wake the queued case and admit the blocked card. The replies differ in
  // amount, so that neither card is taken for a duplicate of the other.
  expect(await healRoomQuickBooks(...ROOM)).toBe('rebound');
  await Promise.all([prepared(held), prepared(blocked)]);
  // The binding now points to a live connection, so a second call has nothing to move.
  expect(await healRoomQuickBooks(...ROOM)).toBe('live');
});

it('goes on with a case that was held, though nothing else moves the queue', async () => {
  switchRoomCaseQueue(...ROOM, true);
  bind('lost', 'Birch Roofing');
  const id = addExpense(room);
  // The card is admitted, but its run stays queued because the bound connection is not there.
  expect(refillRoomCases(...ROOM)).toBe(1);
  bind(QUICKBOOKS_CONNECTION, 'Birch Roofing');
  models.reply(reading());
  // No card is left to admit, hence 0. The call still matters: each refill first looks for a
  // queued case that may now start, and tells the engine to go on.
  expect(refillRoomCases(...ROOM)).toBe(0);
  await prepared(id);
});

it("takes no account of one company into another's books", async () => {
  const id = addExpense(room, { companyId: 'another', action: importOf('pending_approval') });
  bind('lost', 'Another company');
  await selectExpenseRoomQuickBooks(...ROOM, QUICKBOOKS_CONNECTION);
  // Vendor and account ids, and an action built from them, have meaning only within one company's
  // books, so all of them are dropped with the change.
  expect(card(id).expenseCandidate).toMatchObject({
    action: null,
    vendorRef: null,
    sourceAccountRef: null,
    categoryAccountRef: null,
  });
});

it('takes up a blocked card when its connection comes up again', async () => {
  switchRoomCaseQueue(...ROOM, true);
  const id = addExpense(
    room,
    {},
    { resolutionBlocker: { kind: 'connection', explanation: '', nextAction: '' } },
  );
  models.reply(reading());
  // The blocker would keep the card out of a plain refill. This event has to lead to the recovery
  // that takes blocked cards too.
  eventBus.emit({ type: 'connection.connected', connectionId: QUICKBOOKS_CONNECTION, toolCount: 1 });
  await prepared(id);
  expect(listProgramRoomRequests(...ROOM).at(-1)).toMatchObject({ target: { id }, unasked: true });
});

it('keeps why a receipt was not read, and reads it when the budget or the provider is back', async () => {
  // The budget is tiny but not yet used, so the first reading still goes through, and its cost
  // uses the budget up for the second.
  upsertSetting('default', 'monthly_budget_usd', '0.000001');
  switchRoomCaseQueue(...ROOM, true);
  onTestFinished(keepHeldWork());
  models.reply(reading({ amount: 5 }));
  const paid = addExpense(room, { amount: 5 });
  refillRoomCases(...ROOM);
  await prepared(paid);
  const id = addExpense(room);
  refillRoomCases(...ROOM);
  const { resolutionBlocker } = await cardAtRest('accounts', id, (it) => it.resolutionBlocker);
  expect(resolutionBlocker).toMatchObject({
    kind: 'transient_read',
    explanation: expect.stringContaining('the monthly budget is used up'),
  });
  // The hold is kept apart from the blocker on the card. While it lasts, the recovery passes the
  // card over, even though its kind of blocker would qualify.
  expect(holdOf({ kind: 'room_card', workId: id })).toMatchObject({ cause: 'budget' });
  releaseEndedHolds();
  expect(openCardRun('default', id)).toBeUndefined();

  models.reply(reading());
  upsertSetting('default', 'monthly_budget_usd', '100');
  // With the budget raised, the hold ends, and its release brings a refill that includes blocked
  // cards.
  releaseEndedHolds();
  await prepared(id);
  // One run is the attempt that the budget stopped, the other the reading after the release.
  expect(runsOfCard('default', id)).toHaveLength(2);
});

it.each<[string, () => unknown]>([
  [
    'Tavrin ends meanwhile',
    () => {
      // The waiting turns are shared by the whole module, so ending this second registration also
      // drops those of the first. The event then starts over from the cards still ready.
      const quit = registerRoomCaseRefill();
      quit();
      eventBus.emit({ type: 'connection.connected', connectionId: QUICKBOOKS_CONNECTION, toolCount: 1 });
    },
  ],
  [
    'the queue is switched off and on meanwhile',
    async () => {
      switchRoomCaseQueue(...ROOM, false);
      // The waiting turn was scheduled earlier and so runs first. It finds the queue off and
      // leaves its cards in the row, which tells the next refill to include blocked ones.
      await nextTurn();
      switchRoomCaseQueue(...ROOM, true);
    },
  ],
])(
  'takes up many blocked cards without holding up all else, and each once, though %s',
  async (_, interrupt) => {
    switchRoomCaseQueue(...ROOM, true);
    // Different amounts keep the four cards from being settled as duplicates of each other.
    const amounts = [1, 2, 3, 4];
    const ids = amounts.map((amount) =>
      addExpense(
        room,
        { amount },
        { resolutionBlocker: { kind: 'connection', explanation: '', nextAction: '' } },
      ),
    );
    for (const amount of amounts) models.reply(reading({ amount }));
    recoverVerifiedRoomConnectionCases(...ROOM);
    // The first card is admitted within the call and the other three each in a later turn, so
    // exactly one run is open now.
    expect(ids.filter((id) => openCardRun('default', id))).toHaveLength(1);
    await interrupt();
    await Promise.all(ids.map(prepared));
    expect(ids.map((id) => runsOfCard('default', id).length)).toEqual([1, 1, 1, 1]);
  },
);

it('asks again for choices in every workspace, once', async () => {
  const other = addRoom({ workspaceId: 'second', agentId: 'olga' });
  upsertSetting('second', 'default_model', 'claude-sonnet-4-6');
  const missing = [{ key: 'van', label: 'Which van?' }];
  const ids = [room, other].map(({ workspaceId, programId }) => {
    // This card's question is marked open, meaning that it needs no choices. It must be left out,
    // or the count below would be 2 instead of 1.
    addCard(workspaceId, programId, { missing: [{ ...missing[0]!, open: true }] });
    return [workspaceId, addCard(workspaceId, programId, { missing })] as const;
  });
  // Each workspace is started twice. The first timer does its whole pass and stores the setting
  // before the second one fires, finds it and returns.
  for (const [workspaceId] of [...ids, ...ids]) startQuestionChoicesRefresh(workspaceId, 0);
  await vi.waitFor(() => {
    for (const [workspaceId, id] of ids) {
      expect(getAppSetting(`rooms.questionChoicesRefresh:${workspaceId}`)).toContain('"queued":1,"failed":0');
      expect(runsOfCard(workspaceId, id)).toHaveLength(1);
    }
  });
});

const numbered = (number: string): Partial<RoomResult> => ({
  source: { kind: 'provided', reference: number, label: '', excerpt: `Receipt #${number}` },
});
const posted = {
  action: importOf('confirmed', { providerReference: { purchaseId: '145', docNumber: null } }),
};
/**
 * The state of an action goes first, then a completed card counts as closed, then comes the reason
 * for a suspected duplicate. A completed card without an action thus gives closed, even if it also
 * names a duplicate.
 */
const fate = ({ status, expenseCandidate: entry }: RoomResult) =>
  entry?.action?.state ?? (status === 'completed' ? 'closed' : (entry?.possibleDuplicateOf ?? 'open'));

// Each row gives the earlier card's candidate and fields, whether the preparation is automatic,
// and the fates of the new card and the earlier one, in that order. The new card is always number
// A-1001 with the default content. In the first row a-1001 differs only in case, so the untouched
// earlier card is closed and the new one goes on.
it.each([
  ['an untouched card of the same receipt', {}, numbered('a-1001'), false, ['pending_approval', 'closed']],
  [
    "last month's bill for the same account",
    { amount: 81.2, transactionDate: '2026-02-02' },
    numbered('A-1001'),
    false,
    ['pending_approval', `"O'Brien Paper", already in this room`],
  ],
  [
    "another vendor's of the same number",
    { amount: 1, vendor: 'Harbor Fuel', vendorRef: null },
    numbered('A-1001'),
    false,
    ['pending_approval', `"O'Brien Paper", already in this room`],
  ],
  ['one of the same content', {}, {}, false, ['pending_approval', `"O'Brien Paper", already in this room`]],
  [
    'the invoice of the same purchase',
    {},
    numbered('A-1002'),
    false,
    ['pending_approval', `"O'Brien Paper", already in this room`],
  ],
  ['another purchase', { amount: 1 }, numbered('A-1002'), false, ['pending_approval', 'open']],
  [
    'an answered one',
    {},
    { values: { why: 'Paper' } },
    false,
    [`"O'Brien Paper", already in this room`, 'open'],
  ],
  ['a skipped one', {}, { values: { why: 'x' }, status: 'completed' }, false, ['pending_approval', 'closed']],
  [
    'a posted one',
    posted,
    numbered('A-1001'),
    false,
    [expect.stringMatching(/^Purchase 145 in/), 'confirmed'],
  ],
  ['a posted one, after a reading', posted, numbered('A-1001'), true, ['closed', 'confirmed']],
  [
    'the posted bill of another month, after a reading',
    { ...posted, amount: 81.2 },
    numbered('A-1001'),
    true,
    [expect.stringMatching(/^Purchase 145 in/), 'confirmed'],
  ],
] as const)('settles a receipt against %s', (_, candidate, fields, automatic, fates) => {
  // The earlier card has to exist before the new one is prepared, since the preparation compares
  // the new one with what the room holds.
  const twin = addExpense(room, candidate, fields);
  const id = addExpense(room, {}, numbered('A-1001'));
  prepareExpenseAction(...ROOM, id, 1, { automatic });
  expect([id, twin].map((it) => fate(card(it)))).toEqual(fates);
});

// A shared number alone stops being a reason to ask, but a bill that also repeats an amount and
// date is still caught.
it('asks no more about the number of an account once the owner has told two of its bills apart', () => {
  const bill = (amount: number, transactionDate: string, told = {}) =>
    addExpense(room, { ...posted, amount, transactionDate, ...told }, numbered('88112233'));
  bill(81.2, '2026-01-02');
  // This clearance is the owner's word that the two bills with the same number are different
  // purchases.
  bill(96.75, '2026-02-02', { duplicateReview: { clearedAt: '2026-02-03', clearedBy: 'local_user' } });
  // The bill of 90 is new in amount and date. The one of 81.2 repeats January's bill in both, so
  // only the first may go on to approval.
  const [march, again] = [90, 81.2].map((amount) =>
    addExpense(
      room,
      { amount, transactionDate: amount === 90 ? '2026-03-02' : '2026-01-02' },
      numbered('88112233'),
    ),
  );
  prepareExpenseAction(...ROOM, march!, 1);
  prepareExpenseAction(...ROOM, again!, 1);
  expect([march, again].map((it) => fate(card(it!)))).toEqual([
    'pending_approval',
    expect.stringMatching(/^Purchase 145 in/),
  ]);
});
