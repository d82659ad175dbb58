import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  connections,
  getDb,
  programRoomActionDecisions,
  programRoomRequests,
  programRoomSetupBindings,
  workflowRuns,
} from '#main/db/index.ts';
import { readRun, writeRun } from '#main/engine/index.ts';
import { acknowledgeRoomRecord, getRoomRecord, takeUpRoomRecord } from '#main/rooms/cards/index.ts';
import { listProgramRoomRequests, openCardRun } from '#main/rooms/requests/index.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { importOf } from '#shared/expenses/expense.fixture.ts';
import { docNumberOf, type ExpenseActionState, type ExpenseCandidate } from '#shared/expenses/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { QUICKBOOKS_CONNECTION } from '#tests/support/standIns/connectQuickbooks.ts';
import { quickbooksFault } from '#tests/support/standIns/quickbooksStandIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { approveExpenseAction } from './approve.ts';
import {
  clearExpenseDuplicateFlag,
  prepareExpenseAction,
  startNewExpenseImport,
  withdrawUnapprovedExpenseAction,
} from './prepare.ts';
import { checkExpenseStatus, markExpenseNotPosted, SETTLING_MS } from './settle.ts';
import { reconcileStuckExpenseSubmissions } from './stoppedCommits.ts';

useTestDatabase();
useRoomRuns();
const quickbooks = await useBooks();
const { books } = quickbooks;

/**
 * Counts requests, not saved rows, so a write that was sent twice or refused shows up as well.
 */
const posts = (what = 'purchase') => quickbooks.requests.filter(({ path }) => path.endsWith(`/${what}`));

async function expense(candidate: Partial<ExpenseCandidate> = {}, fields: Partial<RoomResult> = {}) {
  const room = await addAccountingRoom();
  const at = [room.workspaceId, room.programId, addExpense(room, candidate, fields)] as const;
  const card = () => getRoomRecord(...at).result;
  // Read from the database at each call. Keep the value in a variable to compare an earlier action
  // with a later one.
  const action = () => card().expenseCandidate!.action!;
  // The arguments that the owner's steps take, with the revision as it is now. Spread it directly
  // into the call, because a kept copy goes stale once the card is written.
  const seen = () => [...at, card().revision] as const;
  return {
    room,
    at,
    card,
    action,
    seen,
    // Preparing writes the card, so `seen` is asked again for the approval. This is not an async
    // function: the preparation is finished when the promise is returned, and its refusals are
    // thrown at once.
    approve() {
      prepareExpenseAction(...seen());
      return approveExpenseAction(...seen());
    },
    // The card gets its outcome before the run has ended. Waiting for both keeps the next step
    // from being refused because a run is still open.
    reaches: (state: ExpenseActionState) =>
      vi.waitFor(() => {
        expect(action().state).toBe(state);
        expect(openCardRun(at[0], at[2])).toBeUndefined();
      }, 15_000),
  };
}

// In floating point 0.1 + 0.2 is 0.30000000000000004, so the sum carries binary noise, yet the
// posted body must read 19.99 in both the line and the total.
it('posts what was approved to the cent, once, however often the button is pressed', async () => {
  const { room, card, action, seen, reaches } = await expense({ amount: 0.1 + 0.2 + 19.69 });
  // A second preparation without a change must return the same action, including its id, time and
  // DocNumber.
  const first = prepareExpenseAction(...seen()).expenseCandidate?.action;
  prepareExpenseAction(...seen());
  expect(action()).toEqual(first);
  expect(first?.destinationCompanyLabel).toBe('Birch Roofing');

  // Taken once, so both presses name the same revision, as a double click would. Calling `seen`
  // for each could hide the conflict.
  const pressed = seen();
  const presses = await Promise.allSettled([1, 2].map(() => approveExpenseAction(...pressed)));
  // Which of the two comes first is open.
  expect(presses.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  // Once an approval went through, the purchase may be on its way, so the import can be neither
  // prepared anew nor withdrawn.
  expect(() => prepareExpenseAction(...seen())).toThrow('already submitting');
  expect(() => withdrawUnapprovedExpenseAction(...seen())).toThrow('may have reached QuickBooks');
  await reaches('confirmed');

  // Compares the body with the action from the first preparation, DocNumber included: nothing may
  // be altered between what the owner saw and what was sent.
  expect(posts().map(({ body }) => JSON.parse(body))).toEqual([first?.payload.purchase]);
  expect(posts()[0]?.body).toMatch(/"Amount":19\.99,.*"TotalAmt":19\.99,/);
  expect(card()).toMatchObject({ status: 'completed', receipt: books.Purchase[0]?.Id });
  // The approval holds for one purchase and is marked as used.
  expect(getDb().select().from(programRoomActionDecisions).get()?.consumedAt).not.toBeNull();
  expect(listProgramRoomRequests(room.workspaceId, room.programId)).toMatchObject([{ state: 'completed' }]);

  // A confirmed card can start over. The new import has a new id and therefore another DocNumber,
  // which keeps the two purchases apart in the books.
  startNewExpenseImport(...seen());
  expect(getRoomRecord(room.workspaceId, room.programId, seen()[2]).row.state).not.toBe('archived');
  prepareExpenseAction(...seen());
  expect(docNumberOf(action())).not.toBe(docNumberOf(first!));

  withdrawUnapprovedExpenseAction(...seen());
  await acknowledgeRoomRecord(...seen());
  expect(() => takeUpRoomRecord(...seen())).toThrow('finished');
});

// Each row breaks one condition of a card that could otherwise be imported, and the message shows
// which check stopped it. The second row also fixes the order of the names, which follows
// REQUIRED_FIELDS.
it.each<[Partial<ExpenseCandidate>, Partial<RoomResult>, string]>([
  [{}, { missing: [{ key: 'why', label: 'Why?' }] }, 'Answer the remaining expense question'],
  [{ amount: null, paymentType: null }, {}, 'Missing required field(s) for import: amount, paymentType.'],
  [{ status: 'possible_duplicate', possibleDuplicateOf: 'R-7' }, {}, 'possible duplicate of R-7. Confirm'],
  [{ vendorRef: null }, { vendorCreationRequested: true }, 'vendor record has not been resolved'],
  [{}, { status: 'deferred' }, 'This card is closed.'],
])('prepares nothing for %j %j', async (candidate, fields, refusal) => {
  const { seen } = await expense(candidate, fields);
  expect(() => prepareExpenseAction(...seen())).toThrow(refusal);
});

// Twenty earlier imports fill the history, so the withdrawn one needs a place. `earlier-0` is
// confirmed and stays, `earlier-1` is the oldest one that is not and makes way, and the list then
// begins with `earlier-0`, `earlier-2`.
it('imports a cleared duplicate, and withdraws it although the history is full', async () => {
  const priorActions = Array.from({ length: 20 }, (_, n) =>
    importOf(n === 0 ? 'confirmed' : 'pending_approval', { id: `earlier-${n}` }),
  );
  const { seen } = await expense({ status: 'possible_duplicate', priorActions });
  // Without this step the preparation would refuse the card as an unreviewed duplicate.
  clearExpenseDuplicateFlag(...seen());
  prepareExpenseAction(...seen());
  const after = withdrawUnapprovedExpenseAction(...seen()).expenseCandidate;
  expect(after?.action).toBeNull();
  expect(after?.priorActions.slice(0, 2).map(({ id }) => id)).toEqual(['earlier-0', 'earlier-2']);
});

it('posts nothing that came into the books while it waited, unless the owner says that it is another', async () => {
  const { approve, card, seen, reaches } = await expense();
  prepareExpenseAction(...seen());
  const { amount, transactionDate, vendorRef } = card().expenseCandidate!;
  // Same amount, date and vendor as the card, but a reference that is not the app's own, as if
  // someone had entered the paper receipt by hand after the preparation.
  books.Purchase.push({
    Id: '77',
    DocNumber: 'PAPER-7',
    TotalAmt: amount,
    TxnDate: transactionDate,
    EntityRef: { value: vendorRef?.id },
  });
  // The approval does not reject here. It resolves with the card, now flagged and without its
  // action, so the owner can decide.
  const held = await approveExpenseAction(...seen());
  expect(held.expenseCandidate).toMatchObject({
    action: null,
    status: 'possible_duplicate',
    possibleDuplicateOf: `reference PAPER-7 on ${transactionDate}`,
  });
  expect(posts()).toEqual([]);

  // The owner's review ends the search for duplicates of this card. The action is gone, so
  // `approve` has to prepare a new one, and the books end up with PAPER-7 and the posted purchase.
  clearExpenseDuplicateFlag(...seen());
  await approve();
  await reaches('confirmed');
  expect(books.Purchase).toHaveLength(2);
});

// The company changes between preparation and approval, so the owner would be approving a purchase
// for books that the card was not prepared for.
it('approves nothing for books that have become another company’s', async () => {
  const { seen } = await expense();
  prepareExpenseAction(...seen());
  getDb()
    .update(programRoomSetupBindings)
    .set({ identityJson: { label: 'Other Ltd' } })
    .run();
  await expect(approveExpenseAction(...seen())).rejects.toThrow('QuickBooks account has changed');
});

it('renews an expired sign-in on the way, and posts once', async () => {
  const { approve, reaches } = await expense();
  // The server refuses this token, so the call succeeds only after a renewal, and the repeated
  // call must not book a second purchase.
  quickbooks.tokens.access = 'one that the server does not have';
  await approve();
  await reaches('confirmed');
  expect(books.Purchase).toHaveLength(1);
});

// Both answers prove that nothing was saved. The card must therefore end as failed before
// submission, which can be prepared again, and not as an unknown outcome, which would have to be
// checked first.
it.each<[string, () => void, RegExp]>([
  [
    'a closed period',
    () =>
      void quickbooks.troubleNextPurchase(
        quickbooksFault(6210, 'Account Period Closed', 'Use the website to change it.'),
      ),
    /^QuickBooks refused it\. Account Period Closed: Use the website to change it\.$/,
  ],
  [
    'a sign-in that was withdrawn at that moment',
    () => {
      // The sign-in is expired only after the purchase has met its 401. Expiring it sooner would
      // stop the approval at an earlier request, and the purchase would never be tried.
      void quickbooks.troubleNextPurchase({ status: 401 }).then(quickbooks.expireSignIn);
      // The next test signs in anew.
      onTestFinished(() => mcpBridge.disconnect(QUICKBOOKS_CONNECTION));
    },
    /^QuickBooks needs a new sign-in\. Reconnect it/,
  ],
])('leaves no doubt about a purchase that was refused for %s', async (_why, trouble, error) => {
  const { approve, reaches, action, seen } = await expense();
  trouble();
  await approve();
  await reaches('failed_before_submission');
  expect(action().error).toMatch(error);
  expect(books.Purchase).toEqual([]);
  expect(() => prepareExpenseAction(...seen())).not.toThrow();
});

describe('a new vendor', () => {
  // The card has a vendor's name but no record for it, and the owner has agreed that approval adds
  // one.
  const withNewVendor = () =>
    expense(
      { vendor: "Lu's Lumber", vendorRef: null },
      { vendorCreationRequested: true, vendorAddedOnApproval: true },
    );

  it('is added once although its answer is lost, and is the payee', async () => {
    const { approve, reaches } = await withNewVendor();
    // Queued troubles are used up in order, one for each request: first an empty query result,
    // then a write that is saved although its answer is lost. The vendor must then be found in the
    // books, since adding it again would make a second vendor request.
    quickbooks.troubleNext({ body: { QueryResponse: {} } });
    quickbooks.troubleNext('saveThenDrop');
    await approve();
    await reaches('confirmed');
    expect(posts('vendor')).toHaveLength(1);
    expect(books.Purchase).toMatchObject([
      { EntityRef: { value: books.Vendor[1]?.Id, name: "Lu's Lumber" } },
    ]);
  });

  it('posts nothing when the card is withdrawn meanwhile, or the name is ambiguous', async () => {
    const { approve, seen, action } = await withNewVendor();
    // Deliberately not awaited: the preparation is done and the approval is under way, so the
    // withdrawal falls into the time in which the vendor is being added.
    const approving = approve();
    withdrawUnapprovedExpenseAction(...seen());
    await expect(approving).rejects.toThrow('changed while QuickBooks was adding the vendor');
    // The withdrawn approval had already added one vendor of this name, so this row makes two. The
    // import stays pending, because nothing tells which of them is the payee.
    books.Vendor.push({ Id: '99', DisplayName: "Lu's Lumber" });
    await expect(approve()).rejects.toThrow('QuickBooks has 2 vendors named');
    expect([action().state, posts()]).toEqual(['pending_approval', []]);
  });
});

// Each row changes one input of an approved run, and each is caught by a different check, as the
// messages show.
it.each([
  ['a forged binding', { roomWorkBinding: { role: 'case' } }, 'lacks its server-created room work binding'],
  ['another card', { expenseResultId: 'other' }, 'has no valid adopted-room item binding'],
  ['another program', { roomProgramId: 'other' }, 'has no durable room authority'],
  ['another action', { expenseActionId: 'other' }, 'is not bound to the approved commit run'],
])('posts nothing for %s', async (_what, forged, error) => {
  const { approve, action } = await expense();
  // Holds the run back after the approval, so that its inputs can be changed before it starts.
  // `letStart` puts the real function back.
  const letStart = standIn(executionEngine, { startRun: () => {} });
  await approve();
  const runId = action().preparedRunId!;
  // The forged values are laid over the real inputs, so everything else about the run stays valid.
  writeRun(runId, { inputs: { ...readRun(runId)?.inputs, ...forged } });
  letStart();
  executionEngine.startRun(runId);
  await vi.waitFor(() => expect(readRun(runId)?.error).toContain(error));
  expect([readRun(runId)?.status, posts()]).toEqual(['failed', []]);
});

// Each disturbance comes after the approval but before the purchase is sent. Since nothing can
// have reached QuickBooks, the card must return to the owner without a status check.
it.each<[string, (runId: string) => unknown]>([
  ['cancelled', (runId) => executionEngine.cancelRun(runId)],
  ['no longer asked for by its room', () => getDb().delete(programRoomRequests).run()],
  ['without its approval', () => getDb().delete(programRoomActionDecisions).run()],
  [
    'on a broken connection',
    () => {
      // The stored status and the live connection are both broken, so neither of them can make the
      // connection look usable.
      getDb().update(connections).set({ status: 'error' }).run();
      vi.spyOn(mcpBridge, 'isConnected').mockReturnValue(false);
    },
  ],
  ['in dry-run mode', () => getDb().update(connections).set({ dryRun: 1 }).run()],
])('gives the card back at once when the commit is %s', async (_, disturb) => {
  const { approve, reaches, card, action } = await expense();
  await approve();
  disturb(action().preparedRunId!);
  await reaches('failed_before_submission');
  expect([card().status, posts()]).toEqual(['needs_review', []]);

  // Undoes the connection's troubles. The same card must then go through with a new approval, and
  // the books must hold one purchase.
  vi.restoreAllMocks();
  getDb().update(connections).set({ status: 'connected', dryRun: 0 }).run();
  await approve();
  await reaches('confirmed');
  expect(books.Purchase).toHaveLength(1);
});

describe('an import in doubt', () => {
  it('is confirmed by a status check, and by nothing less', async () => {
    const { approve, reaches, at, card, seen } = await expense();
    // The purchase is saved but the answer is lost, so the run cannot tell success from failure.
    void quickbooks.troubleNextPurchase('saveThenDrop');
    await approve();
    await reaches('outcome_unknown');
    expect(card().status).toBe('unconfirmed');
    expect(() => prepareExpenseAction(...seen())).toThrow('already outcome unknown');

    // A fault that arrives with HTTP status 200. It must count as a problem with the check, not as
    // proof that the purchase is missing.
    quickbooks.troubleNext(quickbooksFault(10_000, 'System', 'Try later', 200));
    expect(await checkExpenseStatus(...at)).toMatchObject({ outcome: 'problem', code: 'provider_error' });
    const company = (label: string) =>
      getDb().update(programRoomSetupBindings).set({ identityJson: { label } }).run();
    // Another company's books say nothing about this purchase, so the check refuses to look there.
    company('Other Ltd');
    await expect(checkExpenseStatus(...at)).rejects.toThrow('a different QuickBooks company');
    company('Birch Roofing');

    // The id is a number here, while the receipt is expected as the text '145'. The owner says
    // that nothing was posted, but the purchase is found in the books, and what the books hold
    // wins over the owner's word.
    books.Purchase[0]!.Id = 145;
    const marked = await markExpenseNotPosted(...seen(), Date.now() + SETTLING_MS);
    expect(marked).toMatchObject({ outcome: 'confirmed', result: { status: 'completed', receipt: '145' } });
    expect(posts()).toHaveLength(1);
  });

  it('that is not found stays in doubt until the owner says so, and then needs a new approval', async () => {
    const { approve, reaches, at, seen, action } = await expense();
    // Nothing is saved this time, but a 503 does not prove that, so the card goes into doubt as
    // well.
    void quickbooks.troubleNextPurchase({ status: 503 });
    await approve();
    await reaches('outcome_unknown');
    // As if the process had died between the card's outcome and the run's end.
    getDb().update(workflowRuns).set({ status: 'interrupted' }).run();
    // Tidying up after the interrupted run must not settle the question: the card is still in
    // doubt when the checks below begin.
    reconcileStuckExpenseSubmissions(at[0]);
    expect((await checkExpenseStatus(...at)).outcome).toBe('not_found');
    // A purchase that is not found may still be on its way, so the owner's word counts only after
    // SETTLING_MS. The last argument sets the clock, which spares the test the wait.
    await expect(markExpenseNotPosted(...seen())).rejects.toThrow('may still be saving');
    expect(action().state).toBe('outcome_unknown');

    expect((await markExpenseNotPosted(...seen(), Date.now() + SETTLING_MS)).outcome).toBe('not_sent');
    // The old approval does not carry over. The import has to be prepared again before it can be
    // approved.
    await expect(approveExpenseAction(...seen())).rejects.toThrow('waiting for approval');
    await approve();
    await reaches('confirmed');
    expect(books.Purchase).toHaveLength(1);
  });

  it('stays confirmed when a check was quicker than the run’s lost answer', async () => {
    const { approve, reaches, at, action } = await expense();
    // The purchase is saved, but the run's call gets no answer, so the status check can confirm
    // the card first. The disconnect then breaks the hanging call, and that late failure must not
    // put the card back in doubt.
    const saved = quickbooks.troubleNextPurchase('saveThenHang');
    await approve();
    await saved;
    expect((await checkExpenseStatus(...at)).outcome).toBe('confirmed');
    await mcpBridge.disconnect(QUICKBOOKS_CONNECTION);
    await reaches('confirmed');
    expect(readRun(action().preparedRunId!)?.status).toBe('completed');
  });
});
