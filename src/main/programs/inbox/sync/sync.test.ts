/*
 * Tests the sync against a simulated Gmail mailbox and a test database. Most cases change the
 * mailbox, run `syncOnce` and compare the standing of the rows, with failures brought in by
 * replacing single operations of the transport. They cover history, the repairs beside it, the
 * choice of tabs, and a random run that must end with ledger and Gmail in agreement. The last
 * group calls the real transport and writer directly, without a pass.
 */
import { describe, expect, it } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { getDb, inboxMailboxes, inboxMessages } from '#main/db/index.ts';
import { INTAKE, openChannel } from '#main/email/channel/channel.fixture.ts';
import { gmailStateFromLabels, isLiveGmailState } from '#shared/inbox/index.ts';
import type { Mail, NewMail } from '#tests/support/standIns/gmail/mailbox.ts';
import { GMAIL_CONNECTION, OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { at, fresh, sortRow, standing, theMailbox, UNREAD, WORKSPACE } from '../ledger/ledger.fixture.ts';
import { LeaseLost, updateMailbox } from '../ledger/mailboxes.ts';
import { placeAsCard } from '../ledger/placement.ts';
import { recordInboxReceipt, settleInboxReceipt } from '../ledger/receipts.ts';
import { recoverInboxLedger } from '../ledger/recoverInboxLedger.ts';
import { selectRows, storedGmail } from '../ledger/rows.ts';
import { backfillMailbox } from './coverage.ts';
import { PageUnreadable } from './intake.ts';
import { checkInboxTabsShown, inboxReadTabs, storeInboxChosenTabs } from './readTabs.ts';
import { rowOf, syncOnce } from './sync.fixture.ts';
import { gmailInboxTransport as real, isSignInError, type InboxTransport } from './transport.ts';
import { gmailInboxWriter, InboxWriteRefused } from './writer.ts';

useTestDatabase();
const gmail = useGmail();

const HOUR = 3_600_000;
const receive = (mail: NewMail = {}) =>
  gmail.mailbox.receive({ from: 'Ana <ana@mill.example>', text: 'Hi', ...mail });
const hoursAgo = (hours: number, mail: NewMail = {}) => receive({ at: Date.now() - hours * HOUR, ...mail });
const markRead = (mail: Mail) => gmail.mailbox.relabel(mail.id, { remove: ['UNREAD'] });
/**
 * One text for each mail, such as 'new synced', or null for a mail without a row.
 */
const standings = (...mails: Mail[]) => mails.map(rowOf).map((row) => row && standing(row));

/** Reads of these messages fail, and no others. */
const unable = (mails: Mail[], text = 'Backend Error'): Partial<InboxTransport> => ({
  async metadata(connectionId, id) {
    if (mails.some((mail) => mail.id === id)) throw new Error(text);
    return real.metadata(connectionId, id);
  },
});

describe('following history', () => {
  it('takes the unread mail first, then whatever happens in Gmail', async () => {
    // `old` is already read, so the first run passes over it and counts the three others.
    const [old, read, deleted, asked] = [
      hoursAgo(90, { labels: ['INBOX'] }),
      hoursAgo(3),
      hoursAgo(2),
      hoursAgo(1),
    ];
    await syncOnce();
    expect(standings(old, read)).toEqual([null, 'new first_run']);
    expect(theMailbox()).toMatchObject({
      unreadAtFirstRun: 3,
      reviewedCount: 3,
      backfillOldestAt: rowOf(read)?.receivedAt,
    });
    // As a card, `asked` shows below that a note to oneself leaves it on work, while a reply
    // closes it.
    placeAsCard({
      mailbox: theMailbox(),
      row: sortRow(fresh(rowOf(asked))),
      cardId: 'card',
      reason: 'placed',
    });

    await openChannel();
    markRead(read);
    gmail.mailbox.relabel(old.id, { add: ['UNREAD'] });
    // `imported` is dated before everything else but arrives after the first run, and still gets a
    // row. `old`, merely unread again, gets none.
    const [fleeting, toRoom, imported] = [receive(), receive({ to: INTAKE }), hoursAgo(99)];
    // `fleeting` comes and goes between two passes, so there is nothing left to store, whereas
    // `deleted` has a row to close.
    for (const { id } of [deleted, fleeting]) gmail.mailbox.delete(id);
    // Written in the thread of `asked` but addressed to the owner: it counts as new mail, not as
    // an answer.
    const note = gmail.mailbox.ownerWrites({ inReplyTo: asked, to: OWNER });
    await syncOnce();
    expect(standings(read, deleted, asked, note)).toEqual([
      'done read_in_gmail',
      'done deleted_in_gmail',
      'on_work card placed',
      'new synced',
    ]);
    expect(standings(old, fleeting, imported)).toEqual([null, null, 'new synced']);
    expect(rowOf(toRoom)).toMatchObject({ stateReason: 'alias_mail', claimLabel: 'Handled in another room' });

    const reply = gmail.mailbox.ownerWrites({ inReplyTo: asked });
    const { repliedThreads, counts } = await syncOnce();
    expect(standings(asked, reply)).toEqual(['done replied_in_gmail', null]);
    expect([[...repliedThreads], counts.closed]).toEqual([[asked.threadId], 1]);
  });

  it('misses nothing that arrives while the first run lists', async () => {
    // A mail arrives after each listing has been answered, so that listing cannot hold it. The
    // next pass must find it through history, from the baseline taken before the listing.
    const listUnread: InboxTransport['listUnread'] = (...given) => real.listUnread(...given).finally(receive);
    await syncOnce({ transport: { listUnread } });
    expect((await syncOnce()).counts.stored).toBe(1);
  });

  it('moves the cursor only with the last page, and replays the others harmlessly', async () => {
    const { historyCursor } = (await syncOnce()).mailbox;
    gmail.mailbox.pageSize = 2;
    const mails = Array.from({ length: 5 }, () => receive());
    // Only the first page gets through: a request with a page token is refused.
    const history: InboxTransport['history'] = (id, cursor, page) =>
      page ? Promise.reject(new Error('Down')) : real.history(id, cursor);
    await expect(syncOnce({ transport: { history } })).rejects.toThrow('Down');
    expect(theMailbox().historyCursor).toBe(historyCursor);

    // Five mails in pages of two: the failed pass kept the first two, so replaying from the old
    // cursor adds three.
    expect((await syncOnce()).counts.stored).toBe(3);
    expect(standings(...mails)).toEqual(mails.map(() => 'new synced'));
    expect(theMailbox().historyCursor).toBe(String(gmail.mailbox.historyId));
  });

  it('stores nothing of a page that fails as a whole, and a placeholder for one message that does', async () => {
    const { historyCursor } = (await syncOnce()).mailbox;
    const [good, bad] = [receive(), receive()];
    // Another worker takes the lease while the headers are being read, so the pass must stop
    // before it writes what it read.
    const takenOver: InboxTransport['metadata'] = (...given) => {
      getDb()
        .update(inboxMailboxes)
        .set({ syncLeaseOwner: 'other', syncLeaseUntil: at('09:00') })
        .run();
      return real.metadata(...given);
    };
    const pass = (transport: Partial<InboxTransport>) => syncOnce({ transport });
    // Four ways to fail before the write: no message of several readable, a sign-in error, a
    // connection that is gone, and a lost lease. The sign-in error ends the pass even though
    // `good` was read.
    await expect(pass(unable([good, bad]))).rejects.toThrow(PageUnreadable);
    await expect(pass(unable([bad], 'Google API error: invalid_grant'))).rejects.toThrow('invalid_grant');
    await expect(pass({ ...unable([bad]), ready: async () => false })).rejects.toThrow('went away');
    await expect(pass({ metadata: takenOver })).rejects.toThrow(LeaseLost);
    expect([standings(good, bad), theMailbox().historyCursor]).toEqual([[null, null], historyCursor]);

    // One failure beside a success, with the connection still ready, is blamed on the message: it
    // gets a placeholder and the rest goes on.
    await syncOnce({ transport: unable([bad]) });
    expect(standings(good, bad)).toEqual(['new synced', 'failed unreadable']);
    // Makes the placeholder due, so that the next pass reads it again instead of waiting.
    getDb()
      .update(inboxMessages)
      .set({ nextAttemptAt: at('09:00') })
      .run();
    await syncOnce();
    expect(rowOf(bad)).toMatchObject({ stateReason: 'retry', senderAddress: 'ana@mill.example' });
  });
});

describe('repairs', () => {
  it.each([
    ['expired', 'new recovered'],
    ['silent', 'new reconcile_repair'],
  ])('catch up when history is %s', async (fault, ofMissed) => {
    const [kept, read, deleted, unreadAgain] = [hoursAgo(9), hoursAgo(8), hoursAgo(7), hoursAgo(6)];
    await syncOnce();
    // Closes the row of `unreadAgain` first, so that the repair has a closed row to reopen.
    markRead(unreadAgain);
    await syncOnce();

    markRead(read);
    gmail.mailbox.delete(deleted.id);
    gmail.mailbox.relabel(unreadAgain.id, { add: ['UNREAD'] });
    const missed = receive();
    if (fault === 'expired') gmail.mailbox.expireHistory();
    else {
      // With its history emptied, Gmail reports no changes and no error. Only a reconcile can
      // notice them, and the old time makes one due.
      gmail.mailbox.history = [];
      updateMailbox(theMailbox().id, { lastReconcileAt: at('09:00') });
    }
    await syncOnce();
    // The reason on `missed` tells which repair stored it: recovery lists with its own reason
    // before it reconciles, so the reconcile then finds the row known.
    expect(standings(kept, read, deleted, unreadAgain, missed)).toEqual([
      'new first_run',
      'done read_in_gmail',
      'done deleted_in_gmail',
      'new live_again',
      ofMissed,
    ]);
    // A repair must leave nothing over: the following pass neither recovers again nor reads a
    // single header.
    expect((await syncOnce()).counts).toMatchObject({ recovered: 0, metadataReads: 0 });
  });

  it('reach further back only when the owner asks', async () => {
    // There are 201 unread mails, and the first run stops at the newest 200, which leaves out
    // exactly this one.
    const oldest = hoursAgo(300);
    for (let hours = 200; hours > 0; hours--) hoursAgo(hours);
    await syncOnce();
    expect([rowOf(oldest), theMailbox().reviewedCount]).toEqual([null, 200]);
    // The first request finds `oldest` and raises the count from 200 to 201. The second lists
    // nothing without a row, so count and reach stay.
    for (const _ of ['finds one', 'finds none']) {
      await syncOnce({ pass: backfillMailbox });
      expect(theMailbox()).toMatchObject({
        reviewedCount: 201,
        backfillOldestAt: fresh(rowOf(oldest)).receivedAt,
      });
    }
  });

  it('review a choice of tabs once, and follow what Gmail shows in Primary', async () => {
    const inTab = (hours: number, tab: string) => hoursAgo(hours, { labels: [...UNREAD, `CATEGORY_${tab}`] });
    // Gmail shows a tab for updates only, so social mail stands in Primary despite its label.
    gmail.mailbox.tabs = ['updates'];
    const [update, social] = [inTab(9, 'UPDATES'), inTab(5, 'SOCIAL')];
    const primary = { tabs: ['primary'] } as const;
    await syncOnce(primary);
    // Its label names a tab that is not read, but Gmail lists it in Primary, so it must end up
    // open like `social`.
    const laterSocial = inTab(1, 'SOCIAL');
    await syncOnce(primary);
    expect(standings(update, social, laterSocial)).toEqual([null, 'new first_run', 'new live_again']);

    // A choice not seen before is reviewed from the newest mail down. `social` is known by then,
    // so only `update` is added and the count goes from 1 to 2.
    await syncOnce({ tabs: ['updates', 'primary'] });
    expect(standings(update)).toEqual(['new backfill']);
    // Social mail now leaves Primary. Going back to the earlier choice restores its own reach,
    // that of `social`, and adds nothing to the count.
    gmail.mailbox.tabs = ['updates', 'social'];
    await syncOnce(primary);
    expect(standings(update, social)).toEqual(['done tab_excluded', 'done tab_excluded']);
    expect(theMailbox()).toMatchObject({ reviewedCount: 2, backfillOldestAt: rowOf(social)?.receivedAt });
  });

  it('read the whole inbox of a mailbox without tabs, also while Gmail does not say', async () => {
    theMailbox();
    storeInboxChosenTabs(WORKSPACE, ['social']);
    // Gmail has not been asked yet, so its tabs are unknown and the owner's choice holds.
    expect(inboxReadTabs(WORKSPACE)).toEqual(['social']);
    gmail.mailbox.tabs = [];
    receive({ labels: [...UNREAD, 'CATEGORY_UPDATES'] });
    await checkInboxTabsShown(WORKSPACE);
    gmail.fail('list', { status: 400 }, Infinity);
    // `force` passes over the answer kept from the check before, so Gmail really is asked and
    // fails. The kept empty list stands, and the choice of 'social' remains without effect.
    expect(await checkInboxTabsShown(WORKSPACE, real, { force: true })).toEqual([]);
    expect(inboxReadTabs(WORKSPACE)).toHaveLength(5);
  });
});

// Ninety random steps mix changes in Gmail, failing passes and the owner's own actions. What
// happens on the way is not checked, only that one undisturbed pass at the end brings both sides
// together.
it.each([1, 2, 3])('ends in step with Gmail, whatever happened on the way (seed %i)', async (seed) => {
  let state = seed * 7919;
  // A multiplicative generator, so that a seed repeats its run exactly. The start is not zero and
  // the modulus is prime, so the state never becomes zero; the products stay small enough for
  // exact integers. Seed 1 first gives 7919 × 48271 = 382258049, which for nine events picks index
  // 5.
  const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
  let clock = Date.now();
  const arrive = (mail?: NewMail) => receive({ at: (clock += 1000), ...mail });
  const all = () => [...gmail.mailbox.messages.values()];
  // In an empty mailbox the limit becomes 1, index 0 finds nothing, and a new mail arrives
  // instead.
  const any = () => all()[below(all().length || 1)] ?? arrive();
  // About one call in four fails, drawn anew for each call and before Gmail is asked.
  const flaky =
    <Given extends unknown[], Answer>(call: (...given: Given) => Promise<Answer>) =>
    (...given: Given) =>
      below(4) === 0 ? Promise.reject(new Error('Down')) : call(...given);
  const transport = {
    history: flaky(real.history),
    metadata: flaky(real.metadata),
    listUnread: flaky(real.listUnread),
  };
  // A pass may fail with 'Down' only; another message fails the test.
  const flakySync = () => syncOnce({ transport }).catch((error: Error) => expect(error.message).toBe('Down'));
  const events: (() => unknown)[] = [
    () => arrive(),
    () => arrive({ inReplyTo: any(), to: OWNER }),
    () => markRead(any()),
    () => gmail.mailbox.relabel(any().id, { add: UNREAD }),
    () => gmail.mailbox.relabel(any().id, { remove: ['INBOX'] }),
    () => below(3) === 0 && gmail.mailbox.delete(any().id),
    () => below(3) === 0 && gmail.mailbox.expireHistory(),
    flakySync,
    async () => {
      // The receipt comes before the write to Gmail, so a pass or a restart in between meets an
      // action whose result is still open.
      const ids = [any().id];
      recordInboxReceipt(WORKSPACE, ids, 'mark_read', 'line');
      const outcome = (['done', 'unconfirmed', 'restart'] as const)[below(3)] ?? 'done';
      // A 'done' needs the write to have happened. With the other two outcomes it is left to
      // chance, since the ledger cannot know either.
      if (outcome === 'done' || below(2)) await gmailInboxWriter.write(GMAIL_CONNECTION, 'mark_read', ids);
      if (below(2)) await flakySync();
      // Here the receipt is never settled, as when the program stops halfway; the recovery has to
      // deal with it.
      if (outcome === 'restart') recoverInboxLedger();
      else settleInboxReceipt(WORKSPACE, ids, 'mark_read', outcome, { ownerReason: 'owner_marked_read' });
    },
  ];
  // Small pages make listings and history take several requests, so a pass can also break off
  // between two pages.
  gmail.mailbox.pageSize = 4;
  await syncOnce();
  // Later mail is dated from the end of the first run on, each a second after the one before, so
  // no two arrivals share a time.
  clock = Date.now();
  for (let step = 0; step < 90; step++) await events[below(events.length)]?.();
  getDb()
    .update(inboxMessages)
    .set({ nextAttemptAt: at('09:00') })
    .run();
  // Nothing fails in this pass, and the placeholders have just been made due, so they too are
  // read.
  await syncOnce();

  const unread = all().filter(({ labels }) => isLiveGmailState(gmailStateFromLabels(labels)));
  const rows = selectRows().all();
  const live = rows.filter((row) => isLiveGmailState(storedGmail(row)));
  const open = rows.filter((row) => row.state !== 'done');
  // Sets, because order does not matter: the ledger must hold as live exactly the mail that is
  // unread in Gmail's inbox, none missing and none left over.
  expect(new Set(live.map(({ messageId }) => messageId))).toEqual(new Set(unread.map(({ id }) => id)));
  // Every open row must be live. The other way round, a live row may be done only because a newer
  // message took its place.
  expect(live).toEqual(expect.arrayContaining(open));
  expect(live.filter((row) => row.state === 'done' && row.stateReason !== 'newer_message')).toEqual([]);
});

describe('Gmail itself', () => {
  it('gives a mail’s text, original and thread, and null for one that it no longer has', async () => {
    const { id } = receive({
      text: 'See https://mill.example/order',
      html: '<a href="https://mill.example/order">Order</a>',
    });
    // The same link stands in the text and in the HTML but must come out once: the array has to
    // match in length too.
    expect(await real.excerpt(GMAIL_CONNECTION, id, { maxChars: 0 })).toMatchObject({
      replyAddressOk: true,
      links: [{ url: 'https://mill.example/order' }],
    });
    expect((await real.original(GMAIL_CONNECTION, id))?.html).toContain('Order');
    expect((await real.thread(GMAIL_CONNECTION, id)).recipient).toBe('ana@mill.example');
    gmail.mailbox.delete(id);
    // The operations are called apart from their object, so they must work without `this`.
    for (const read of [real.metadata, real.excerpt, real.original])
      expect(await read(GMAIL_CONNECTION, id)).toBeNull();
  });

  // The status alone does not decide: of the two 403 answers, only the one about scopes asks for a
  // new sign-in.
  it.each([
    [401, 'Invalid Credentials', true],
    [403, 'Request had insufficient authentication scopes.', true],
    [403, 'User-rate limit\n  exceeded', false],
  ])('refuses with %i %j', async (status, message, needsSignIn) => {
    gmail.fail('profile', { status, message }, Infinity);
    const error = await real.profile(GMAIL_CONNECTION).catch((thrown: Error) => thrown.message);
    // The pattern allows single spaces only, so the line break and the double space in the third
    // message must have been folded into one.
    expect(error).toMatch(/^Gmail gmail_pilot_profile failed: Google API error: \S+( \S+)*$/);
    expect(isSignInError(error)).toBe(needsSignIn);
  });

  it('takes the owner’s writes', async () => {
    const plain = receive();
    const list = receive({ headers: { 'List-Unsubscribe': '<mailto:leave@news.example>' } });
    const { write, canWrite } = gmailInboxWriter;
    await write(GMAIL_CONNECTION, 'archive', [plain.id, list.id]);
    expect([...plain.labels, ...list.labels]).not.toContain('INBOX');
    // `plain` has no unsubscribe header. Beside a mail that has one it does no harm, but alone, as
    // below, it is refused.
    expect(await write(GMAIL_CONNECTION, 'unsubscribe', [list.id, plain.id])).toEqual({
      unsubscribe: { method: 'mailto', to: 'leave@news.example' },
    });
    await expect(write(GMAIL_CONNECTION, 'unsubscribe', [plain.id])).rejects.toThrow(InboxWriteRefused);

    expect(canWrite(GMAIL_CONNECTION, 'archive')).toBe(true);
    // Permission to write is looked up at each call, so it ends with the connection.
    await mcpBridge.disconnect(GMAIL_CONNECTION);
    expect(canWrite(GMAIL_CONNECTION, 'archive')).toBe(false);
  });
});
