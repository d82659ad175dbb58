/*
 * Checks the rules that decide what a room card shows and offers: the order of its buttons, the
 * format of its fields, the message that carries answers, the sorting of expenses and the step
 * from a review to its first open card. Most cases call a plain function with small literals or
 * fixture cards and compare the whole result. The expense cases build their cards with the helpers
 * run, expense and imported, and read several views of one card side by side, so a change to one
 * view shows up against the others.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { candidateOf, importOf } from '#shared/expenses/expense.fixture.ts';
import type { CardAnswerProgress, ListedRoomResult } from '#shared/rooms/index.ts';
import { formatFieldValue } from '../formatFieldValue.ts';
import { planCardActionBar, planChoiceButtons, type CardActionCandidate } from '../planCardActionBar.ts';
import { answersWithGuesses, roomCardAnswerMessage } from './answers.ts';
import { workHandoffAfterReview } from './cardLists.ts';
import { cardPresentation } from './cardPresentation.ts';
import {
  expenseBucketFor,
  expenseImportableWithPicks,
  expenseRefPicks,
  projectRoomExpenseCase,
} from './expenseCase.ts';
import { DAY, listedCard } from './listedCard.fixture.ts';
import { roomRunControlRequest } from './roomSends.ts';

/**
 * The typed, primary candidate. Together with made, exit and late it covers the four roles the
 * rows below mix, and off gives a disabled copy of any of them.
 */
const send: CardActionCandidate = { id: 'send', role: 'typed', primary: true };
const off = (action: CardActionCandidate) => ({ ...action, enabled: false });
const made: CardActionCandidate = { id: 'made', role: 'generated' };
const exit: CardActionCandidate = { id: 'exit', role: 'exit' };
const late: CardActionCandidate = { id: 'late', role: 'late' };

// Each row holds the candidates, the options and the expected primary, secondary and overflow ids.
// The results fit three visible places: send leads with two beside it and exit overflows; with one
// place taken two remain, and with five taken none. A disabled send gives the lead to an enabled
// made, yet keeps it when only a disabled exit stands beside it.
it.each([
  [[exit, made, send, { ...made, id: 'other' }], {}, ['send', ['made', 'other'], ['exit']]],
  [[off(send), exit, made], {}, ['made', ['send', 'exit'], []]],
  [[off(exit), off(send)], {}, ['send', ['exit'], []]],
  [[off(exit), off(made)], {}, [null, ['made', 'exit'], []]],
  [[send, made, exit], { primaryTaken: true, taken: 1 }, [null, ['send', 'made'], ['exit']]],
  [[send, made], { primaryTaken: true, taken: 5 }, [null, [], ['send', 'made']]],
  [[late, exit], {}, ['exit', ['late'], []]],
  [[late, off(exit)], {}, [null, ['exit', 'late'], []]],
])('plans a row of buttons (%#)', (candidates, options, [primary, secondary, overflow]) => {
  expect(planCardActionBar(candidates, options)).toEqual({ primary, secondary, overflow });
});

// An accepted card that nobody asked for is passed over, so alone it gives undefined and beside an
// asked one it gives the asked one. Once its state is working it comes first, even with an asked
// card behind it. toBe demands the very object that was passed in, not a copy.
it('lets the owner write while a card that the room has taken up by itself waits', () => {
  const held = { state: 'accepted', acceptanceSequence: 1, unasked: true } as const;
  const asked = { state: 'accepted', acceptanceSequence: 2 } as const;
  expect(roomRunControlRequest([held])).toBeUndefined();
  expect(roomRunControlRequest([held, asked])).toBe(asked);
  const begun = { ...held, state: 'working' } as const;
  expect(roomRunControlRequest([begun, asked])).toBe(begun);
});

// Of two primary choices only the first gets the success style, and the second falls back to
// outline. The ghost choice ends up last although it was given first.
it('lets one choice lead and puts the ways out last', () => {
  const plan = planChoiceButtons([
    { id: 'no', tone: 'ghost' },
    { id: 'yes', tone: 'primary' },
    { id: 'all', tone: 'primary' },
  ]);
  expect(plan.map(({ action, style }) => `${action.id} ${style}`)).toEqual([
    'yes success',
    'all outline',
    'no ghost',
  ]);
});

// With the clock at noon UTC on 10 March, a time 11 hours past on the same date is still due
// today, while one 23 hours past, on the date before, is overdue. Midnight on the 12th, 36 hours
// ahead, counts as 2 days. The dot in /12.000/ matches whichever thousands separator the locale
// uses.
it.each([
  [['A', 'B', 'C'], 'list_primary', /^A \+2 more$/],
  [[], 'attachment', /^$/],
  ['plan.pdf', 'attachment', /^📎 1 doc$/],
  ['presumed', 'verification', /^⚠️ Deadline not confirmed/],
  ['2030-03-12T00:00:00Z', 'days_left', /2030 · 2 days left$/],
  ['2030-03-10T01:00:00Z', 'days_left', /due today$/],
  ['2030-03-09T13:00:00Z', 'days_left', /overdue$/],
  ['soon', 'days_left', /^$/],
  ['12000', 'currency', /12.000/],
  ['TBD', 'currency', /^TBD$/],
  [0, 'score', /^0$/],
])('shows %j as %s', (value, format, shown) => {
  // Without fake timers this replaces only the date, so it has to be undone after each row or
  // later tests would run in 2030.
  vi.setSystemTime('2030-03-10T12:00:00Z');
  onTestFinished(() => void vi.useRealTimers());
  expect(formatFieldValue(value, format)).toMatch(shown);
});

it('guesses only where the owner has said nothing, and tells the room every answer', () => {
  // Three questions without a usable answer. The first holds only a blank, so its suggestion "tue"
  // goes out as "Tuesday". The second is marked as being typed, so nothing is guessed for it. The
  // third has a key that every plain object inherits, which a careless lookup would take for an
  // answer.
  const missing = [DAY, { ...DAY, key: 'typed' }, { key: 'constructor', label: 'Who builds it?' }];
  const answers = answersWithGuesses(missing, { day: ' ' }, new Set(['typed']));
  expect(
    roomCardAnswerMessage({ title: 'Chairs', workType: 'action', missing }, answers).split('\n'),
  ).toEqual([
    'Answers for "Chairs":',
    '- Which day?: Tuesday',
    '- Which day?: (no answer)',
    '- Who builds it?: (no answer)',
    'Please act on these and update the saved result.',
  ]);
});

const run = (state: CardAnswerProgress['state'], runStatus: CardAnswerProgress['runStatus']) => ({
  answerProgress: { runId: 'run', requestId: 'request', kind: 'case', state, runStatus } as const,
});
/**
 * A ready expense by default. The overrides are spread last, so a row can replace the status, the
 * progress or the whole candidate.
 */
const expense = (more: Partial<ListedRoomResult>) =>
  listedCard({ workType: 'expense_candidate', status: 'ready', expenseCandidate: candidateOf(), ...more });
const imported = (state: Parameters<typeof importOf>[0]) => ({
  expenseCandidate: candidateOf({ action: importOf(state) }),
});

// The expected text joins the bucket, the case's section, the case's label and the label in the
// card's head, in that order. A submitting import reads "done | pending | Submitting to QuickBooks
// | Ready": the owner has nothing left to do, the case still moves, and the head goes by the
// stored status.
it.each<[Partial<ListedRoomResult>, string]>([
  [{}, 'ready | needs_you | Ready to process | Ready'],
  [imported('submitting'), 'done | pending | Submitting to QuickBooks | Ready'],
  [{ status: 'deferred' }, 'needs_you | done | Deferred | Deferred'],
  [
    { ...imported('outcome_unknown'), status: 'unconfirmed' },
    'needs_you | needs_you | Check QuickBooks outcome | Unconfirmed',
  ],
  [
    run('working', 'paused'),
    'needs_you | needs_you | Paused · continue this card | Paused · continue this card',
  ],
  [run('working', 'queued'), 'pending | pending | Queued | Queued'],
  [run('failed', 'failed'), 'needs_you | needs_you | Needs continuation | Needs retry'],
  [
    { ...run('applied', 'completed'), expenseCandidate: candidateOf({ categoryAccountRef: null }) },
    'pending | needs_you | Needs resolution | Answers applied',
  ],
  // These wait for the owner, whatever was answered.
  [run('applied', 'completed'), 'ready | needs_you | Ready to process | Ready'],
  [
    { ...run('applied', 'completed'), expenseCandidate: candidateOf({ status: 'possible_duplicate' }) },
    'needs_you | needs_you | Needs resolution | Ready',
  ],
])('sorts an expense into its bucket and its case (%#)', (more, expected) => {
  const card = expense(more);
  const { section, label } = projectRoomExpenseCase(card.record);
  expect(
    [expenseBucketFor(card.record), section, label, cardPresentation(card, 'Penny').statusLabel].join(' | '),
  ).toBe(expected);
});

it('offers a direct import only when every answer is an account', () => {
  const account = {
    value: '7',
    label: 'Fuel',
    ref: { kind: 'qbo_account', field: 'category', id: '7', name: 'Fuel' },
  } as const;
  const { record } = expense({
    expenseCandidate: candidateOf({ categoryAccountRef: null, status: 'missing_info' }),
    missing: [
      { key: 'category', label: 'Category?', options: [account, { value: 'other', label: 'Other' }] },
    ],
  });
  // "Other" carries no ref, so one such answer voids all picks. The lower-case "fuel" still finds
  // the option labelled "Fuel".
  expect(expenseRefPicks(record, { category: 'Other' })).toBeNull();
  expect(expenseImportableWithPicks(record, expenseRefPicks(record, { category: 'fuel' }) ?? {})).toBe(true);
});

// Card a is completed, so the review opens b. With the review's id already noted as opened, the
// same input gives nothing, which keeps the owner from being pulled back to the card.
it('hands a finished review over once, to its first open card', () => {
  const results = [listedCard({ status: 'completed' }, 'a'), listedCard({}, 'b')];
  const input = {
    deepLinked: false,
    latest: { id: 'review', session: { status: 'ready' } },
    opened: undefined,
    results,
  };
  expect(workHandoffAfterReview(input)).toEqual({ openedSessionId: 'review', activeId: 'record:b' });
  expect(workHandoffAfterReview({ ...input, opened: 'review' })).toBeUndefined();
});
