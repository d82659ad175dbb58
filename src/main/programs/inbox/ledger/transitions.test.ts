/*
 * Drives rows of the inbox ledger through their state changes in a test database: leasing and
 * sorting, placing on cards or lines, and the owner's Done with its undo. Most tests make rows
 * with the fixture helpers, call the functions under test in a fixed order, and read the outcome
 * back with `fresh` or `standing`, because a row object in hand keeps the values it had when it
 * was made. Times are passed in where a lease or a retry has to be running or over, so the tests
 * never wait. Arrays of calls are evaluated from left to right, and several tests depend on that
 * order.
 */
import { describe, expect, it } from 'vitest';
import { ADOPTED_TRIAGE, INBOX_MAX_ATTEMPTS, readTriageAnswer } from '#shared/inbox/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  addCardRow,
  addLine,
  addRow,
  answerOf,
  at,
  fresh,
  seenWith,
  sortRow,
  standing,
  theMailbox,
  UNREAD,
} from './ledger.fixture.ts';
import { releaseTriageLease, renewTriageLease, takeSyncLease, takeTriageLease } from './mailboxes.ts';
import {
  finishByOwner,
  labelByOwner,
  markNotForMe,
  markSentToRoom,
  resetFailedRow,
  undoOwnerFinish,
} from './ownerOutcomes.ts';
import {
  adoptAsCard,
  dueReminders,
  finishRow,
  holdForOwnerWork,
  linkedCardIds,
  placeAgain,
  placeAsCard,
  recordDraft,
  recordPlacementFailure,
  rowsToPlace,
} from './placement.ts';
import { theRow, updateRows } from './rows.ts';
import {
  failExhaustedRows,
  leaseTriageRow,
  placeClaimedRow,
  recordExcerptFailure,
  recordTriageMiss,
  releaseTriageRow,
  storeTriageAnswer,
  triageCandidates,
} from './triageRows.ts';

useTestDatabase();

const STAMP = { model: 'model', promptVersion: 1 };
const inThread = (time: string) => ({ threadId: 't', receivedAt: at(time) });
/**
 * A limit of 9 is above the number of rows in any test that uses this. Without `now` the argument
 * is undefined, so `triageCandidates` falls back to the current time.
 */
const offered = (now?: string) => triageCandidates(theMailbox().id, 9, new Set(), now).map(({ id }) => id);

describe('sorting', () => {
  it('has one worker for a mailbox, beside its sync', () => {
    const { id } = theMailbox();
    takeSyncLease(id, 'sync');
    // The calls run in this order: `a` takes the lease, `b` is refused it, and `b` cannot renew
    // what it does not hold. The sync lease taken before does not stand in the way of `a`.
    expect([takeTriageLease(id, 'a'), takeTriageLease(id, 'b'), renewTriageLease(id, 'b')]).toEqual([
      true,
      false,
      false,
    ]);
    // A release by a worker that does not hold the lease must change nothing, not even
    // `lastTriageAt`.
    releaseTriageLease(id, 'b', { lastTriageAt: at('08:00') });
    expect(theMailbox()).toMatchObject({ triageLeaseOwner: 'a', lastTriageAt: null });
    releaseTriageLease(id, 'a', { lastTriageAt: at('09:00') });
    expect(theMailbox()).toMatchObject({
      triageLeaseOwner: null,
      syncLeaseOwner: 'sync',
      lastTriageAt: at('09:00'),
    });
  });

  it('offers the newest rows that nobody has', () => {
    const ids = ['12:00', '11:00', '10:00', '09:00'].map((time) => addRow({ receivedAt: at(time) }).id);
    leaseTriageRow(ids[0] ?? '', 'a');
    // The 12:00 row is leased and the 11:00 row is excluded. With a limit of 1 and one excluded id
    // the query reads two rows, 11:00 and 10:00; the filter drops the first, so 10:00 is left.
    // Without the larger query limit the answer would be empty.
    expect(triageCandidates(theMailbox().id, 1, new Set(ids.slice(1, 2)))).toMatchObject([{ id: ids[2] }]);
  });

  it('leaves a leased row to its worker, until Gmail takes it away', () => {
    const row = addRow();
    leaseTriageRow(row.id, 'a');
    // All three need a row that no worker holds: a second lease, a claim and the owner's label.
    expect([
      leaseTriageRow(row.id, 'b'),
      placeClaimedRow(row.id, 'Sent by Tavrin'),
      labelByOwner(row),
    ]).toEqual([false, false, false]);
    // Read in Gmail and then unread again, the row is new once more but no longer belongs to `a`.
    // The late answer and the late miss of `a` are therefore turned away, while a claim, which
    // needs a free lease, goes through.
    seenWith(row, ['INBOX']);
    seenWith(row, UNREAD);
    expect(storeTriageAnswer(row.id, 'a', answerOf(), STAMP)).toBe(false);
    expect(recordTriageMiss(row.id, 'a', 'No')).toBe('moved');
    expect(placeClaimedRow(row.id, 'Sent by Tavrin')).toBe(true);
  });

  it('counts only the tries in which the model was asked', () => {
    const row = addRow();
    leaseTriageRow(row.id, 'a');
    // The lease raised the count to 1 and this takes it back to 0. The excerpt failure below does
    // the same after the second lease, but also sets a retry time, which is why the row is offered
    // at 10:01 and not at 10:00.
    releaseTriageRow(row.id, 'a', { undoAttempt: true });
    leaseTriageRow(row.id, 'a');
    expect(recordExcerptFailure(fresh(row), 'a', 'Timeout', at('10:00'))).toBe('waiting');
    expect([offered(at('10:00')), offered(at('10:01'))]).toEqual([[], [row.id]]);

    // Leasing does not look at the retry time, so the row can be taken at once. The third miss is
    // the one that fails the row; had either earlier try counted, the failure would have come
    // sooner and a later lease would have put `false` in the list.
    const misses = [1, 2, 3].map(() => leaseTriageRow(row.id, 'a') && recordTriageMiss(row.id, 'a', 'No'));
    expect([...misses, standing(row)]).toEqual(['waiting', 'waiting', 'failed', 'failed unsorted']);
    // Only rows below the try limit are offered, so this also shows that a reset gives the tries
    // back.
    resetFailedRow(fresh(row));
    expect(offered()).toEqual([row.id]);
  });

  it('fails a row over which its workers kept dying', () => {
    const row = addRow();
    // No lease is released here. Each is taken after the one before it has lapsed, and each uses
    // up a try, as with a worker that died.
    for (const time of ['09:00', '10:00', '11:00']) expect(leaseTriageRow(row.id, time, at(time))).toBe(true);
    // At 11:01 the third lease still runs, and its worker may yet answer, so the row must not be
    // failed. By the current time that lease is over, and the row is failed although no worker
    // reported anything.
    expect(failExhaustedRows(row.mailboxId, at('11:01'))).toBe(0);
    expect(offered()).toEqual([]);
    expect(failExhaustedRows(row.mailboxId)).toBe(1);
    expect(fresh(row).lastError).toBe('No valid answer after every try.');

    // The owner can still label a failed row, which gives it an answer although no model ever gave
    // one.
    expect(labelByOwner(fresh(row))).toBe(true);
    expect(readTriageAnswer(fresh(row).triageJson)).toMatchObject({
      category: 'needs_attention',
      title: 'Flour order',
    });
  });
});

describe('placing', () => {
  it('gives a card one row', () => {
    const mailbox = theMailbox();
    const older = addCardRow(inThread('09:00'), { status: 'sending' });
    const newer = sortRow(addRow(inThread('10:00')));
    const onCard = { mailbox, cardId: older.resultId ?? '', reason: 'placed' } as const;
    // The newer mail takes over the card, and the older row is finished instead of keeping a
    // second link to it.
    expect(placeAsCard({ ...onCard, row: newer })).toBe(true);
    expect(standing(older)).toBe('done newer_message');

    // The other way round, the newer row is not finished: it loses the card and stays as a line.
    // `linkedCardIds` then returns just those of the given ids that a row links to, so `other` is
    // missing.
    placeAgain(fresh(older));
    placeAsCard({ ...onCard, row: older });
    expect(fresh(newer)).toMatchObject({ display: 'line', resultId: null });
    expect(linkedCardIds(mailbox.id, [onCard.cardId, 'other'])).toEqual(new Set([onCard.cardId]));

    seenWith(newer, ['INBOX']);
    expect(placeAsCard({ ...onCard, row: newer, from: ['done'] })).toBe(false);
  });

  it('waits after a card could not be written, gives up, and keeps the answer for a retry', () => {
    const row = sortRow(addRow());
    recordPlacementFailure(row, 'Disk full', at('10:00'));
    // The failure sets a retry time after 10:00 and no later than 10:01.
    expect([at('10:00'), at('10:01')].map((now) => rowsToPlace(row.mailboxId, now).length)).toEqual([0, 1]);
    // The failure above is the first, so the loop starts at 1 and adds one fewer than the limit:
    // with a limit of 3, two more.
    for (let tries = 1; tries < INBOX_MAX_ATTEMPTS; tries++) recordPlacementFailure(fresh(row), 'Disk full');
    expect(standing(row)).toBe('failed card_write');
    resetFailedRow(fresh(row));
    // The kept `triageJson` lets the row go straight back to placing, without being sorted again,
    // and its attempts start from 0.
    expect(rowsToPlace(row.mailboxId)).toMatchObject([{ triageJson: row.triageJson, fetchAttempts: 0 }]);
  });

  it('adopts a card for an open row, and links one that comes back with its mail', () => {
    const adopt = (rowId: string, cardId: string) =>
      adoptAsCard({ mailbox: theMailbox(), rowId, cardId, triage: answerOf() });
    const [open, read] = [addRow(), addRow({ labels: ['INBOX'] })];
    // The order matters: `open` takes card `a` first, so the offer of `b` finds it already on a
    // card. The read row is only linked to `c`, and shows as a card once its mail is unread again.
    expect([adopt(open.id, 'a'), adopt(open.id, 'b'), adopt(read.id, 'c')]).toEqual([
      'card',
      'none',
      'linked',
    ]);
    seenWith(read, UNREAD);
    expect(fresh(read)).toMatchObject({ display: 'card', resultId: 'c', triageModel: ADOPTED_TRIAGE });
  });

  it('holds an answered row again only while its card is in flight', () => {
    const row = addCardRow();
    finishRow(row, 'sent');
    // Without `inFlight` the finished row stays finished. With it the row is back on its card and
    // `handledAt` is cleared.
    expect([holdForOwnerWork(row), holdForOwnerWork(row, { inFlight: true })]).toEqual([false, true]);
    expect(fresh(row)).toMatchObject({ display: 'card', handledAt: null });
  });

  it('notes drafts on cards only', () => {
    const row = addCardRow();
    // Two failures are recorded but only the one with `counts` raises `fetchAttempts`, hence 1
    // below. The draft recorded after the row went to the room must not be written, so
    // `draftMessageId` stays null.
    for (const counts of [true, false]) recordDraft(row.id, { retryAt: at('10:00'), error: 'Busy', counts });
    markSentToRoom(row.id, 'Sent to Books');
    recordDraft(row.id, { draftMessageId: row.messageId });
    expect(fresh(row)).toMatchObject({ fetchAttempts: 1, lastError: 'Draft: Busy', draftMessageId: null });
  });

  it('reminds of a line that is due and still on Work', () => {
    const [due, notForMe] = [addLine(), addLine()];
    for (const { id } of [due, notForMe]) updateRows(theRow(id), { remindAt: at('10:00') }, at('09:00'));
    markNotForMe(notForMe.id);
    expect(dueReminders(due.mailboxId, at('09:59'))).toEqual([]);
    // The reminder is due at the very minute it is set for. The row marked as not for the owner is
    // left out although its `handledAt` is null, so that field alone does not tell whether a line
    // is still on Work.
    expect(dueReminders(due.mailboxId, at('10:00'))).toMatchObject([{ id: due.id }]);
    expect(fresh(notForMe).handledAt).toBeNull();
  });
});

it('undoes the owner’s Done, unless the conversation moved on or a line was read meanwhile', () => {
  const rows = [addCardRow(), addLine(inThread('09:00')), addLine()] as const;
  const ids = rows.map(({ id }) => id);
  // Ids without a row are skipped, and only the rows that were finished are returned.
  expect(finishByOwner([...ids, 'unknown'], 'owner_done')).toEqual(ids);
  // This mail joins the conversation of the second row, and the next line reads the third in
  // Gmail. Only the card can then be undone; the third row's reason even changes from `owner_done`
  // to `read_in_gmail`.
  addRow(inThread('10:00'));
  seenWith(rows[2], ['INBOX']);
  expect(undoOwnerFinish(theMailbox(), ids)).toMatchObject([{ id: ids[0], handledAt: null }]);
  expect(rows.map(standing)).toEqual(['on_work card placed', 'done owner_done', 'done read_in_gmail']);
});
