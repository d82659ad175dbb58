/*
 * Checks that an expense read against one QuickBooks company is never posted with that company's
 * ids into another. The tests share one `books` and one `company` object: a switch of company
 * changes both in place and signs the same connection in again. Cards are then driven through the
 * real routers, the reading queue and the approval, with scripted model answers, and
 * `books.Purchase` shows what was posted. The last test leaves the cards aside and sends tool
 * calls straight to the dispatcher.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge, QUICKBOOKS_REALM_ID, storeConnectionCredential } from '#main/connections/index.ts';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { dispatchMcpToolCall } from '#main/engine/outward/dispatchMcpToolCall.ts';
import { getRoomRecord, listRoomRecords } from '#main/rooms/cards/index.ts';
import { askRoom, requestReaches, useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { roomTools } from '#main/rooms/roomTools.ts';
import { jobsRouter } from '#main/router/jobs.ts';
import { programsRouter } from '#main/router/programs/index.ts';
import { solutionPacksRouter } from '#main/router/solutionPacks.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { connectQuickbooks, QUICKBOOKS_CONNECTION } from '#tests/support/standIns/connectQuickbooks.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { accountsForChoices, cachedAccounts } from '../books/accountCache.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { submitExpenseResolution } from '../cases/admission.ts';
import { cardAtRest, importIs, reading } from '../cases/reading.fixture.ts';
import { registerRoomCaseRefill } from '../cases/refill.ts';
import { resumeRoomCases } from '../cases/roomQuickBooks.ts';
import { approveExpenseAction } from './approve.ts';
import { OTHER_COMPANY } from './company.ts';

useTestDatabase();
// A room's job starts with a verified account, and asks the model too.
const { models } = useRoomRuns({ answer: () => [readingThere] });
const quickbooks = await useBooks();
const { books, company } = quickbooks;

const workspaceId = 'default';
const programs = programsRouter.createCaller({});
// Registering returns the function that undoes it, which is handed on to run when the test ends.
beforeEach(() => onTestFinished(registerRoomCaseRefill()));

/** The same connection, in books where the first company's ids exist and mean other things. */
async function signInToAnotherCompany(name = company.name) {
  // A copy, because the shared object is overwritten below and has to be put back for the next
  // test.
  const first = { ...company };
  onTestFinished(async () => {
    Object.assign(company, first);
    await mcpBridge.disconnectAll();
  });
  Object.assign(company, { realmId: '9130', name });
  // The old ids now name other accounts: 41 is Payroll Card and 15 is Travel, while Mastercard and
  // Office Supplies are found under 62 and 63. An id carried over would therefore hit a real but
  // wrong account instead of failing.
  books.Account = [
    { Id: '41', Name: 'Payroll Card', AccountType: 'Credit Card', Classification: 'Liability' },
    { Id: '15', Name: 'Travel', AccountType: 'Expense', Classification: 'Expense' },
    { Id: '62', Name: 'Mastercard', AccountType: 'Credit Card', Classification: 'Liability' },
    { Id: '63', Name: 'Office Supplies', AccountType: 'Expense', Classification: 'Expense' },
  ];
  // Drops the open connections before signing in, so that nothing goes on talking for the former
  // company.
  await mcpBridge.disconnectAll();
  await connectQuickbooks(workspaceId, quickbooks.signedIn());
}
/**
 * The default model answer, with the ids of the second company. It may be declared after
 * `useRoomRuns` because the arrow function there reads it only when called.
 */
const readingThere = reading({ paymentAccountId: '62', categoryAccountId: '63' });

function cardIn(programId: string, id: string) {
  const card = () => getRoomRecord(workspaceId, programId, id).result;
  return {
    card,
    // Reads the revision afresh at each call. A card that has been written since is refused at its
    // old revision, so a stored value would not last through a test.
    seen: () => ({ workspaceId, programId, id, revision: card().revision }),
    reaches: (state: string) => cardAtRest(programId, id, importIs(state)),
  };
}

it.each(['preparing', 'approving'])(
  'refuses %s for another company of the same name, and posts once the card is read again',
  async (step) => {
    const room = await addAccountingRoom();
    const lastResolution = { runId: 'r', requestId: 'q', acceptedRevision: 1, publishedRevision: 1, at: '' };
    const { seen, reaches } = cardIn('accounts', addExpense(room, {}, { lastResolution }));
    // With the queue on, the refusal ends in "It is being read again."; with it off, the owner
    // would be told to choose Resolve.
    await programs.setRoomQueueProcessing({ ...room, enabled: true });
    // For 'approving' the action is prepared in the first company, so the switch falls between the
    // two steps.
    if (step !== 'preparing') await programs.prepareExpenseAction(seen());

    await signInToAnotherCompany();
    const act = step === 'preparing' ? programs.prepareExpenseAction : programs.approveExpenseAction;
    await expect(act(seen())).rejects.toThrow('so nothing was posted. It is being read again.');
    await reaches('pending_approval');
    // The new reading has led to a new question for the owner, but nothing has been posted without
    // an answer.
    expect(books.Purchase).toEqual([]);
    await programs.approveExpenseAction(seen());
    await reaches('confirmed');
    expect(books.Purchase).toMatchObject([{ AccountRef: { value: '62' } }]);
  },
);

it('sends nothing when the company changes between the approval and its run', async () => {
  const id = addExpense(await addAccountingRoom());
  const { seen } = cardIn('accounts', id);
  await programs.prepareExpenseAction(seen());
  await approveExpenseAction(workspaceId, 'accounts', id, seen().revision);
  // Changes just the stored company id, after the approval and without signing in again, so the
  // run itself has to notice the difference.
  storeConnectionCredential(QUICKBOOKS_CONNECTION, QUICKBOOKS_REALM_ID, '9130');
  const { expenseCandidate } = await cardAtRest('accounts', id, (it) => it.status !== 'sending');
  expect(books.Purchase).toEqual([]);
  // The refused import has moved to the prior actions with its error, and the account id has been
  // cleared from the card.
  expect(expenseCandidate).toMatchObject({
    sourceAccountRef: null,
    priorActions: [{ error: OTHER_COMPANY }],
  });
});

it("carries neither the owner's pick nor the cached accounts into another company", async () => {
  const room = await addAccountingRoom();
  const id = addExpense(room, {}, { values: { payment_account: 'Mastercard' } });
  // Fills the cache from the first company; the wait makes sure there is something to lose before
  // the switch.
  accountsForChoices(workspaceId, QUICKBOOKS_CONNECTION);
  await vi.waitFor(() => expect(cachedAccounts(QUICKBOOKS_CONNECTION)).not.toBeNull(), 10_000);
  await signInToAnotherCompany();
  // The connection id is the same as before, so this shows that the cache depends on the company
  // too.
  expect(cachedAccounts(QUICKBOOKS_CONNECTION)).toBeNull();

  submitExpenseResolution({ ...room, id }, 1, crypto.randomUUID());
  const { expenseCandidate } = await cardIn('accounts', id).reaches('pending_approval');
  expect(expenseCandidate?.sourceAccountRef).toEqual({ id: '62', name: 'Mastercard' });
});

it('names the new company in what the owner is to approve', async () => {
  const room = await addAccountingRoom();
  const id = addExpense(room);
  const { card, seen, reaches } = cardIn('accounts', id);
  await signInToAnotherCompany('Alder Glass');
  // Clears the refs of the first company, which writes the card. The submission below therefore
  // takes the revision anew.
  await resumeRoomCases(workspaceId, 'accounts');
  expect(card().expenseCandidate?.sourceAccountRef).toBeNull();
  submitExpenseResolution({ ...room, id }, seen().revision, crypto.randomUUID());
  const { expenseCandidate } = await reaches('pending_approval');
  expect(expenseCandidate?.action?.destinationCompanyLabel).toBe('Alder Glass');
});

it('posts a receipt from the ready-made accountant, which has no setup', async () => {
  const room = { workspaceId, programId: 'quickbooks' };
  await solutionPacksRouter.createCaller({}).install({ workspaceId, packId: 'quickbooks-accountant' });
  await programs.getRoomSession(room);
  // There is one account to choose from, so nobody is asked.
  await vi.waitFor(async () => {
    const { boundLive } = await programs.roomQuickBooksStatus(room);
    expect(boundLive).toBe(true);
  }, 45_000);

  // The model's tool call has to reach the real implementation, so the tool is made available
  // before the replies are queued.
  useTool(roomTools.find(({ name }) => name === 'publish_room_result')!);
  const excerpt = "O'Brien Paper, $42.10";
  const input = {
    source: { kind: 'provided', reference: 'receipt', excerpt },
    title: 'Paper',
    finding: 'A receipt.',
    expenseCandidate: { vendor: "O'Brien Paper", status: 'missing_info' },
  };
  // Replies are used in order: first the tool call that publishes the card, then the text that
  // ends the turn.
  models.reply({ calls: [{ name: 'publish_room_result', input }] });
  models.reply('It is on the wall.');
  await requestReaches(room, askRoom(room, `Log this: ${excerpt}`));
  const [published] = listRoomRecords(workspaceId, 'quickbooks');
  // The published input names no company; the id has been added on the way to the card.
  expect(published?.result.expenseCandidate?.companyId).toBe(company.realmId);

  const { seen, reaches } = cardIn('quickbooks', published!.row.id);
  // Queued before processing is switched on, since the reading may start at once and would
  // otherwise get the default answer with ids 62 and 63.
  models.reply(reading());
  await programs.setRoomQueueProcessing({ ...room, enabled: true });
  const { expenseCandidate } = await reaches('pending_approval');
  expect(expenseCandidate?.action?.destinationCompanyLabel).toBe('Birch Roofing');
  await programs.approveExpenseAction(seen());
  await reaches('confirmed');
  expect(books.Purchase).toMatchObject([{ TotalAmt: 42.1, AccountRef: { value: '41' } }]);

  // What posts a purchase is neither a workflow that the owner could start again, nor a search of the room's.
  const machinery = await programs.machinery(room);
  const names = (await jobsRouter.createCaller({}).list({ workspaceId })).map(({ name }) => name);
  expect(names).toContain('Log an Expense');
  expect(JSON.stringify([machinery, names])).not.toContain('QuickBooks import');
  const { moments } = await programs.roomMoments(room);
  expect(moments.map(({ type }) => type)).not.toContain('scan_result');
});

it('lets an agent post only to the accounts that its owner has read the names of', async () => {
  const purchase = (source: object, category: object) => ({
    AccountRef: source,
    PaymentType: 'CreditCard',
    Line: [
      {
        Amount: 12.5,
        DetailType: 'AccountBasedExpenseLineDetail',
        AccountBasedExpenseLineDetail: { AccountRef: category },
      },
    ],
  });
  // Passing `options` replaces the default as a whole. A call with just an `inputGate` is thus not
  // approved beforehand and has to ask.
  const post = (body: object, options: object = { approved: true }) =>
    dispatchMcpToolCall(
      QUICKBOOKS_CONNECTION,
      'create_purchase',
      { params: { purchase: body } },
      { workspaceId, trace: [], emit: () => {}, inputGate: {} as InputGates, ...options },
    );
  // Ids of the first company with the names they had there. In the second company 41 is Payroll
  // Card, so id and name disagree.
  const remembered = purchase({ value: '41', name: 'Mastercard' }, { value: '15', name: 'Office Supplies' });
  await signInToAnotherCompany();
  // The second body has ids that exist here but no names, and is refused before dispatch just like
  // the mismatch.
  for (const wrong of [remembered, purchase({ value: '62' }, { value: '63' })])
    expect(await post(wrong)).toMatchObject({ ok: false, dispatchPhase: 'not_dispatched' });
  expect(books.Purchase).toEqual([]);
  const there = purchase({ value: '62', name: 'Mastercard' }, { value: '63', name: 'Office Supplies' });
  expect(await post(there)).toMatchObject({ ok: true });

  // The owner changes the company while the question waits for them. Its accounts may well have the same names.
  const inputGate: Partial<InputGates> = {
    openDurableChatGate() {},
    async resolveInputGate() {
      // The company changes after the question is asked and before the approval comes back, so a
      // check made before asking would not be enough.
      storeConnectionCredential(QUICKBOOKS_CONNECTION, QUICKBOOKS_REALM_ID, '9131');
      return { resolved: true, answer: JSON.stringify({ action: 'approve' }) };
    },
  };
  expect(await post(there, { inputGate })).toMatchObject({
    error: expect.stringContaining('another QuickBooks company'),
  });
  // The one purchase is that of the approved call above; the late approval has added none.
  expect(books.Purchase).toHaveLength(1);
});
