/*
 * Checks the expense rules through the module's index: import transitions, the trimming of
 * history, rounding, stages, picks, receipt matching and the messages to the owner. The fixtures
 * build complete cards, which the rows then alter. The constants at the top level are shared
 * between tests, so the functions must not change what they are given.
 */
import { expect, test } from 'vitest';
import type { CardQuestion, RoomResolutionBlocker } from '../rooms/cardParts.ts';
import type { RoomResult } from '../rooms/roomResult.ts';
import { candidateOf, expenseCardOf, importOf } from './expense.fixture.ts';
import * as expenses from './index.ts';
import type { ExpenseAction, ExpenseCandidate, ExpenseFacts, ExpenseStage } from './index.ts';

const imports = (action: ExpenseAction | null, ...priorActions: ExpenseAction[]) => ({
  action,
  priorActions,
});
/**
 * All five have the id 'import', so a pair of them reads as one import in two states.
 */
const [pending, submitting, confirmed, unknown, failed] = [
  importOf('pending_approval'),
  importOf('submitting'),
  importOf('confirmed'),
  importOf('outcome_unknown'),
  importOf('failed_before_submission'),
];
/**
 * Its own id makes it a second import, which must start at pending_approval.
 */
const fresh = importOf('pending_approval', { id: 'second' });
const otherSum = { payload: { purchase: { TotalAmt: 9000, DocNumber: 'TVR-1' } } };
const FROZEN = 'The approved entry cannot be changed after approval.';

// Null means that the step is allowed. With the same id the table of states decides, and the
// payload may change only while approval is pending. With another id or none, the old import must
// be one that was never sent, or confirmed and kept in the history; that is why moving an unknown
// one into the history is still refused.
test.each([
  [undefined, imports(pending), null],
  [undefined, imports(confirmed), 'A new import must start awaiting approval, not confirmed.'],
  [imports(pending), imports({ ...pending, ...otherSum }), null],
  [imports(pending), imports(confirmed), 'An import cannot go from pending approval to confirmed.'],
  [imports(unknown), imports(submitting), 'An import cannot go from outcome unknown to submitting.'],
  [imports(unknown), imports(failed), null],
  [imports(submitting), imports({ ...confirmed, ...otherSum }), FROZEN],
  [imports(submitting), imports({ ...submitting, payloadRevision: 'other' }), FROZEN],
  [imports(confirmed), imports(null, confirmed), null],
  [imports(confirmed), undefined, 'This import is confirmed and may be in QuickBooks; it cannot be dropped.'],
  [
    imports(unknown),
    imports(fresh, unknown),
    'This import is outcome unknown and may be in QuickBooks; it cannot be replaced.',
  ],
  [imports(failed), imports(fresh), null],
  [
    imports(failed),
    imports({ ...fresh, state: 'submitting' }),
    'A new import must start awaiting approval, not submitting.',
  ],
  [imports(null, failed), imports(null), null],
  [
    imports(fresh, confirmed),
    imports(fresh),
    "A previous import (confirmed) cannot be removed from this expense's history.",
  ],
])('an import is never lost, repeated or altered after approval (%#)', (before, after, problem) => {
  expect(expenses.expenseActionTransitionProblem(before, after)).toBe(problem);
});

test('a full history makes room only by imports that were never sent', () => {
  // Twenty entries, the limit. One more makes a surplus of 1, so failed-0, the oldest that was
  // never sent, goes; the confirmed import is older still and stays.
  const history = [confirmed, ...Array.from({ length: 19 }, (_, n) => ({ ...failed, id: `failed-${n}` }))];
  const next = expenses.withPriorAction(history, fresh);
  expect(next).toEqual([confirmed, ...history.slice(2), fresh]);
  expect(
    expenses.expenseActionTransitionProblem(imports(fresh, ...history), imports(null, ...next)),
  ).toBeNull();
});

// Halves go away from zero, so -8.345 becomes -8.35; 1.005, which binary floating point holds
// slightly too low, still becomes 1.01.
test.each([
  [0.1 + 0.2, '0.3', '$0.30'],
  [1.005, '1.01', '$1.01'],
  [-8.345, '-8.35', '-$8.35'],
  [19.99 * 3, '59.97', '$59.97'],
])('%d is stored as the whole cents that the owner is shown', (amount, stored, shown) => {
  expect(JSON.stringify(candidateOf({ amount }).amount)).toBe(stored);
  expect(expenses.moneyLabel(amount, 'USD')).toBe(shown);
});

// Only the key new_vendor counts. A refusal after the yes wins, even with a curly apostrophe, and
// "yesterday" is not a yes.
test.each([
  ['new_vendor', 'Yes, create it', true],
  ['new_vendor', 'Go ahead', true],
  ['new_vendor', "No, don't create it", false],
  ['new_vendor', 'yes but don’t add it', false],
  ['new_vendor', 'yesterday', false],
  ['business', 'yes', false],
])('the answer to %s "%s" asks for a new vendor: %s', (key, answer, isRequested) => {
  expect(expenses.expenseVendorCreationRequested({ missing: [], values: { [key]: answer } })).toBe(
    isRequested,
  );
});

const question = { missing: [{ key: 'q', label: 'Which?' }] };
const blocked = (kind: RoomResolutionBlocker['kind'], retryRequired = false) => ({
  resolutionBlocker: { kind, explanation: '', nextAction: '', retryRequired },
});
/**
 * The request alone does not make up for a missing vendorRef; with both flags it does, unless the
 * vendor is still the placeholder.
 */
const newVendor = { vendorCreationRequested: true, vendorAddedOnApproval: true };
const cleared = { clearedAt: '', clearedBy: 'local_user' } as const;

// Several rows hold two claims at once to pin which wins: an import over a completed card, an open
// question over a running attempt, an interrupted run over a blocker.
test.each<[ExpenseStage, Partial<RoomResult>, Partial<ExpenseCandidate>, Partial<ExpenseFacts>]>([
  ['posted', { status: 'completed' }, { action: confirmed }, {}],
  ['skipped', { status: 'completed' }, {}, {}],
  ['duplicate', question, { status: 'possible_duplicate' }, {}],
  ['needs_answer', question, {}, { attemptOpen: true }],
  ['interrupted', blocked('connection'), {}, { interruptedRunId: 'run' }],
  ['working', { ...question, values: { q: 'This' }, ...blocked('owner_input') }, {}, {}],
  ['needs_connection', blocked('connection'), {}, {}],
  ['failed_attempt', blocked('implementation', true), {}, { failedAttempts: 1 }],
  ['stuck', blocked('implementation', true), {}, { failedAttempts: 2 }],
  ['paused', { lastResolution: undefined }, {}, {}],
  ['reading', { lastResolution: undefined }, {}, { queueEnabled: true }],
  ['stalled', {}, { currency: 'usd' }, {}],
  ['stalled', {}, { sourceAccountRef: null }, {}],
  ['stalled', { vendorCreationRequested: true }, { vendorRef: null }, {}],
  ['stalled', newVendor, { vendorRef: null, vendor: 'Forwarded receipt' }, {}],
  ['ready', newVendor, { vendorRef: null }, {}],
  ['ready', {}, { amount: 0, status: 'possible_duplicate', duplicateReview: cleared }, {}],
])('the stage is %s (%#)', (stage, card, candidate, facts) => {
  const idle = { attemptOpen: false, failedAttempts: 0, queueEnabled: false };
  expect(expenses.expenseStage(expenseCardOf(card, candidate), { ...idle, ...facts })).toBe(stage);
});

const account = (field: 'source' | 'category', id: string, name: string) => ({
  value: id,
  label: name,
  ref: {
    kind: 'qbo_account',
    field,
    id,
    name,
    ...(field === 'source' && { paymentType: 'Cash' as const }),
  } as const,
});
/**
 * Other has no ref: it can be an answer but sets nothing. The suggestion is a value, not a label,
 * so '2' means Savings.
 */
const paidFrom: CardQuestion = {
  key: 'paid',
  label: 'Which account paid?',
  options: [
    account('source', '1', 'Checking'),
    account('source', '2', 'Savings'),
    { value: 'x', label: 'Other' },
  ],
  suggested: '2',
};

test('picks complete an expense and are kept as its answers', () => {
  // Two accounts are called Fuel, so neither can be picked: a pick keeps just the label, which
  // would not tell 4 from 5.
  const category = {
    key: 'kind',
    label: 'Which category?',
    options: [
      account('category', '3', 'Rent'),
      account('category', '4', 'Fuel'),
      account('category', '5', 'Fuel'),
    ],
  };
  const card = expenseCardOf(
    { status: 'needs_input', missing: [paidFrom, category], error: 'Old' },
    { status: 'missing_info', sourceAccountRef: null, categoryAccountRef: null },
  );
  const untouched = structuredClone(card);
  // Three reasons to drop an answer: a choice without a ref, a label shared by two choices, and a
  // key with no question.
  expect(expenses.expenseRefPicksAmong(card, { paid: 'Other', kind: '5', gone: 'Rent' })).toEqual({});

  // One question is still open, so neither status moves yet.
  const half = expenses.applyExpensePicks(card, expenses.expenseRefPicksAmong(card, { paid: '2' }));
  expect(half).toMatchObject({ status: 'needs_input', expenseCandidate: { status: 'missing_info' } });
  const whole = expenses.applyExpensePicks(half, { kind: 'Rent' });
  expect(whole).toMatchObject({
    values: { paid: 'Savings', kind: 'Rent' },
    expenseCandidate: { paymentType: 'Cash', sourceAccountRef: { id: '2' }, categoryAccountRef: { id: '3' } },
  });
  expect([whole.error, expenses.expenseResultImportable(whole), card]).toEqual([undefined, true, untouched]);

  // The first pick removed this question from half, so a second answer is refused rather than
  // replacing Savings.
  expect(() => expenses.applyExpensePicks(half, { paid: 'Checking' })).toThrow('no longer open');
  expect(() => expenses.applyExpensePicks(card, { paid: 'Other' })).toThrow(
    '"Other" is not one of the choices',
  );
});

// A shared receipt number decides even when the amounts differ, but an account number, a date, the
// digits of a character reference, a TVR reference or #123 does not count as one. Without a shared
// number the contents are compared: a receipt that names no currency matches one in USD but not
// one in EUR, and another vendor or a missing date leaves the match unknown.
test.each([
  ['Receipt #A-1002', { text: 'ref #a-1002-', amount: 3 }, 'same_number'],
  ['Invoice number: 55120', { text: 'Order No. 55121' }, 'same_content'],
  ['Invoice 55120, account #881122', { text: 'Invoice 55121, account #881122', amount: 3 }, 'different'],
  [
    'Receipt 2026-03-02, it&#8217;s TVR #TVR-77A1 #123',
    { text: 'Receipt 2026-03-02 it&#8217;s #tvr-77a1 #123', amount: 3 },
    'different',
  ],
  ['#A-1002', { vendor: 'MILLSUPPLY.COM', currency: 'USD' }, 'same_content'],
  ['', { vendor: 'The Fuel Co' }, 'unknown'],
  ['', { currency: 'EUR' }, 'different'],
  ['', { transactionDate: null }, 'unknown'],
])('a receipt with "%s" against %o is %s', (text, other, match) => {
  const receipt = { vendor: 'The Mill Supply Co', amount: 12.5, transactionDate: '2026-03-02', text: '' };
  expect(expenses.receiptMatch({ ...receipt, text }, { ...receipt, ...other })).toBe(match);
});

test('the owner reads exactly what would be posted, and why it needs a code', () => {
  // The line break in the name would otherwise start a second amount line in the list; it must
  // come out as a blank.
  const forged = candidateOf({ vendorRef: null, vendor: 'Mill\n- Amount: $1.00' });
  // The cap is in cents: 50_000 is $500.00, and $1,250.50 is over it, so the reply needs the code.
  expect(expenses.renderConfirmation(forged, 'TVR-1', '123456', 50_000)).toBe(
    `Here's the expense I'm ready to log in QuickBooks:

- Vendor: Mill - Amount: $1.00 (no QuickBooks vendor; the entry posts without a payee)
- Amount: $1,250.50
- Date: 2026-03-02
- Category: Ingredients
- Paid from: Visa 1234 (credit card)
- Reference: TVR-1

This one is over your $500.00 cap, so reply "post 123456" to log it, or tell me what to change.`,
  );
  expect(expenses.renderConfirmation(candidateOf({ currency: 'EUR' }), null, '1', 0)).toContain(
    'is in EUR, so',
  );
  // Without a document number from the provider, the reference comes from DocNumber in the
  // payload.
  const posted = { ...confirmed, providerReference: { purchaseId: '88', docNumber: null } };
  expect(expenses.renderLogged(candidateOf(), posted, 'sandbox')).toMatch(
    /on 2026-03-02\. Purchase 88, reference TVR-1\.\n\nOpen it in QuickBooks: https:.*sandbox.*=88$/,
  );
  // The message's own full stop and blank are trimmed, so the sentence ends in one full stop.
  expect(expenses.renderFailed('Account closed. ')).toMatch(
    /^This expense was not posted: Account closed\.\n/,
  );
  expect(expenses.renderFailed('invalid_grant')).toContain(
    'not posted. QuickBooks needs to be reconnected.\n',
  );
  expect(expenses.questionLine(paidFrom)).toBe(
    'Which account paid? (Checking, Savings or Other; best guess: Savings)',
  );
});
