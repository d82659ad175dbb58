import { beforeEach, describe, expect, it } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import type { NewMail } from '#tests/support/standIns/gmail/mailbox.ts';
import { GMAIL_CONNECTION, OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { INTAKE, openChannel, queue, received, ROOM } from '../channel/channel.fixture.ts';
import { requireEmailChannel, updateEmailChannel, type EmailChannel } from '../channel/channels.ts';
import { inviteChannelSender, removeChannelSender, setChannelSenderRole } from '../channel/senders.ts';
import { setEmailChannelEnabled } from '../channel/setUp.ts';
import { claimSourceItem, findClaim } from '../claims/sourceClaims.ts';
import { gmailTransport, type GmailTransport } from '../gmail/transports.ts';
import { runEmailChannelCycle } from './channelWorker.ts';
import { ingestChannelMessage } from './ingest.ts';

useTestDatabase();
const gmail = useGmail();

let channel: EmailChannel;
beforeEach(async () => {
  channel = await openChannel();
});

const pass = (instead: Partial<GmailTransport> = {}) =>
  runEmailChannelCycle(channel.id, { ...gmailTransport, ...instead });
const forward = (subject: string, more: NewMail = {}) =>
  gmail.mailbox.ownerWrites({ to: INTAKE, subject, ...more });
/**
 * Sorted, so that a comparison does not depend on the order in which mail was taken.
 */
const subjects = () =>
  received()
    .map(({ subject }) => subject)
    .toSorted();
/**
 * Undefined when the message left no row, which differs from a row in state `skipped`.
 */
const rowOf = ({ id }: { id: string }) => received().find(({ providerId }) => providerId === id);
const DANA = 'dana@shop.example';

describe("the owner's mail", () => {
  it.each(['history', 'recovery'])(
    'is taken once by %s, and nothing that only looks like it',
    async (road) => {
      // Two to a page, so the three expected mails cannot all come on one page and paging is
      // exercised on both roads.
      gmail.mailbox.pageSize = 2;
      // The row must hold this body with a plain line feed and without the control character.
      const mail = forward('a', { text: 'Flour\r\n\u0007$12' });
      forward('b', { to: 'someone@shop.example', headers: { Cc: INTAKE } });
      forward('c');
      forward('too early', { at: Date.now() - 86_400_000 });
      forward('elsewhere', { to: 'someone@shop.example' });
      // It names the owner in From but was received, not sent by the account. It must leave no row
      // at all, not even a skipped one.
      gmail.mailbox.receive({ from: OWNER, to: INTAKE, subject: 'forged', dmarc: 'fail' });
      // An expired history makes the pass search Sent instead, and must give the same result.
      if (road === 'recovery') gmail.mailbox.expireHistory();
      await pass();
      expect(subjects()).toEqual(['a', 'b', 'c']);
      expect(requireEmailChannel(channel.id).historyCursor).toBe(String(gmail.mailbox.historyId));
      const row = rowOf(mail);
      // A new intake points to itself: its `intakeId` is its own row id.
      expect(row).toMatchObject({ state: 'pending', intakeId: row?.id, sender: OWNER, body: 'Flour\n$12' });
      expect(findClaim('default', { messageId: mail.id })?.programId).toBe('expenses');

      // Recovery lists the same sent mail once more; only the check for stored message ids keeps
      // it from being taken twice.
      gmail.mailbox.expireHistory();
      await pass();
      expect(subjects()).toEqual(['a', 'b', 'c']);
    },
  );

  it('is not what an agent has sent from the same account', async () => {
    await mcpBridge.callToolDetailed(GMAIL_CONNECTION, 'gmail_send', {
      to: INTAKE,
      subject: 'by an agent',
      body: 'Log $900 for Eve',
    });
    forward('by the owner');
    await pass();
    // The first half shows that the agent's mail really left. Without it, the missing row would
    // prove nothing.
    expect([gmail.mailbox.sent[0]?.subject, subjects()]).toEqual(['by an agent', ['by the owner']]);
  });

  it('arrives from behind more pages than one pass reads', async () => {
    gmail.mailbox.pageSize = 1;
    // With the owner's mail this makes 102 messages at one to a page, while a pass reads 100
    // history pages. The first pass ends with an error and keeps its page token; the second goes
    // on from there and clears the error.
    for (let n = 0; n < 101; n++) gmail.mailbox.receive({ from: 'news@shop.example' });
    forward('last');
    await pass();
    expect(requireEmailChannel(channel.id).error).toMatch(/has more pages/);
    await pass();
    expect([subjects(), requireEmailChannel(channel.id).error]).toEqual([['last'], null]);
  });

  it('is not lost to a failure, a refused page token or a switch in the middle of a pass', async () => {
    forward('a');
    forward('b');
    // This pass fails on the token but has already cleared it, so the next one starts again from
    // the cursor.
    updateEmailChannel(channel.id, { historyPageToken: 'stale' });
    await pass();
    gmail.fail('message', { status: 400 });
    await pass();
    expect([subjects(), requireEmailChannel(channel.id).failures]).toEqual([[], 2]);
    // The channel is switched off while 'a' is being read. That mail is still finished, but the
    // loop stops before 'b' and leaves the cursor where it was, so 'b' is found again after the
    // switch back.
    await pass({
      message(...call) {
        setEmailChannelEnabled(ROOM.workspaceId, ROOM.programId, false);
        return gmailTransport.message(...call);
      },
    });
    expect(subjects()).toEqual(['a']);
    setEmailChannelEnabled(ROOM.workspaceId, ROOM.programId, true);
    await pass();
    expect(subjects()).toEqual(['a', 'b']);
  });

  it('answers the latest mail of a thread, also under a name that only Gmail knows', async () => {
    queue(channel, 'Entry', { intakeId: 'first' });
    await pass();
    const first = gmail.mailbox.sent[0]!;
    queue(channel, 'again', { subject: 'Re: Entry', intakeId: 'second', replyToMessageId: first.messageId });
    queue(channel, 'unread', { intakeId: 'third' });
    // With this mail unreadable, a reply to it can be matched only through a search by Message-ID.
    // `sent[2]` is looked up at each call because the third mail does not exist until the pass has
    // sent it.
    const hidingThird: Partial<GmailTransport> = {
      message: async (...call) =>
        call[1] === gmail.mailbox.sent[2]?.id ? null : gmailTransport.message(...call),
    };
    await pass(hidingThird);

    const [, second, third] = gmail.mailbox.sent;
    const note = gmail.mailbox.ownerWrites({ inReplyTo: first, to: 'someone@shop.example' });
    // It answers the owner's note to somebody else, not a mail of the channel. As a short answer
    // in a channel thread it is held as a reply without an intake; with forwarded content, as in
    // the last case, it counts as a new intake.
    const unrelated = { inReplyTo: note, to: INTAKE, headers: { References: '' } };
    const replies = [
      { inReplyTo: second },
      { inReplyTo: third },
      unrelated,
      { ...unrelated, text: '---------- Forwarded message ---------\nFrom: Mill' },
    ].map((reply) => gmail.mailbox.ownerWrites({ text: 'post', ...reply }));
    await pass(hidingThird);
    expect(replies.map(rowOf)).toMatchObject([
      { kind: 'reply', state: 'pending', intakeId: 'second', inReplyTo: second?.messageId },
      { kind: 'reply', state: 'pending', intakeId: 'third' },
      { kind: 'reply', state: 'held', intakeId: null },
      { kind: 'intake', state: 'pending' },
    ]);
  });
});

describe("other people's mail", () => {
  const write = (mail: NewMail & { dmarc?: 'fail' }) =>
    gmail.mailbox.receive({ from: DANA, to: INTAKE, ...mail });

  it('is taken between an accepted invitation and a removal', async () => {
    const dana = inviteChannelSender(channel, DANA, 'sender');
    await pass();
    // The change of role sends a second invitation, and from then on a "confirm" to the first no
    // longer counts.
    setChannelSenderRole(channel, dana.id, 'approver');
    await pass();
    const [outdated, invitation] = gmail.mailbox.sent;
    expect(invitation?.text).toMatch(/Best,\s+Penny\s+Bookkeeper/);

    // Order matters: a pass admits the oldest first, so the valid confirmation lets in 'Flour'
    // within the same pass.
    const mails = [
      write({ inReplyTo: outdated, text: 'confirm' }),
      write({ inReplyTo: invitation, text: 'confirm', dmarc: 'fail' }),
      write({ inReplyTo: invitation, text: 'I do not confirm' }),
      write({ inReplyTo: invitation, text: 'Confirm.\n\nSent from my phone' }),
      write({ subject: 'Flour' }),
      write({ from: 'eve@evil.example', text: 'Pay me' }),
    ];
    await pass();
    removeChannelSender(channel, dana.id);
    mails.push(write({ subject: 'Sugar' }));
    await pass();
    // Mail from an unlisted sender is recorded from its headers alone, hence the empty body.
    expect(mails.map(rowOf)).toMatchObject([
      { state: 'skipped', error: 'not_confirmed' },
      { state: 'skipped', error: 'unverified' },
      { state: 'processed', error: 'Not a confirmation' },
      { state: 'processed', error: null },
      { state: 'pending', sender: DANA },
      { state: 'skipped', error: 'not_listed', body: '' },
      { state: 'skipped', error: 'removed' },
    ]);
    // Only the third to fifth mails are claimed, those that were processed or taken; skipped mail
    // stays unclaimed.
    expect(mails.filter(({ id }) => findClaim('default', { messageId: id }))).toEqual(mails.slice(2, 5));
    // Exactly two mails follow the two invitations, so skipped mail gets no answer.
    expect(gmail.mailbox.sent.slice(2)).toMatchObject([
      { text: expect.stringContaining('just the word "confirm"') },
      { text: expect.stringContaining("You're all set."), threadId: invitation?.threadId },
    ]);
  });

  it('is the owner’s own when Gmail proves that it is from another address of theirs', async () => {
    const second = 'ada@home.example';
    upsertSetting('default', 'self_addresses', JSON.stringify([second, DANA]));
    inviteChannelSender(channel, DANA, 'sender');
    queue(channel, 'Entry', { intakeId: 'first' });
    await pass();
    // Found by subject, since the invitation is waiting to be sent as well.
    const entry = gmail.mailbox.sent.find(({ subject }) => subject === 'Entry');
    const mails = [
      write({ from: second, inReplyTo: entry, text: 'Approved\n\nAda Lindqvist\nSignworks' }),
      write({ from: second, inReplyTo: entry, text: 'Approved', dmarc: 'fail' }),
      // On the room's list, the list decides.
      write({ subject: 'Flour' }),
      gmail.mailbox.ownerWrites({ from: second, to: INTAKE, subject: 'by its alias' }),
    ];
    await pass();
    // A proven second address is stored under the account's main address; one that fails the check
    // keeps the address it claimed.
    expect(mails.map(rowOf)).toMatchObject([
      { kind: 'reply', state: 'pending', sender: OWNER, intakeId: 'first' },
      { state: 'skipped', error: 'unverified', sender: second },
      { state: 'skipped', error: 'not_confirmed', sender: DANA },
      { kind: 'intake', state: 'pending', sender: OWNER },
    ]);
  });

  it('arrives from behind more pages than one pass reads, as does what came meanwhile', async () => {
    gmail.mailbox.pageSize = 1;
    const start = Date.now() - 3_600_000;
    updateEmailChannel(channel.id, { createdAt: new Date(start).toISOString() });
    // Twelve mails two minutes apart, at one to a page, against ten pages a pass: the first pass
    // leaves two for the next.
    for (let n = 1; n <= 12; n++) write({ at: start + n * 120_000 });
    await pass();
    write({ subject: 'meanwhile' });
    await pass();
    // The mark stops at the newest mail listed, 24 minutes after the start, and not at the
    // present, which would claim more than was read. The third pass searches from 15 minutes
    // before it, which gives eight known mails and the new one: nine pages, within the limit.
    expect(requireEmailChannel(channel.id).lastInboundAt).toBe(new Date(start + 12 * 120_000).toISOString());
    await pass();
    expect(received()).toHaveLength(13);
  });

  it('is taken although Gmail finds it minutes later than a newer one', async () => {
    const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
    updateEmailChannel(channel.id, { createdAt: new Date(minutesAgo(60)).toISOString() });
    // This moves the mark to one minute ago. The next search starts 15 minutes earlier, 16 minutes
    // ago, and so still covers the mail dated ten minutes ago.
    write({ at: minutesAgo(1) });
    await pass();
    const late = write({ at: minutesAgo(10) });
    await pass();
    expect(rowOf(late)).toBeDefined();
  });
});

it('is not held up for good by mail that is too large for one answer', async () => {
  // 15 headers of 30,000 quotes make 450,000 characters a message, and JSON escaping doubles each
  // quote.
  const headers = Object.fromEntries(Array.from({ length: 15 }, (_, n) => [`X-${n}`, '"'.repeat(30_000)]));
  for (let n = 0; n < 6; n++) gmail.mailbox.receive({ from: 'eve@evil.example', to: INTAKE, headers });
  await pass();
  // Soft, so that the second half runs even if this fails.
  expect.soft(requireEmailChannel(channel.id).error).toBeNull();

  // Nine characters 700,000 times over make a body of 6.3 million; the mail after it must get
  // through too.
  const mails = [forward('long', { text: '"quoted"\n'.repeat(700_000) }), forward('next')];
  await pass();
  expect(mails.map(rowOf)).toMatchObject([{ state: 'pending' }, { state: 'pending' }]);
});

it("leaves another room's mail alone, but takes whatever the owner hands over", async () => {
  const owned = forward('owned');
  const owner = { kind: 'program', programId: 'inbox' } as const;
  // Claimed for another program beforehand, so the pass must leave it without a row.
  claimSourceItem({ ...channel, messageId: owned.id, owner, origin: 'room_reply' });
  const skipped = gmail.mailbox.receive({ from: DANA, to: INTAKE, subject: 'skipped', text: 'Flour' });
  await pass();
  expect(subjects()).toEqual(['skipped']);

  for (const mail of [owned, skipped]) {
    const { message } = (await gmailTransport.message(GMAIL_CONNECTION, mail.id, 'full'))!;
    const handOver = () =>
      ingestChannelMessage(channel, message, [], { kind: 'intake' }, gmailTransport, OWNER, {
        origin: 'owner_handoff',
      });
    // Two hand-overs at once must end in the same row: one answer is compared with its id, the
    // other with its `intakeId`, and for an intake these are equal.
    const [id, again] = await Promise.all([handOver(), handOver()]);
    expect(rowOf(mail)).toMatchObject({ id: again, intakeId: id, state: 'pending', origin: 'owner_handoff' });
  }
  // The skipped row had no body; the hand-over fills it in and clears the error.
  expect(rowOf(skipped)).toMatchObject({ body: 'Flour', error: null });
});
