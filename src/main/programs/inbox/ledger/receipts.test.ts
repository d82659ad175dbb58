/*
 * Pins how a Gmail write's receipt and its row's state move together, in whichever order the
 * answer, Gmail's echo and a restart come. Apart from the parsing check at the end, a test adds
 * rows, records a receipt, settles it or lets an observation arrive, and reads the rows back.
 * Recording comes first, because settling skips a row without an open receipt.
 */
import { expect, it } from 'vitest';
import { parseReceipts, type InboxReceiptAction } from '#shared/inbox/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  addCardRow,
  addLine,
  at,
  fresh,
  receiptsOf,
  seenWith,
  standing,
  theMailbox,
  UNREAD,
  WORKSPACE,
} from './ledger.fixture.ts';
import { observeSent } from './observations.ts';
import { placeAsLine } from './placement.ts';
import {
  recordInboxReceipt,
  settleInboxReceipt,
  settleUnsubscribedLines,
  sweepUnshieldedRows,
  type Settlement,
} from './receipts.ts';
import { recoverInboxLedger } from './recoverInboxLedger.ts';
import type { InboxRow } from './rows.ts';

useTestDatabase();

/**
 * The origin counts: when an echo settles a lost write, the closing reason is derived from the
 * receipt, and 'line' gives owner_marked_read for mark_read.
 */
const record = (row: InboxRow, action: InboxReceiptAction) =>
  recordInboxReceipt(WORKSPACE, [row.messageId], action, action === 'send' ? 'send' : 'line');

type Outcome = Parameters<typeof settleInboxReceipt>[3];
const settle = (
  row: InboxRow,
  action: InboxReceiptAction,
  outcome: Outcome,
  more?: Settlement,
  now?: string,
) => settleInboxReceipt(WORKSPACE, [row.messageId], action, outcome, more, now);

const ownerReason = 'owner_marked_read';
const STEPS = {
  done: (row: InboxRow) => settle(row, 'mark_read', 'done', { ownerReason }),
  failed: (row: InboxRow) => settle(row, 'mark_read', 'failed', { ownerReason, error: 'x'.repeat(400) }),
  lost: (row: InboxRow) => settle(row, 'mark_read', 'unconfirmed', { ownerReason }),
  echo: (row: InboxRow) => seenWith(row, ['INBOX']),
  unread: (row: InboxRow) => seenWith(row, UNREAD),
  archived: (row: InboxRow) => seenWith(row, ['UNREAD']),
  restart: recoverInboxLedger,
};

// An executing receipt holds the row on Work though Gmail already shows it read. When the write
// then fails, the hold ends and the row closes for Gmail's reason, read_in_gmail. After echo,
// unread, done it stays: an echoed receipt no longer overwrites the stored flags, so the row is
// found live and is not closed.
it.each<[(keyof typeof STEPS)[], string, string]>([
  [['echo'], 'on_work line placed', 'executing'],
  [['done', 'echo'], 'done owner_marked_read', 'done'],
  [['echo', 'done'], 'done owner_marked_read', 'done'],
  [['failed'], 'on_work line placed', 'failed'],
  [['echo', 'failed'], 'done read_in_gmail', 'failed'],
  [['lost'], 'on_work line placed', 'unconfirmed'],
  [['lost', 'echo'], 'done owner_marked_read', 'done'],
  [['echo', 'lost'], 'done owner_marked_read', 'done'],
  [['restart'], 'on_work line placed', 'unconfirmed'],
  [['restart', 'echo'], 'done owner_marked_read', 'done'],
  [['echo', 'restart'], 'done owner_marked_read', 'done'],
  [['lost', 'archived'], 'done archived_in_gmail', 'unconfirmed'],
  [['echo', 'unread', 'done'], 'on_work line placed', 'done'],
])('a mark-read followed by %j leaves the row %s', (steps, expected, state) => {
  const row = addLine();
  record(row, 'mark_read');
  for (const step of steps) {
    STEPS[step](row);
    // The sweep closes a row that is neither live nor held by a receipt, so a row still on Work
    // has withstood it after each step.
    sweepUnshieldedRows(row.mailboxId);
  }
  expect([standing(row), receiptsOf(row).map((receipt) => receipt.state)]).toEqual([expected, [state]]);
  expect(fresh(row).handledAt !== null).toBe(expected.startsWith('done'));
});

it('marks a whole conversation read, starts all its clocks, and can be undone', () => {
  const older = addLine({ threadId: 't', receivedAt: at('08:00') });
  const newer = addLine({ threadId: 't' });
  const ids = [newer.messageId, older.messageId, 'unknown'];
  expect(recordInboxReceipt(WORKSPACE, ids, 'mark_read', 'line')).toBe(2);
  // An open row is closed with its clock; one already done and no longer live just gets the clock.
  // Both ways end in handledAt 12:00.
  settleInboxReceipt(WORKSPACE, ids, 'mark_read', 'done', { ownerReason }, at('12:00'));
  for (const row of [older, newer]) {
    expect(fresh(row)).toMatchObject({ state: 'done', gmailUnread: false, handledAt: at('12:00') });
  }

  record(newer, 'mark_unread');
  // An unconfirmed outcome leaves the stored Gmail flags alone, so the row stays done until Gmail
  // shows it unread.
  settle(newer, 'mark_unread', 'unconfirmed');
  expect(seenWith(newer, UNREAD)).toBe('reopened');
  expect([standing(newer), fresh(newer).handledAt]).toEqual(['on_work line live_again', null]);
});

it('does not take its own send for a reply from Gmail', () => {
  const row = addCardRow();
  const sent = { id: 'sent', threadId: row.threadId };
  record(row, 'send');
  expect(observeSent(theMailbox(), sent)).toBe(0);
  settle(row, 'send', 'done', { ownerReason: 'sent', sentMessageId: 'sent' });
  expect(standing(row)).toBe('done sent');

  // The answer to it has its card when history is replayed.
  const answer = addCardRow({ threadId: row.threadId, receivedAt: at('11:00') });
  // The same sent message comes a second time, now older than the card at 11:00, which must stay
  // open.
  observeSent(theMailbox(), sent);
  expect(standing(answer)).toBe('on_work card placed');
});

it('shows an unsubscribed line for an hour, unless it was placed again', () => {
  const [line, placedAgain] = [addLine(), addLine()];
  for (const row of [line, placedAgain]) {
    placeAsLine(row.id, { reason: 'placed', from: ['on_work'] }, at(row === line ? '11:00' : '12:30'));
    record(row, 'unsubscribe');
    // Without an ownerReason the settling leaves the line on Work, for the later sweep to close.
    settle(row, 'unsubscribe', 'done', { unsubscribe: { method: 'one_click', to: null } }, at('12:00'));
  }
  // At 12:59 the cutoff is 11:59, before the settling at 12:00, so nothing closes. At 13:00 they
  // are equal and the first line closes; the other changed state at 12:30, after the settling, and
  // is passed over.
  expect(settleUnsubscribedLines(line.mailboxId, at('12:59'))).toBe(0);
  expect(settleUnsubscribedLines(line.mailboxId, at('13:00'))).toBe(1);
  expect(fresh(line)).toMatchObject({ stateReason: 'owner_unsubscribed', handledAt: at('12:00') });
});

it('reads past what is no receipt', () => {
  const receipt = { action: 'archive', origin: 'line', state: 'done', at: at('09:00') };
  expect(parseReceipts([7, { action: 'burn' }, receipt])).toMatchObject([receipt]);
  expect(parseReceipts(receipt)).toEqual([]);
});
