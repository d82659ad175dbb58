/*
 * Plays a long random day against the Inbox and then checks that the mailbox, the stored rows and
 * the cards agree. Each seed fixes one sequence of arrivals, owner actions, Gmail changes, outages
 * and interrupted runs, so a failing seed can be played again. Steps share the list of mails and
 * the random state, and refusals by the service are allowed while other errors fail the test.
 * After the last step, retries are made due and two checks let things settle before anything is
 * compared. One more check must then change nothing.
 */
import { expect, it, vi } from 'vitest';
import { timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import {
  acknowledgeRoomRecord,
  cardOwnerWork,
  deferRoomRecord,
  listRoomRecords,
  resolveUnconfirmedRoomRecord,
  sendRoomRecordChecked,
} from '#main/rooms/cards/index.ts';
import { awaitsReplyOutcome, cardIsClosed, INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { inboxRowDone, undoInboxFinish } from '../actions/finish.ts';
import { markInboxSenderRead, undoInboxSenderRead } from '../actions/gmailWrites.ts';
import { runInboxLineAction } from '../actions/lineActions.ts';
import { replyToInboxRow } from '../actions/reply.ts';
import { moveInboxRowToWork } from '../cards/placeRows.ts';
import { standing, theMailbox, WORKSPACE } from '../ledger/ledger.fixture.ts';
import { ofMailbox, selectRows, shownAs, updateRows } from '../ledger/rows.ts';
import { rowOf } from '../sync/sync.fixture.ts';
import { gmailInboxTransport } from '../sync/transport.ts';
import { check, onCard, ownerTypes, useInbox } from './inbox.fixture.ts';
import { dieDuring } from './restart.fixture.ts';

useTestDatabase();
// Ten minutes for each seed, as every one runs many full checks.
vi.setConfig({ testTimeout: 600_000 });
const { gmail, receive, markRead, markUnread } = useInbox();

const STEPS = 110;
const TEXTS = ['Could you make a sign?', 'Could you fix the van?', 'Please approve the proof.', 'Thank you.'];
/**
 * Stands for a model or a Gmail read that times out.
 */
const down = () => Promise.reject(new Error('timed out'));
const cards = () => listRoomRecords(WORKSPACE, INBOX_PROGRAM_ID);

/** Whatever is in doubt the owner takes for unsent, rightly or not. */
function ownerSaysUnsent(): void {
  for (const { row, result } of cards().filter((card) => awaitsReplyOutcome(card.result)))
    resolveUnconfirmedRoomRecord(WORKSPACE, INBOX_PROGRAM_ID, row.id, result.revision, 'not_sent');
}

/** `TAVRIN_INBOX_SEEDS=1-100` is the long form. */
const [first = 1, last = first] = (process.env.TAVRIN_INBOX_SEEDS ?? '1-3').split('-').map(Number);

// Both ends are included: 3 to 5 makes three entries, 3, 4 and 5.
it.each(Array.from({ length: last - first + 1 }, (_, index) => first + index))(
  'leaves mailbox, rows and cards in step, loses no mail and answers none twice (seed %i)',
  async (seed) => {
    // All chance in the test comes from this number, so any other source of randomness would make
    // a seed unrepeatable. Seeds start at 1, because a state of 0 would stay 0 for good.
    let state = seed * 7919;
    const pick = <Item>(items: readonly Item[]): Item => {
      // Seed 1 starts at 7919, and the first draw makes it 382,258,049. Modulo the four `TEXTS`
      // that is 1, so the first mail asks about the van. The products stay well below the largest
      // exact integer, so nothing is rounded.
      state = (state * 48_271) % 2_147_483_647;
      return items[state % items.length]!;
    };
    const mails: Mail[] = [];
    // With a mail given, the new one joins its thread and gets no subject here; otherwise it
    // starts a thread, numbered from `Job 0`.
    const arrive = (inReplyTo?: Mail) =>
      mails.push(
        receive({
          text: pick(TEXTS),
          at: Date.now(),
          ...(inReplyTo ? { inReplyTo } : { subject: `Job ${mails.length}` }),
        }),
      );
    // Draws its own mail from those shown as cards and ignores the one the loop has drawn. With no
    // card it does nothing, which also keeps `pick` from an empty list.
    const withCard = (act: (mail: Mail) => unknown) => () => {
      const shown = mails.filter((mail) => rowOf(mail)?.display === 'card');
      return shown.length > 0 && act(pick(shown));
    };
    const onRow = (act: (rowId: string) => unknown) => (mail: Mail) => act(rowOf(mail)?.id ?? '');
    const lineAction = (rowId: string) =>
      runInboxLineAction(WORKSPACE, { rowId, action: pick(['mark_read', 'archive', 'remind_me'] as const) });
    // Being async, it turns a throw from `ownerTypes` into a rejection, so that the `catch` and
    // `finally` of its callers still take effect.
    const send = async (mail: Mail) => ownerTypes(mail, 'Gladly.') && sendRoomRecordChecked(...onCard(mail));
    // `upTo(3)` draws 1, 2 or 3.
    const upTo = (most: number) => pick(Array.from({ length: most }, (_, index) => index + 1));
    // An entry listed twice is twice as likely. Bare `arrive` receives the drawn mail and so
    // answers it, while `() => arrive()` starts a new thread. Adding, removing or reordering
    // entries changes what each seed plays.
    const steps: ((mail: Mail) => unknown)[] = [
      () => arrive(),
      arrive,
      arrive,
      markRead,
      markUnread,
      ({ id }) => gmail.mailbox.relabel(id, { remove: ['INBOX'] }),
      (inReplyTo) => gmail.mailbox.ownerWrites({ inReplyTo, text: 'From my phone.' }),
      ({ id }) => gmail.mailbox.relabel(id, { add: ['TRASH'], remove: ['INBOX'] }),
      ({ id }) => gmail.mailbox.relabel(id, { add: ['INBOX'], remove: ['TRASH'] }),
      ({ id }) => gmail.mailbox.delete(id),
      () => gmail.mailbox.expireHistory(),
      () => dieDuring(upTo(40), check),
      (mail) => arrive(pick([mail, undefined])) && dieDuring(upTo(40), check),
      onRow((rowId) => dieDuring(upTo(5), () => lineAction(rowId))),
      onRow((rowId) => dieDuring(upTo(10), () => replyToInboxRow(WORKSPACE, rowId))),
      withCard((mail) => dieDuring(upTo(12), () => send(mail))),
      withCard((mail) => {
        // The fault is drawn anew each time, and `heal` runs whether or not the send succeeds, or
        // the outage would spill into later steps.
        gmail.fail('send', pick(['drop', 'drop-after', { status: 500 }] as const));
        return send(mail).finally(() => gmail.heal());
      }),
      ownerSaysUnsent,
      () => {
        gmail.fail(pick(['history', 'list', 'message', 'thread'] as const), { status: 400 }, upTo(3));
        return check().finally(() => gmail.heal());
      },
      onRow((rowId) => moveInboxRowToWork(WORKSPACE, rowId)),
      onRow((rowId) => Promise.all([lineAction(rowId).catch(ignoreRefusal), check()])),
      onRow((rowId) => {
        gmail.fail('modify', pick(['drop', 'drop-after'] as const));
        return lineAction(rowId).finally(() => gmail.heal());
      }),
      onRow((rowId) => Promise.all([replyToInboxRow(WORKSPACE, rowId).catch(ignoreRefusal), check()])),
      onRow(async (id) =>
        undoInboxSenderRead(WORKSPACE, (await markInboxSenderRead(WORKSPACE, [id])).rowIds),
      ),
      onRow((rowId) => {
        inboxRowDone(WORKSPACE, rowId);
        undoInboxFinish(WORKSPACE, [rowId]);
      }),
      withCard((mail) => ownerTypes(mail, 'Half a thought', false)),
      withCard((mail) => Promise.all([send(mail).catch(ignoreRefusal), check()])),
      withCard((mail) => deferRoomRecord(...onCard(mail))),
      withCard((mail) => acknowledgeRoomRecord(...onCard(mail))),
      () => check(),
      () => check(),
      () => Promise.all([check(), check()]),
      () =>
        check(
          pick([
            { draftCall: down },
            { call: down },
            { transport: { ...gmailInboxTransport, thread: down } },
          ]),
        ),
    ];
    // One check on the empty mailbox, then four mails, so that `pick(mails)` has something to draw
    // from at the first step.
    await check();
    for (let step = 0; step < 4; step++) arrive();
    // The step is drawn before the mail, and the async wrapper also catches steps that throw at
    // once. Each step is awaited before the next begins; overlap happens only inside those that
    // use `Promise.all`.
    for (let step = 0; step < STEPS; step++)
      await (async () => pick(steps)(pick(mails)))().catch(ignoreRefusal);
    // Clears the waiting times left by failed attempts, so that the two checks below can take up
    // every row now.
    updateRows(ofMailbox(theMailbox().id), { nextAttemptAt: null }, timestamp());
    await check();
    await check();

    const open = cards().filter(({ result }) => !cardIsClosed(result.status));
    const cardRows = selectRows(shownAs('card')).all();
    // Holds in both directions: no open card without a row that shows it, and no card row that
    // points to a closed or missing card.
    expect(new Set(cardRows.map(({ resultId }) => resultId))).toEqual(new Set(open.map(({ row }) => row.id)));
    const threads = open.map(({ result }) => result.gmail?.threadId);
    // A thread has at most one open card.
    expect(threads).toEqual([...new Set(threads)]);
    for (const mail of mails) {
      const row = rowOf(mail);
      // Live means still in the mailbox, unread and in the inbox. Such a mail must be on Work,
      // failed, or done for one of the reasons named; losing it shows up here.
      const isLive =
        gmail.mailbox.messages.has(mail.id) && ['UNREAD', 'INBOX'].every((it) => mail.labels.includes(it));
      const card = open.find((record) => record.row.id === row?.resultId)?.result;
      if (isLive)
        expect(standing(row)).toMatch(
          /^(?:on_work|failed|done (?:newer_message|replied_in_gmail|sent|handled))/,
        );
      else if (row && row.state !== 'done') expect(card && cardOwnerWork(card)).toBeTruthy();
      // Only live mails set aside for a newer one go on to the last test.
      if (!isLive || row?.stateReason !== 'newer_message') continue;
      // It waits only behind a mail that is on Work, or that the owner has dealt with.
      const newer = mails.filter(({ threadId, at }) => threadId === mail.threadId && at > mail.at);
      // One match among the newer mails of the thread is enough. With no newer mail the joined
      // text is empty and does not match, so a mail cannot wait behind nothing.
      expect(newer.flatMap((it) => (rowOf(it) ? standing(rowOf(it)) : [])).join()).toMatch(
        /on_work|failed|done (?:replied_in_gmail|sent|handled|owner_)/,
      );
    }
    // No card may be left halfway through a send, whatever was interrupted.
    expect(open.map(({ result }) => result.status)).not.toContain('sending');
    const repliedTo = gmail.mailbox.sent.map((mail) => mail.header('In-Reply-To'));
    // No message is answered twice as Gmail sees it; the receipts on the cards are held to the
    // same below.
    expect(repliedTo).toEqual([...new Set(repliedTo)]);
    const answered = cards().flatMap(({ result }) => (result.receipt ? result.gmail?.messageId : []));
    expect(answered).toEqual([...new Set(answered)]);

    // Whole rows and cards are compared, so a check that finds nothing new may not rewrite even a
    // single field.
    const settled = [selectRows().all(), cards()];
    await check();
    expect([selectRows().all(), cards()]).toEqual(settled);
  },
);

/**
 * Lets through only what the service refuses by design, such as an action that no longer fits the
 * card. Anything else is thrown again and fails the seed.
 */
function ignoreRefusal(error: unknown): void {
  if (!(error instanceof ServiceError)) throw error;
}
