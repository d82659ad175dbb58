import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { updateToolSettings } from '#main/connections/index.ts';
import { emailChannelMessages, emailChannelSenders, getDb } from '#main/db/index.ts';
import { INTAKE, received } from '#main/email/channel/channel.fixture.ts';
import {
  activeChannelSender,
  configureEmailChannel,
  inviteChannelSender,
  removeChannelSender,
  runEmailChannelCycle,
  setChannelSenderRole,
  setEmailChannelEnabled,
  updateEmailChannel,
  type EmailChannel,
} from '#main/email/index.ts';
import { getRoomRecord, listRoomRecords } from '#main/rooms/cards/index.ts';
import { useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { localDate } from '#shared/localDate.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import { QUICKBOOKS_CONNECTION } from '#tests/support/standIns/connectQuickbooks.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { GMAIL_CONNECTION, OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAccountingRoom, addExpense } from '../books/accountingRoom.fixture.ts';
import { useBooks } from '../books/books.fixture.ts';
import { cardAtRest, importIs, reading } from '../cases/reading.fixture.ts';
import { switchRoomCaseQueue } from '../cases/refill.ts';
import { startExpenseWork } from '../startExpenses.ts';
import { emailHandoffTargets, handOffEmailToRoom } from './handOff.ts';
import { answersFor } from './replyRules.ts';

useTestDatabase();
const { models } = useRoomRuns();
const quickbooks = await useBooks();
const gmail = useGmail();

const ROOM = ['default', 'accounts'] as const;
const [DANA, ERIK] = ['dana@shop.example', 'erik@shop.example'];

let channel: EmailChannel;
// Each test gets a fresh room with the channel enabled and the case queue on. Tests that want
// cards left unread switch the queue off themselves.
beforeEach(async () => {
  const room = await addAccountingRoom();
  await configureEmailChannel({ ...room, connectionId: GMAIL_CONNECTION, intakeTag: 'receipts' });
  channel = setEmailChannelEnabled(...ROOM, true);
  onTestFinished(startExpenseWork());
  switchRoomCaseQueue(...ROOM, true);
});

const posts = () => quickbooks.requests.filter(({ path }) => path.endsWith('/purchase')).length;

/** One pass of the channel; answers the mail that left in it. */
async function pass(): Promise<Mail[]> {
  const before = gmail.mailbox.sent.length;
  await runEmailChannelCycle(channel.id);
  return gmail.mailbox.sent.slice(before);
}

/**
 * The owner's mail is written from the connected mailbox itself, while anybody else's arrives in
 * it from outside.
 */
const write = (from: string, mail: { text: string; subject?: string; inReplyTo?: Mail }) =>
  from === OWNER
    ? gmail.mailbox.ownerWrites({ to: INTAKE, ...mail })
    : gmail.mailbox.receive({ from, to: INTAKE, ...mail });

/** Answers the newest mail once the card has come to rest. */
async function mailAt(id: string, isReached: (card: RoomResult) => unknown): Promise<Mail> {
  // The card must rest first, since the cycle after it is what sends the mail about the new state.
  // If that cycle sends nothing, the result is an older mail.
  await cardAtRest('accounts', id, isReached);
  await pass();
  return gmail.mailbox.sent.at(-1)!;
}

/**
 * The words above the separator become the note. The receipt is the same on each call, which the
 * duplicate test relies on.
 */
async function forward(from = OWNER, isReached = importIs('pending_approval')) {
  const text = 'For the office\n\n---------- Forwarded message ---------\nReceipt #A-1001, $42.10';
  const sent = write(from, { subject: 'Fwd: Your receipt', text });
  await pass();
  // The first cycle has already made the card, so the stored message carries its id.
  const id = received().find(({ providerId }) => providerId === sent.id)!.resultId!;
  return { id, mail: await mailAt(id, isReached) };
}

/** Answers the refusal that was stored. */
async function reply(inReplyTo: Mail, text: string, from = OWNER) {
  // Null means that the reply was accepted. A refused reply is processed too, so the state alone
  // does not tell the two apart.
  const sent = write(from, { inReplyTo, text });
  await pass();
  const row = received().find(({ providerId }) => providerId === sent.id);
  expect(row?.state).toBe('processed');
  return row?.error;
}

/**
 * The thread id is what decides whether a forward closes the card; the other values merely fill
 * the required shape.
 */
const snapshotIn = (threadId: string): RoomResult['gmail'] => ({
  account: OWNER,
  threadId,
  messageId: 'm',
  version: 'v',
  recipient: '',
  rfcMessageId: '',
  subject: '',
  date: '',
  body: '',
  attachments: [],
  facts: {
    listUnsubscribe: false,
    precedenceBulk: false,
    autoSubmitted: false,
    latestFromUser: false,
    categories: [],
    userRepliedAt: null,
    latestInboundAt: null,
    calendarInvite: null,
    fromAddress: null,
    fromName: null,
  },
});

/**
 * Invites the address and then marks the sender rows active directly in the database, in place of
 * the confirmation by mail. The returned id serves for later role changes and removal.
 */
async function list(address: string, role: 'sender' | 'approver') {
  inviteChannelSender(channel, address, role);
  await pass();
  getDb().update(emailChannelSenders).set({ state: 'active' }).run();
  return activeChannelSender(channel.id, address)!.id;
}

it('asks, takes a correction, and posts only the entry that was approved, once', async () => {
  // The three readings are used in turn: no payment account leads to the question, the second
  // gives the $42.10 entry, and the third follows the correction to $24.10.
  for (const read of [{ paymentAccountId: null }, {}, { amount: 24.1 }]) models.reply(reading(read));
  const { id, mail: question } = await forward(OWNER, (card) => card.missing.length > 0);
  expect(question.text).toContain('1. Which card or account paid for this?');
  // A question shows no entry, so there is nothing that "post" could approve yet.
  expect(await reply(question, 'post')).toContain('the email that shows the entry');
  expect(await reply(question, '1. mastercard')).toBeNull();

  const first = await mailAt(id, importIs('pending_approval'));
  expect(first.text).toContain('Amount: $42.10');
  expect(await reply(first, 'ok thanks')).toContain("I haven't changed anything");
  expect(await reply(first, 'It was 24.10')).toBeNull();
  const second = await mailAt(id, importIs('pending_approval'));
  expect(second.text).toContain('Amount: $24.10');
  expect(JSON.stringify(models.requests.at(-1))).toContain('Correction from the owner: It was 24.10');
  // The first mail showed $42.10 and the entry is now $24.10, so approval has to come from the
  // mail that shows the present amount.
  expect(await reply(first, 'post')).toContain('The entry changed since that email');
  expect(posts()).toBe(0);

  expect(await reply(second, 'Post it, thanks!')).toBeNull();
  expect((await mailAt(id, importIs('confirmed'))).text).toContain(
    "Logged in QuickBooks: O'Brien Paper, $24.10",
  );
  // Answers that arrive after the posting are refused with a reason and cause no second purchase.
  expect(await reply(second, 'post')).toBe('This one is already logged in QuickBooks.');
  expect(await reply(second, 'skip')).toContain("so I can't skip it.");
  expect([posts(), await pass()]).toEqual([1, []]);
});

// The second reading marks the expense as private, which completes the card without a purchase,
// and the sender is told so.
it('says so when an answer has closed the card', async () => {
  models.reply(reading({ paymentAccountId: null }));
  models.reply(reading({ paymentAccountId: null, isPrivate: true }));
  const { id, mail } = await forward(OWNER, (card) => card.missing.length > 0);
  expect(await reply(mail, 'That was private')).toBeNull();
  expect((await mailAt(id, ({ status }) => status === 'completed')).text).toContain('Nothing was posted');
  expect([posts(), await pass()]).toEqual([0, []]);
});

it('asks back when more than a command comes, and knows the signature from then on', async () => {
  models.reply(reading());
  const { id, mail } = await forward();
  // The text under "post" could be a signature or a further wish, so the first reply is held and
  // quoted back.
  const signed = 'post\n\nbirch roofing, company no. 1234\nthis email is confidential';
  expect(await reply(mail, signed)).toContain('and then: "birch roofing, company no. 1234 this email');
  // Still one model request: the unclear text was not passed on as a correction.
  expect([posts(), models.requests.length]).toEqual([0, 1]);
  // The identical text passes the second time because its lower part is now known as the
  // signature.
  expect(await reply(mail, signed)).toBeNull();
  await cardAtRest('accounts', id, importIs('confirmed'));
});

it('asks for the code over the cap, and voids the mail when intake was paused', async () => {
  // The receipt is 4210 cents, one cent over this cap, so a plain "post" is not enough.
  updateEmailChannel(channel.id, { approvalCapCents: 4209 });
  models.reply(reading());
  const { id, mail } = await forward();
  const codeIn = ({ text }: Mail) => /"post (\d{6})"/.exec(text)![1]!;
  expect(await reply(mail, 'post')).toContain('needs the six-digit code');
  // Picks a code that is certain to be wrong, even if the real one happens to be 111111.
  expect(await reply(mail, `post ${codeIn(mail) === '111111' ? 222222 : 111111}`)).toContain("doesn't match");

  // Switching off and on again is enough to make the earlier mail and its correct code useless.
  // The next cycle sends a fresh mail with a code that works.
  setEmailChannelEnabled(...ROOM, false);
  setEmailChannelEnabled(...ROOM, true);
  const [fresh] = await pass();
  expect(await reply(mail, `post ${codeIn(mail)}`)).toContain('Email intake was paused');
  expect(posts()).toBe(0);
  expect(await reply(fresh!, `post ${codeIn(fresh!)}`)).toBeNull();
  await cardAtRest('accounts', id, importIs('confirmed'));
});

it('lets a colleague approve only as a proven approver, on their own mail and under their present grant', async () => {
  const [dana, erik] = [await list(DANA, 'sender'), await list(ERIK, 'approver')];
  models.reply(reading());
  // Dana may send but not approve, so the mail that shows the entry goes to the owner.
  const { id, mail: owners } = await forward(DANA);
  expect(owners.to).toBe(OWNER);
  expect(await reply(owners, 'post', DANA)).toContain(`Only ${OWNER} or someone they allow`);
  // Erik is an approver at this point, yet this mail was not written to him, so his role alone
  // does not let him post.
  expect(await reply(owners, 'post', ERIK)).toContain('the email that shows the entry');
  setChannelSenderRole(channel, erik, 'sender');
  expect(await reply(owners, 'skip', ERIK)).toContain('Only the person who sent this receipt');

  // With the new role, the next cycle sends Dana a mail of her own to approve from.
  setChannelSenderRole(channel, dana, 'approver');
  const [hers] = await pass();
  // Neither this mail, which fails DMARC, nor the owner's answer to the older mail may post the
  // entry. Both are processed in the next cycle, and the card is still pending afterwards.
  gmail.mailbox.receive({ from: DANA, to: INTAKE, inReplyTo: hers!, text: 'post', dmarc: 'fail' });
  gmail.mailbox.receive({ from: OWNER, to: INTAKE, inReplyTo: owners, text: 'post' });
  // Dana ends with the role she had, but the grant behind her earlier mail is no longer the
  // present one. That mail is refused and the one sent after the change is accepted.
  setChannelSenderRole(channel, dana, 'sender');
  setChannelSenderRole(channel, dana, 'approver');
  const [again] = await pass();
  expect(await reply(hers!, 'post', DANA)).toContain('Your access changed');
  expect(getRoomRecord(...ROOM, id).result).toSatisfy(importIs('pending_approval'));
  expect(await reply(again!, 'post', DANA)).toBeNull();
  expect((await mailAt(id, importIs('confirmed'))).to).toBe(DANA);

  // Stored while she was listed, applied after she was removed.
  const stored = received().findLast(({ sender }) => sender === DANA)!;
  // A copy of her last message under new ids and in the pending state, so that the next cycle
  // treats it as unprocessed.
  const late = { ...stored, id: 'late', providerId: 'late', state: 'pending' as const };
  getDb().insert(emailChannelMessages).values(late).run();
  removeChannelSender(channel, dana);
  // The refusal is stored on the message, but no notice goes out, because she is no longer on the
  // list.
  expect((await pass()).map(({ to }) => to)).not.toContain(DANA);
  expect(received().find((row) => row.id === 'late')?.error).toContain("Only people on this room's list");
});

it('takes no approval from a quotation, nor from an answer that a stranger has tied to the entry', async () => {
  const dana = await list(DANA, 'approver');
  models.reply(reading());
  const { id, mail: hers } = await forward(DANA);
  removeChannelSender(channel, dana);
  const [owners] = await pass();
  // The only "post" stands in a quoted line, so the reply counts as having no words of its own.
  expect(await reply(owners!, '> post')).toContain('I found no words');

  // The owner's mail program copies the references, and writes to the address that she has named.
  const bait = gmail.mailbox.receive({
    from: DANA,
    subject: 'May I take Friday off?',
    headers: { References: hers.messageId, 'Reply-To': INTAKE },
  });
  // The owner says "Approved" about a day off, while the copied references lead to the expense.
  // The card must stay pending and the owner is asked which expense was meant.
  gmail.mailbox.ownerWrites({ inReplyTo: bait, text: 'Approved' });
  const told = await pass();
  expect(getRoomRecord(...ROOM, id).result).toSatisfy(importIs('pending_approval'));
  expect(told).toMatchObject([{ to: OWNER, text: expect.stringContaining("I couldn't tell which expense") }]);
  expect(await pass()).toEqual([]);
  // The same owner answering the entry's mail directly is accepted, which shows that the refusal
  // above came from the detour and not from the state of the card.
  expect(await reply(hers, 'post')).toBeNull();
  await cardAtRest('accounts', id, importIs('confirmed'));
});

it('asks for a new approval on "retry" after a failed posting, and takes no replay of the old one', async () => {
  models.reply(reading());
  const { id, mail: first } = await forward();
  const tools = (disabledTools: string[]) =>
    updateToolSettings(QUICKBOOKS_CONNECTION, { disabledTools, autoApprovalTools: null });
  // With the purchase tool disabled, an accepted approval fails before anything is submitted, so
  // the count of purchases stays at zero.
  tools(['create_purchase']);
  expect(await reply(first, 'post')).toBeNull();
  const failed = await mailAt(id, importIs('failed_before_submission'));
  expect(failed.text).toContain('This expense was not posted');
  tools([]);
  // Enabling the tool again does not revive the old approval: the card has no entry ready until
  // "retry" prepares one.
  expect(await reply(first, 'post')).toBe("There's no entry ready to post right now.");
  expect(await reply(failed, 'retry')).toBeNull();
  const second = await mailAt(id, importIs('pending_approval'));
  // After the retry an entry is waiting again, but the first mail belongs to the former one, so
  // only the second mail can post it.
  expect(await reply(first, 'post')).toContain('The entry changed since that email');
  expect(posts()).toBe(0);
  expect(await reply(second, 'post')).toBeNull();
  await cardAtRest('accounts', id, importIs('confirmed'));
  expect(posts()).toBe(1);
});

it('never posts again on "retry" when the answer was lost, and settles it on "check"', async () => {
  models.reply(reading());
  const { id, mail } = await forward();
  // The purchase is saved and its answer lost, so the card cannot know the outcome.
  void quickbooks.troubleNextPurchase('saveThenDrop');
  await reply(mail, 'post');
  const doubt = await mailAt(id, importIs('outcome_unknown'));
  // A retry could book the expense twice and is refused. "check" finds the saved purchase instead,
  // and the count stays at one.
  expect(await reply(doubt, 'retry')).toContain("so there's nothing to retry.");
  expect(await reply(doubt, 'check')).toBeNull();
  expect(gmail.mailbox.sent.at(-1)?.text).toContain('Logged in QuickBooks');
  expect(posts()).toBe(1);
});

it('closes the untouched cards that the room had made of a forwarded thread', async () => {
  // With the queue off, the cards keep the state in which they were added, apart from what the
  // forward changes.
  switchRoomCaseQueue(...ROOM, false);
  const { threadId } = write(OWNER, { subject: 'Fwd: Receipt', text: 'Paper' });
  const scouted = (thread: string, values = {}) =>
    addExpense(channel, {}, { source: { kind: 'gmail', messageId: 'm' }, gmail: snapshotIn(thread), values });
  // The cards must exist before the cycle that makes the forward's card, as that is when older
  // ones are closed. The second holds an answer and the third belongs to another thread, so both
  // stay open.
  const ids = [scouted(threadId), scouted(threadId, { why: 'Paper' }), scouted('another')];
  await pass();
  const statuses = ids.map((id) => getRoomRecord(...ROOM, id).result.status);
  expect(statuses).toEqual(['completed', 'needs_review', 'needs_review']);
});

it('says on the card as in the mail that a receipt was read from a photo', async () => {
  // The first model reply is the text read from the picture, and the second is the reading of the
  // expense from that text.
  models.reply("O'Brien Paper, total 42.10");
  models.reply(reading());
  const attachments = [{ filename: 'receipt.png', mimeType: 'image/png', content: 'pixels' }];
  gmail.mailbox.ownerWrites({ to: INTAKE, text: '', attachments });
  await pass();
  const id = received()[0]!.resultId!;
  expect((await mailAt(id, importIs('pending_approval'))).text).toContain('I read this from your photo');
  expect(getRoomRecord(...ROOM, id).result.cautions).toEqual([expect.stringContaining('from a photo')]);
});

it('holds a second forward of a receipt until it is called separate, or skipped', async () => {
  // One reading for each forward, since the second is read as well before it is held as a possible
  // duplicate.
  models.reply(reading());
  models.reply(reading());
  await forward();
  const { id, mail } = await forward(OWNER, (card) => Boolean(card.expenseCandidate?.possibleDuplicateOf));
  expect(mail.text).toContain('a duplicate of an expense you already forwarded');
  expect(await reply(mail, 'Not a duplicate')).toBeNull();
  const entry = await mailAt(id, importIs('pending_approval'));
  // Skipping completes the card, so a later "post" to the same mail finds no entry and nothing is
  // booked.
  expect(await reply(entry, 'skip')).toBeNull();
  expect(await reply(entry, 'post')).toBe("There's no entry ready to post right now.");
  expect([getRoomRecord(...ROOM, id).result.status, posts()]).toEqual(['completed', 0]);
});

it('tells owner and forwarder when the queue is off, and reads the one receipt on "retry"', async () => {
  const home = process.env.TZ;
  onTestFinished(() => void vi.stubEnv('TZ', home));
  // Where it is another day than in UTC.
  vi.stubEnv('TZ', new Date().getUTCHours() < 11 ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati');
  switchRoomCaseQueue(...ROOM, false);
  await list(DANA, 'sender');
  // With the queue off the card is not read, so any state will do here. The mail returned is the
  // last one sent, which is the owner's.
  const { id, mail } = await forward(DANA, () => true);
  expect(gmail.mailbox.sent.slice(-2).map(({ to }) => to)).toEqual([DANA, OWNER]);
  const day = localDate(new Date(received().find(({ resultId }) => resultId === id)!.receivedAt));
  expect(getRoomRecord(...ROOM, id).result.finding).toBe(
    `Forwarded by ${DANA} by email on ${day}. Their note: For the office`,
  );
  // The queue stays off, so it is the owner's "retry" that gets this one receipt read.
  models.reply(reading());
  expect(await reply(mail, 'retry')).toBeNull();
  expect((await mailAt(id, importIs('pending_approval'))).text).toContain('Reply "post"');
});

it('makes one card of a mail from the Inbox, takes none of it for a note, and never writes back', async () => {
  expect(emailHandoffTargets('default', OWNER.toUpperCase())).toEqual([
    { programId: 'accounts', name: 'Accounts', needsLink: false },
  ]);
  // The text is 7,009 characters long, so the excerpt is cut at 6,000. Its opening "Post it." must
  // not be taken for a note or a command.
  const { id: messageId } = gmail.mailbox.receive({
    from: 'shop@paper.example',
    text: `Post it. ${'x'.repeat(7000)}`,
  });
  const handOff = (account = OWNER) =>
    handOffEmailToRoom('default', { programId: 'accounts', account, messageId });
  await expect(handOff(DANA)).rejects.toThrow(`Accounts reads ${OWNER}, not this inbox.`);
  switchRoomCaseQueue(...ROOM, false);
  // Both calls run at once for the same message, and exactly one may report a new card.
  const both = await Promise.all([handOff(), handOff()]);
  expect(both.filter(({ isNew }) => isNew)).toHaveLength(1);
  const [only, another] = listRoomRecords(...ROOM);
  expect(only?.result.finding).toMatch(/^Sent from your Inbox .* No note. Receipt text was cut/);
  expect([another, await pass()]).toEqual([undefined, []]);
});

// A repeated number takes its last answer, trimmed. A number without a question, as in "5. Visa",
// leaves the whole text as the answer to each question. "1.50" has no space after the point and is
// an amount, whereas "1. 12.50" answers the first question with 12.50.
it.each([
  ['1. Visa\n2) Travel\n1. Amex ', { a: 'Amex', b: 'Travel' }],
  ['2. Travel', { b: 'Travel' }],
  ['5. Visa', { a: '5. Visa', b: '5. Visa' }],
  ['1.50', { a: '1.50', b: '1.50' }],
  ['1. 12.50', { a: '12.50' }],
])('reads the answers in %j', (text, answers) => {
  expect(answersFor([{ key: 'a' }, { key: 'b' }], text)).toEqual(answers);
});
