import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAuditLog } from '#main/db/audit/auditLog.fixture.ts';
import { auditTrail, getSqlite, setAppSetting, timestamp } from '#main/db/index.ts';
import { GMAIL_CONNECTION, OWNER, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { findClaim } from '../claims/sourceClaims.ts';
import { runEmailChannelCycle } from '../intake/channelWorker.ts';
import { OUTBOX_RESEND_AFTER_MS } from '../outbox/outbox.ts';
import { INTAKE, openChannel, queue, queued, received, ROOM } from './channel.fixture.ts';
import { flushChannelOutbox } from './channelOutbox.ts';
import { requireEmailChannel, type EmailChannel } from './channels.ts';
import { inviteChannelSender, setChannelSenderRole } from './senders.ts';
import { setEmailChannelEnabled } from './setUp.ts';

useAuditLog();
const gmail = useGmail();

let channel: EmailChannel;
beforeEach(async () => {
  // Only `Date` is faked, so real timers keep firing while `passLater` can jump the clock. It
  // comes before the channel is opened, so that its rows are dated by the same clock.
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
  channel = await openChannel();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pass = () => runEmailChannelCycle(channel.id);
const passLater = () => {
  vi.setSystemTime(Date.now() + OUTBOX_RESEND_AFTER_MS);
  return pass();
};
const left = () => gmail.mailbox.sent.map(({ subject }) => subject);
/**
 * Keyed by subject, which `queue` sets to the key unless a test overrides it.
 */
const states = () => Object.fromEntries(queued().map(({ envelope, state }) => [envelope.subject, state]));
const audited = () =>
  getSqlite().prepare(`SELECT * FROM audit_events WHERE action = 'external.send' ORDER BY seq`).all();

it('sends a key once, as its own mail, and leaves a record without its words', async () => {
  const hostile = { subject: 'Re: a\r\nBcc: x@evil.example', replyToMessageId: 'no id', body: 'Secret sum' };
  const id = queue(channel, 'a', hostile);
  expect(queue(channel, 'a')).toBe(id);
  // Two flushes at once must not both send the row. Queueing the key again afterwards changes
  // nothing either, since only a cancelled row takes new content.
  await Promise.all([flushChannelOutbox(channel.id), flushChannelOutbox(channel.id)]);
  queue(channel, 'a');
  await pass();

  const [mail] = gmail.mailbox.sent;
  expect(left()).toEqual(['Re: a Bcc: x@evil.example']);
  expect([mail?.to, mail?.header('Reply-To')]).toEqual([OWNER, INTAKE]);
  expect(queued()).toMatchObject([
    { state: 'sent', providerId: mail?.id, deliveredMessageId: mail?.messageId },
  ]);
  // The sent mail is claimed as the program's own, and the cycle that ran after it did not take it
  // in as received mail.
  expect(findClaim('default', { messageId: mail!.id })?.ownerKind).toBe('tavrin_outbound');
  expect(received()).toEqual([]);
  expect(audited()).toMatchObject([{ outcome: 'success', actor_id: 'penny', object_id: GMAIL_CONNECTION }]);
  expect(JSON.stringify(audited())).not.toMatch(/Secret|evil/);
});

it('sends nothing that it cannot record', async () => {
  vi.spyOn(auditTrail, 'auditStrict').mockImplementation(() => {
    throw new Error('The disk is full');
  });
  queue(channel, 'a');
  await pass();
  // The audit entry is a condition for sending: when it can't be written the mail stays pending,
  // and the channel shows the reason.
  expect([left(), states()]).toEqual([[], { a: 'pending' }]);
  expect(requireEmailChannel(channel.id).error).toBe('The disk is full');
});

it('finds a mail whose receipt was lost, though Gmail renamed it and is slow to find it', async () => {
  const catchUp = gmail.mailbox.delaySearch();
  // The mail does leave, but the answer to the request is lost. As the search can't find it yet,
  // the row stays in doubt, without holding up the next one.
  gmail.fail('send', 'drop-after');
  queue(channel, 'lost');
  queue(channel, 'next');
  await pass();
  await pass();
  expect(states()).toEqual({ lost: 'unconfirmed', next: 'sent' });

  catchUp();
  // A search that fails proves nothing about the mail, so the row must stay unconfirmed. Only the
  // following pass finds it, and "lost" is in the mailbox once, not twice.
  gmail.fail('list', { status: 400 });
  await passLater();
  expect(states().lost).toBe('unconfirmed');
  await passLater();
  expect([left(), states().lost]).toEqual([['lost', 'next'], 'sent']);
  expect(audited()).toMatchObject([{ outcome: 'success' }, { outcome: 'failure' }, { outcome: 'success' }]);
});

it('sends nothing again that has left since a safety copy was made', async () => {
  queue(channel, 'gone');
  await pass();
  // As the copy has them.
  getSqlite().exec(`UPDATE email_channel_outbox SET state = 'pending', provider_id = NULL`);
  queue(channel, 'waiting');
  const now = timestamp();
  // Marks the database as restored. "gone" is pending again in the table although it has already
  // left, so it must be recognised and not sent a second time; "waiting" has yet to go out.
  setAppSetting('restored_from_copy', JSON.stringify({ copiedAt: now, restoredAt: now }));
  for (let round = 0; round < 3; round++) await passLater();
  expect([left(), states()]).toEqual([['gone', 'waiting'], { gone: 'sent', waiting: 'sent' }]);
});

it('tries three times, each after the wait, and then tells the owner', async () => {
  gmail.fail('send', { answer: {} }, Infinity);
  queue(channel, 'a');
  const tries = () => gmail.requests.filter(({ route }) => route === 'send').length;
  await pass();
  await pass();
  expect([tries(), requireEmailChannel(channel.id).error]).toEqual([1, null]);
  // The two passes above made one try, as no wait had gone by. Four later ones add only two more,
  // up to the limit of three, and only then is the error set.
  for (let round = 0; round < 4; round++) await passLater();
  expect([tries(), requireEmailChannel(channel.id).error]).toEqual([
    3,
    'An email could not be sent after several tries. Check the Gmail connection.',
  ]);
});

it('voids what was queued under an older grant, and revives it by its key', async () => {
  const id = queue(channel, 'before');
  // Enabling again starts a new grant. `channel` still carries the old one, so even "stale",
  // queued afterwards, is cancelled. Queueing "before" with `current` reuses its row, under the
  // new grant and with the new subject.
  const current = setEmailChannelEnabled(ROOM.workspaceId, ROOM.programId, true);
  queue(channel, 'stale');
  await pass();
  expect(states()).toEqual({ before: 'cancelled', stale: 'cancelled' });
  expect(queue(current, 'before', { subject: 'revived' })).toBe(id);
  await pass();
  expect(left()).toEqual(['revived']);
});

it('writes to others only what their present standing allows', async () => {
  const to = 'dana@shop.example';
  const dana = inviteChannelSender(channel, to, 'sender');
  setChannelSenderRole(channel, dana.id, 'approver');
  // Each of the three fails for its own reason: an invitation from before the change of role, a
  // plain notice to someone who has not accepted yet, and an invitation to an address that was
  // never invited. The one mail that leaves is the invitation that matches the approver role.
  queue(channel, 'old grant', { to, kind: 'invite', context: { recipientGrantVersion: 1 } });
  queue(channel, 'not accepted yet', { to, context: { recipientGrantVersion: 2 } });
  queue(channel, 'stranger', { to: 'eve@evil.example', kind: 'invite' });
  await pass();
  expect(gmail.mailbox.sent).toMatchObject([{ to, text: expect.stringContaining('You can also approve') }]);
});

it('sends nothing from another account', async () => {
  queue(channel, 'a');
  // The channel remembers the account it was set up with. When the connection answers for another
  // one, the mail is cancelled and the channel is switched off until its settings are saved again.
  gmail.mailbox.account = 'other@example.com';
  await pass();
  expect([left(), states()]).toEqual([[], { a: 'cancelled' }]);
  expect(requireEmailChannel(channel.id)).toMatchObject({
    enabled: false,
    error: 'Connected Gmail account changed. Save settings and enable email intake again.',
  });
});
