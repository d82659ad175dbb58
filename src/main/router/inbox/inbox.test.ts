import { describe, expect, it, vi } from 'vitest';
import { getDb, llmUsage, timestamp, todos } from '#main/db/index.ts';
import { configureEmailChannel, gmailTransport, setEmailChannelEnabled } from '#main/email/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { isInboxKickRunning } from '#main/programs/inbox/common.ts';
import { cardOf, check, onCard, ownerTypes, useInbox } from '#main/programs/inbox/jobs/inbox.fixture.ts';
import { storeUnreadableRow } from '#main/programs/inbox/ledger/arrivals.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { markRoomSetupInterview } from '#main/rooms/setup/firstUse.ts';
import { getRoomRecord, changeRoomRecord } from '#main/rooms/cards/index.ts';
import {
  answerOf,
  fresh,
  receiptsOf,
  standing,
  theMailbox,
  WORKSPACE,
} from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { theRow, updateRows, type RowColumns } from '#main/programs/inbox/ledger/rows.ts';
import { rowOf } from '#main/programs/inbox/sync/sync.fixture.ts';
import { changeGmailConnection } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { pauseRoom } from '#main/rooms/jobs/index.ts';
import { setProgramRoomBudget } from '#main/rooms/jobs/index.ts';
import type { InboxSummaryEvent } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { Mail, NewMail } from '#tests/support/standIns/gmail/mailbox.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { programsRouter } from '../programs/index.ts';
import { inboxRouter } from './index.ts';

useTestDatabase();
const { gmail, models, receive, markRead } = useInbox();
/**
 * The caller still runs input parsing and the guard. Most calls name no workspace, so the default
 * of the schema has to be the workspace that the fixtures fill.
 */
const inbox = inboxRouter.createCaller({});
const programs = programsRouter.createCaller({});

/**
 * Looked up on each call, because actions and checks change the row and a copy kept from before
 * would show the old standing.
 */
const row = (mail: Mail) => fresh(rowOf(mail));
const on = (mail: Mail) => ({ rowId: row(mail).id });
/**
 * Writes columns straight into the row, for states that would otherwise take days or a certain
 * model answer to reach.
 */
const setRow = (mail: Mail, columns: RowColumns) => updateRows(theRow(row(mail).id), columns, timestamp());
/**
 * Gives epoch milliseconds: minutesAgo(5) lies 300,000 ms back. It dates the earlier mail of a
 * conversation.
 */
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
/**
 * Plain news that asks for nothing, whereas a bare receive() asks for a new sign and needs the
 * owner. The spread comes last, so a text in mail replaces this one.
 */
const note = (mail: NewMail = {}) => receive({ text: 'The van is back from the garage today.', ...mail });
/**
 * The mailto address in the List-Unsubscribe header is what unsubscribeAddress returns and where
 * the unsubscribe email goes.
 */
const newsletter = (subject = 'Sign news') =>
  note({
    from: 'Shop <news@shop.example>',
    subject,
    headers: { 'List-Unsubscribe': '<mailto:leave@shop.example>' },
  });
const lines = async () => (await inbox.work({})).view.cards.flatMap((card) => card.lines);
/**
 * Gives undefined when the mail has no line on Work, hence the optional chaining where it is used.
 */
const lineOf = async (mail: Mail) => (await lines()).find(({ sourceItemId }) => sourceItemId === mail.id);
const calls = (route: string) => gmail.requests.filter((request) => request.route === route).length;
/**
 * A check started through the router outlives the call, so a test has to wait here before it looks
 * at the result.
 */
const idle = () => vi.waitFor(() => expect(isInboxKickRunning(WORKSPACE)).toBe(false));
/**
 * Lowers the limit instead of adding usage. Tests call it after the check whose mail should still
 * be sorted.
 */
const spendBudget = () => setProgramRoomBudget(WORKSPACE, INBOX_PROGRAM_ID, 0.01);

/**
 * The mails are received while the argument is being built, so they are in the mailbox before the
 * check starts. Handing them back lets a test receive, check and destructure in one statement; as
 * const on a list keeps it a tuple.
 */
async function checked<Mails>(mails: Mails): Promise<Mails> {
  await check();
  return mails;
}

it('shows a click’s check as running until its mail is on Work, and refuses everything while the ledger is off', async () => {
  const mail = receive();
  // The mail is already in the mailbox, but the panel knows no account until a check has run.
  expect(await inbox.work({})).toMatchObject({ account: null, firstRun: { phase: 'waiting' } });
  await inbox.check({});
  expect((await inbox.work({})).running).toBe(true);
  await idle();
  expect(await inbox.work({})).toMatchObject({
    countsLine: '1 needs you',
    firstRun: { phase: 'finished', message: 'Reviewed all 1 unread email: 1 needs you.' },
  });
  expect((await inbox.email(on(mail))).text).toBe('Could you make us a new sign?');
  // The index of programs comes from another router and has to agree with the panel: one mail
  // reviewed, one waiting.
  expect((await programs.indexSummary({ workspaceId: WORKSPACE }))[INBOX_PROGRAM_ID]).toMatchObject({
    lastReview: { reviewed: 1 },
    attention: { label: '1 to review' },
  });

  setProgramFlag(WORKSPACE, 'programs.inboxLedger', false);
  await expect(inbox.lineAction({ ...on(mail), action: 'archive' })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
  });
  // The guard threw before the handler ran, so the mail keeps its label.
  expect(mail.labels).toContain('INBOX');
});

describe('writes to Gmail', () => {
  // Each entry holds the action, the label that it takes away and the standing expected after the
  // next check.
  it.each([
    ['mark_read', 'UNREAD', 'done owner_marked_read'],
    ['archive', 'INBOX', 'done owner_archived'],
  ] as const)('%s covers the conversation and closes its card', async (action, label, end) => {
    const first = receive({ at: minutesAgo(5) });
    // The note belongs to no conversation here and serves as the control: it is the one that must
    // keep its label.
    const [second, other] = await checked([receive({ inReplyTo: first }), note()] as const);
    // Only the second mail is named, yet the first loses its label too, because the change covers
    // the whole conversation.
    await inbox.lineAction({ ...on(second), action });
    expect([first, second, other].map(({ labels }) => labels.includes(label))).toEqual([false, false, true]);
    await check();
    expect(standing(row(second))).toBe(end);
    expect(cardOf(second).status).toBe('completed');
    // The row is finished, so a repeated click is refused.
    await expect(inbox.lineAction({ ...on(second), action })).rejects.toMatchObject({ code: 'BAD_REQUEST' });
  });

  it('puts an archived conversation back, as one line', async () => {
    const first = receive({ at: minutesAgo(5) });
    const [second] = await checked([receive({ inReplyTo: first })] as const);
    await inbox.lineAction({ ...on(second), action: 'archive' });
    await inbox.undoArchive(on(second));
    expect([first, second].map(({ labels }) => labels.includes('INBOX'))).toEqual([true, true]);
    await check();
    // A standing begins with the state, so the split turns 'on_work card placed' into 'on_work'.
    // Both mails are in the inbox again, but only the newer one stands for the conversation on
    // Work.
    expect([first, second].map((mail) => standing(row(mail)).split(' ')[0])).toEqual(['done', 'on_work']);
    // The row is back on Work, so there is no archiving left to undo.
    await expect(inbox.undoArchive(on(second))).rejects.toThrow('moved on');
  });

  it('tells a refusal from a lost answer, and counts the lost one once Gmail shows it', async () => {
    const mail = await checked(note());
    const archive = () => inbox.lineAction({ ...on(mail), action: 'archive' });
    // A 400 is a clear refusal and leaves a failed receipt. With 'drop-after' the change is made
    // but its answer is lost, so that receipt stays unconfirmed until a check sees the mailbox.
    gmail.fail('modify', { status: 400 });
    await expect(archive()).rejects.toThrow('Gmail could not make this change. Try again.');
    gmail.fail('modify', 'drop-after');
    await expect(archive()).rejects.toThrow('Gmail did not confirm the change.');
    expect(receiptsOf(row(mail)).map(({ state }) => state)).toEqual(['failed', 'unconfirmed']);
    expect((await lineOf(mail))?.note).toContain('did not confirm');
    await check();
    expect(standing(row(mail))).toBe('done owner_archived');
    // One request for each click. The check settled the lost one from what Gmail shows and did not
    // send the change again.
    expect(calls('modify')).toBe(2);
  });

  it('neither offers nor makes a change that the connection may not make', async () => {
    const mail = await checked(note());
    // This scope allows reading only, so label changes and replies both have to be refused.
    changeGmailConnection({ oauthScopes: ['https://www.googleapis.com/auth/gmail.readonly'] });
    expect((await lineOf(mail))?.row).toMatchObject({ markRead: false, archive: false });
    await expect(inbox.lineAction({ ...on(mail), action: 'mark_read' })).rejects.toThrow('can’t mark');
    await expect(inbox.reply(on(mail))).rejects.toThrow('can’t reply');
    // No receipt at all shows that the refusal came before any attempt was recorded.
    expect(receiptsOf(row(mail))).toEqual([]);
  });

  it('unsubscribes once and only when confirmed, and learns from it until the rule is removed', async () => {
    const [mail] = await checked([newsletter(), newsletter('More news')] as const);
    const buttons = async () => (await lines()).map((line) => line.row?.main);
    // Two mails from one sender share a single button. The line without a main action drops out
    // through filter(Boolean).
    expect((await buttons()).filter(Boolean)).toEqual([{ action: 'unsubscribe', label: 'Unsubscribe' }]);
    const unsubscribe = (confirmed: boolean) =>
      inbox.lineAction({ ...on(mail), action: 'unsubscribe', confirmed });
    await expect(unsubscribe(false)).rejects.toThrow('Confirm');
    expect(await inbox.unsubscribeAddress(on(mail))).toBe('leave@shop.example');
    // Neither the refused click nor the question for the address has sent anything.
    expect(gmail.mailbox.sent).toEqual([]);
    // Both clicks start before either has finished, so the second must be stopped while the first
    // is still under way. With allSettled both outcomes can be read, where Promise.all would
    // throw. The click after this one covers the case where the first is long done.
    const clicks = await Promise.allSettled([unsubscribe(true), unsubscribe(true)]);
    expect(clicks.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
    await expect(unsubscribe(true)).rejects.toThrow('already');
    expect(calls('send')).toBe(1);
    expect((await buttons()).filter(Boolean)).toEqual([{ status: 'Unsubscribed' }]);

    // Four days are 4 * 86,400,000 = 345,600,000 ms. Mail dated that long after the unsubscribe
    // counts as the sender still writing, which ranks the sender lower.
    setRow(mail, { receivedAt: timestamp(Date.now() + 4 * 86_400_000) });
    expect((await inbox.work({})).view.cards[0]).toMatchObject({
      rankedLower: true,
      note: expect.stringContaining('Still emailing'),
    });
    expect((await inbox.learned({})).lower).toMatchObject([{ name: 'Shop', learned: true, onWork: 2 }]);
    // The rule was learned and not set by the owner, so this shows that removeRule ends that kind
    // too.
    await inbox.removeRule({ scope: 'sender', key: 'news@shop.example' });
    expect((await inbox.learned({})).lower).toEqual([]);
  });

  it('closes a card that is unsubscribed from, and says how', async () => {
    const mail = await checked(newsletter());
    // A newsletter starts as a line only. Moving it to Work gives it the card that the unsubscribe
    // then has to close.
    await inbox.moveToWork(on(mail));
    const { notice } = await inbox.lineAction({ ...on(mail), action: 'unsubscribe', confirmed: true });
    expect(notice).toBe('Unsubscribe email sent to leave@shop.example. Senders can take a few days.');
    expect([standing(row(mail)), cardOf(mail).status]).toEqual(['done owner_unsubscribed', 'completed']);
  });

  it('marks a sender’s lines read past a failure and never their card, and undoes what Gmail still has', async () => {
    const mails = await checked([receive(), note(), note(), note()] as const);
    const [card, failing, kept, deleted] = mails;
    const rowIds = mails.map((mail) => row(mail).id);
    // One failure is queued. The mail with a card is passed over without a request, so the failure
    // meets the first note, and the two notes after it must still succeed: rowIds.slice(2).
    gmail.fail('modify', { status: 400 });
    expect(await inbox.markSenderRead({ rowIds })).toEqual({
      rowIds: rowIds.slice(2),
      failed: [row(failing).id],
    });
    expect(card.labels).toContain('UNREAD');

    // All four ids go into the undo, but the card and the failed note were never marked read and
    // this mail is gone, which leaves only kept.
    gmail.mailbox.delete(deleted.id);
    await check();
    expect(await inbox.undoSenderRead({ rowIds })).toEqual({ rowIds: [row(kept).id] });
    await check();
    expect([standing(row(kept)), kept.labels.includes('UNREAD')]).toEqual(['on_work line live_again', true]);
  });
});

describe('putting off', () => {
  it('leaves the card alone for a bad day, takes a past suggestion for tomorrow, and keeps the owner’s text', async () => {
    const mail = await checked(receive());
    ownerTypes(mail, 'My own words.');
    const remind = (when?: string) => inbox.lineAction({ ...on(mail), action: 'remind_me', when });
    await expect(remind('2020-01-01')).rejects.toThrow('Choose a day within the next 90 days.');
    // The refused day changed neither the row nor the card.
    expect([standing(row(mail)), cardOf(mail).status]).toEqual(['on_work card placed', 'ready']);

    // The stored suggestion is a past day and the next click names none itself. A past day typed
    // by the owner is refused, while a past suggestion gives way to tomorrow.
    setRow(mail, { triageJson: answerOf({ actions: [{ kind: 'remind_me', when: '2020-01-01' }] }) });
    await remind();
    await check();
    expect(await lineOf(mail)).toMatchObject({
      needsYou: false,
      note: expect.stringContaining('Comes back on'),
    });

    // Makes the reminder due now, so the next check brings the card back without a day of waiting.
    setRow(mail, { remindAt: timestamp() });
    await check();
    expect([standing(row(mail)), cardOf(mail).draft]).toEqual(['on_work card reminder', 'My own words.']);
  });

  it('makes one to-do for two clicks, with a link to the conversation', async () => {
    const first = note({ at: minutesAgo(5) });
    const mail = await checked(note({ inReplyTo: first }));
    // Far enough away that the date does not slip into the past as the test ages.
    const due = '2999-01-01';
    setRow(mail, {
      triageJson: answerOf({
        category: 'informational',
        next: { kind: 'todo', label: 'Add', title: 'Fetch the van', due },
      }),
    });
    expect((await lineOf(mail))?.row?.main).toEqual({ action: 'todo', label: 'Add' });
    // The clicks run one after the other and neither may throw; the second simply adds nothing.
    for (const action of ['todo', 'todo'] as const) await inbox.lineAction({ ...on(mail), action });
    // Read from the table itself: a single entry, whose link carries the thread of the first mail
    // although the click was on the answer to it.
    expect(getDb().select().from(todos).all()).toMatchObject([
      {
        title: 'Fetch the van',
        dueDate: due,
        description: expect.stringContaining(`#all/${first.threadId}`),
      },
    ]);
    expect((await lineOf(mail))?.row?.main).toBeNull();
  });
});

describe('closing without Gmail', () => {
  it('offers Done for an edited card that was read in Gmail, and undoes it with the text', async () => {
    const mail = await checked(receive());
    ownerTypes(mail, 'My own words.');
    // Done changes nothing in Gmail, so it is refused for as long as the mail is unread there.
    await expect(inbox.done(on(mail))).rejects.toThrow('still unread');
    markRead(mail);
    // The ledger learns that the mail was read only by looking at Gmail again.
    await check();
    expect((await lineOf(mail))?.row).toMatchObject({ done: true, markRead: false });
    await inbox.done(on(mail));
    expect([await lines(), cardOf(mail).status]).toEqual([[], 'completed']);
    await inbox.undoFinish({ rowIds: [row(mail).id] });
    expect((await lineOf(mail))?.needsYou).toBe(true);
    expect(cardOf(mail).draft).toBe('My own words.');
  });

  it('takes only the marked choice for "no reply"', async () => {
    const mail = await checked(receive());
    const options = [
      { value: 'yes', label: 'Yes' },
      { value: 'none', label: 'No reply needed', ref: { kind: 'no_reply' as const } },
    ];
    // Puts a question on the card by hand. The second option is set apart by its ref of kind
    // no_reply, and only such a choice may close the card.
    changeRoomRecord(...onCard(mail), (card) => ({
      ...card,
      missing: [{ key: 'q', label: 'Do it?', options }],
    }));
    const answer = (value: string) => inbox.noReply({ cardId: cardOf(mail).id, fieldKey: 'q', value });
    await expect(answer('yes')).rejects.toThrow('asks for a reply');
    expect(await answer('none')).toEqual({ rowIds: [row(mail).id] });
    expect([standing(row(mail)), cardOf(mail).status]).toEqual(['done owner_no_reply', 'completed']);
    // The first answer finished the row, so the repeat finds nothing to close.
    await expect(answer('none')).rejects.toThrow('no longer on Work');
  });

  it('refuses every action on a card whose reply may have gone out', async () => {
    const mail = await checked(receive());
    // In this status nobody knows whether the reply left, and a further one could reach the
    // recipient twice.
    changeRoomRecord(...onCard(mail), (card) => ({ ...card, status: 'unconfirmed' }));
    expect((await lineOf(mail))?.row).toMatchObject({ main: { status: 'Not confirmed' }, more: [] });
    // Wrapped in functions so that each call starts only when its turn comes. Started together,
    // the later ones could reject before anything awaits them.
    for (const act of [
      () => inbox.reply(on(mail)),
      () => inbox.done(on(mail)),
      () => inbox.lineAction({ ...on(mail), action: 'archive' }),
      () => inbox.lineAction({ ...on(mail), action: 'remind_me' }),
      () => inbox.sendToRoom({ ...on(mail), programId: 'books' }),
    ]) {
      await expect(act()).rejects.toThrow('under way');
    }
  });
});

describe('Reply', () => {
  it('drafts for a line once, and never over the owner’s text, also after a newer mail', async () => {
    const mail = await checked(note({ at: minutesAgo(5) }));
    expect(await inbox.reply(on(mail))).toMatchObject({ drafted: true, message: null });
    ownerTypes(mail, 'My own words.');
    // Counted after the first draft, so an equal count later proves that the second click asked no
    // model.
    const asked = models.requests.length;
    expect(await inbox.reply(on(mail))).toEqual({ cardId: cardOf(mail).id, drafted: false, message: null });
    expect(models.requests).toHaveLength(asked);

    // The newer mail takes over the conversation and offers reply again. Clicking it finds the
    // owner's text on the card, keeps it, and from then on the button opens that reply.
    const newer = await checked(receive({ inReplyTo: mail }));
    expect((await lineOf(newer))?.row?.main).toMatchObject({ action: 'reply' });
    expect(await inbox.reply(on(newer))).toMatchObject({ drafted: false, message: null });
    expect(cardOf(newer).draft).toBe('My own words.');
    expect((await lineOf(newer))?.row?.main).toMatchObject({ action: 'open_reply' });
    expect(calls('send')).toBe(0);
  });

  it('gives the card to write on when the budget is spent', async () => {
    const mail = await checked(note());
    spendBudget();
    // A spent budget does not reject the call: it resolves with a message, and the card is there
    // with an empty draft.
    expect((await inbox.reply(on(mail))).message).toContain('budget for this month is used up');
    expect(cardOf(mail)).toMatchObject({ workType: 'draft', draft: '' });
  });
});

it('retries a mail that could not be read, and moves one to Work that is not sorted yet', async () => {
  // This check meets an empty mailbox, so both mails below arrive after it and are not sorted yet.
  await check();
  const [lost, unsorted] = [receive(), note()];
  // Stores the row as it would stand after three failed attempts to read the mail.
  storeUnreadableRow({ mailbox: theMailbox(), ref: lost, error: 'down', attempts: 3 });
  expect((await lineOf(lost))?.row?.main).toMatchObject({ action: 'retry' });
  await expect(inbox.moveToWork(on(lost))).rejects.toThrow('Retry it first');
  gmail.fail('message', { status: 400 });
  await expect(inbox.retry(on(lost))).rejects.toThrow('Gmail still couldn’t give this email: ');
  // Without budget the retry can still fetch the mail but not have it sorted, which leaves the row
  // at 'new'. The same run brings in the other mail unsorted, as the last step needs.
  spendBudget();
  await inbox.retry(on(lost));
  await idle();
  expect(row(lost)).toMatchObject({ state: 'new', subject: 'Shop sign' });
  await expect(inbox.retry(on(lost))).rejects.toThrow('not waiting for a retry');

  await inbox.moveToWork(on(unsorted));
  expect(standing(row(unsorted))).toBe('on_work card moved_to_work');
});

it('sends a mail to another room only when that room takes it', async () => {
  const mail = await checked(receive());
  const send = () => inbox.sendToRoom({ ...on(mail), programId: 'books' });
  // No books room has been added yet, so nothing there can take the mail.
  await expect(send()).rejects.toThrow('does not take email');
  const { workspaceId, programId } = addRoom({ programId: 'books' });
  const settings = { workspaceId, programId, agentId: 'penny', connectionId: theMailbox().connectionId };
  await configureEmailChannel({ ...settings, intakeTag: 'receipts' });
  setEmailChannelEnabled(workspaceId, programId, true);
  vi.spyOn(gmailTransport, 'message').mockResolvedValueOnce(null);
  await expect(send()).rejects.toMatchObject({
    code: 'BAD_REQUEST',
    message: 'Gmail no longer has this email.',
  });
  const { cardId } = await send();
  // The new card lies in the books room and has the work type of that room, not of the inbox.
  expect(getRoomRecord(workspaceId, programId, cardId).result.workType).toBe('expense_candidate');
  await check();
  expect(await lineOf(mail)).toMatchObject({ needsYou: false, label: 'Sent to Books' });
  expect(cardOf(mail).status).toBe('completed');
  await expect(inbox.reply(on(mail))).rejects.toThrow('Sent to Books.');
});

describe('a sender’s summary', () => {
  async function summarize(): Promise<InboxSummaryEvent[]> {
    // The procedure is a subscription, so the caller gets an async iterable. Draining it collects
    // the events in order, and an error in mid-stream rejects the promise.
    return Array.fromAsync(await inbox.summarizeSender({ senderKey: 'ana@mill.example' }));
  }

  it('streams takeaways, names a bare link itself, and is paid for once', async () => {
    const [told, link] = await checked([
      note({ at: minutesAgo(5) }),
      note({ text: 'https://files.example/a' }),
    ] as const);
    // Keeps only usage booked to a room under a run id that starts with 'inbox-summary', so other
    // model calls do not count.
    const paid = () =>
      getDb()
        .select()
        .from(llmUsage)
        .all()
        .filter(({ runId, roomId }) => roomId && runId?.startsWith('inbox-summary'));
    // Both mails are counted at the start, but the bare link gets a fixed note with its host name,
    // and the takeaway rests on the other mail alone.
    const events = await summarize();
    expect(events).toMatchObject([
      { kind: 'start', count: 2 },
      {
        kind: 'note',
        note: { ...on(link), text: 'Only a link (files.example). Open it in Gmail to follow it.' },
      },
      { kind: 'takeaway', takeaway: { sources: [on(told)] } },
      { kind: 'rest', rest: null },
      { kind: 'done' },
    ]);
    // The second run ends with the same event, while the usage table still holds one paid summary.
    expect((await summarize()).at(-1)).toEqual(events.at(-1));
    expect(paid()).toHaveLength(1);
  });

  it('fails aloud when the answer is useless or the budget spent', async () => {
    await checked(note());
    // Plain prose cannot be read as takeaways, and the stream has to fail instead of ending empty.
    models.reply('I am sorry, I cannot help with that.');
    await expect(summarize()).rejects.toThrow('couldn’t summarize');
    spendBudget();
    await expect(summarize()).rejects.toThrow('budget');
  });
});

it('starts no check when a room that is still being set up, or paused, is only opened', async () => {
  setProgramFlag(WORKSPACE, 'programs.roomSetupInterview', true);
  // The window asks for the check and for the interview at once.
  await inbox.check({ kind: 'open' });
  // A check that had started would read as running right after the call, as the first test shows,
  // so false means that none began.
  expect(isInboxKickRunning(WORKSPACE)).toBe(false);
  markRoomSetupInterview(WORKSPACE, INBOX_PROGRAM_ID, 'startedAt');
  await inbox.check({ kind: 'open' });
  expect(isInboxKickRunning(WORKSPACE)).toBe(false);
  // With the interview completed, the pause alone has to hold the check back in the last step.
  markRoomSetupInterview(WORKSPACE, INBOX_PROGRAM_ID, 'completedAt');
  pauseRoom(WORKSPACE, INBOX_PROGRAM_ID, true);
  await inbox.check({ kind: 'open' });
  expect(isInboxKickRunning(WORKSPACE)).toBe(false);
});
