/** A channel's table and rules, as the outbox needs them. */
import { and, eq, gte, inArray, isNull, sql } from 'drizzle-orm';
import { emailChannelOutbox as outbox, getDb, timestamp } from '#main/db/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { gmailTransport, type GmailTransport } from '../gmail/transports.ts';
import { emailHeader } from '../inbound/headers.ts';
import { flushOutbox, reconcileOutbox, type Outbox, type OutboxMail } from '../outbox/outbox.ts';
import { mailWhere, type ChannelMail } from './channelMail.ts';
import {
  assertChannelAccount,
  emailChannelIdentity,
  requireEmailChannel,
  updateEmailChannel,
  type EmailChannel,
} from './channels.ts';
import { findSender } from './senders.ts';

/**
 * Binds one channel's rows in the outbox table to the shared flush and reconcile routines, which
 * act on them through the callbacks that outboxOf builds. A pending row is claimed as sending or
 * cancelled, then marked sent or unconfirmed, and an unconfirmed one can be queued again. These
 * moves all go through change, which writes only while the row still has the state it was read in,
 * so of two passes holding the same row one loses. After either pass, the Message-ID of recently
 * sent copies is read back from Gmail.
 */
const log = createLogger('email-channel');

const UNCONFIRMED =
  'Gmail has not confirmed this email. Tavrin looks for it in Sent before it sends it again.';
/** A copy that could not be read for so long was deleted. */
const READ_SENT_COPY_FOR_MS = 7 * 86_400_000;

export async function flushChannelOutbox(channelId: string, transport = gmailTransport): Promise<void> {
  await flushOutbox(outboxOf(channelId, transport), transport);
  await readDeliveredIds(channelId, transport);
}

export async function reconcileChannelOutbox(channelId: string, transport = gmailTransport): Promise<void> {
  const found = await reconcileOutbox(outboxOf(channelId, transport), transport);
  if (found > 0) updateEmailChannel(channelId, { lastSyncAt: null });
  await readDeliveredIds(channelId, transport);
}

/** Whether the row is still in the state in which it was read, and was therefore changed. */
const change = ({ id, state }: Pick<ChannelMail, 'id' | 'state'>, fields: Partial<ChannelMail>): boolean =>
  getDb()
    .update(outbox)
    .set(fields)
    .where(and(eq(outbox.id, id), eq(outbox.state, state)))
    .run().changes === 1;

/** What a flush read as pending, it has claimed since. */
const asClaimed = ({ id, state }: ChannelMail) =>
  ({ id, state: state === 'pending' ? 'sending' : state }) as const;

const outboxOf = (channelId: string, transport: GmailTransport): Outbox<ChannelMail & OutboxMail> => ({
  id: channelId,
  origin: 'email_channel',
  acceptsSeveralCopies: false,

  async checkAccount() {
    await assertChannelAccount(requireEmailChannel(channelId), transport);
    // Read a second time because the account check waits for Gmail, and the channel may have been
    // changed meanwhile.
    const channel = requireEmailChannel(channelId);
    return { ...channel, agent: { id: channel.agentId, name: emailChannelIdentity(channel).name } };
  },

  // Oldest first; rowid settles the order of rows that share a createdAt.
  idsIn: (states) =>
    getDb()
      .select({ id: outbox.id })
      .from(outbox)
      .where(mailWhere(channelId, inArray(outbox.state, states)))
      .orderBy(outbox.createdAt, sql`rowid`)
      .all()
      .map(({ id }) => id),

  // The attempt count and the start of the uncertainty live in the context JSON, not in columns.
  // Mail that was never tried has neither, which reads as 0 and null.
  read(id) {
    const mail = getDb().select().from(outbox).where(eq(outbox.id, id)).get();
    const { sendAttempts = 0, sendUncertainSince = null } = mail?.context ?? {};
    return mail && { ...mail, attempts: sendAttempts, uncertainSince: sendUncertainSince };
  },

  // Judges the mail against the channel as it is now, not as it was when queued. Mail queued under
  // grant 3 is cancelled once the channel is at grant 4. The result is true only if the mail may
  // go and this call changed the row, so the caller must not send on false.
  claim(mail) {
    const channel = requireEmailChannel(channelId);
    const mayGo =
      channel.enabled &&
      mail.grantVersion === channel.grantVersion &&
      mail.envelope.from === channel.account &&
      recipientAllowed(channel, mail);
    return change(mail, { state: mayGo ? 'sending' : 'cancelled' }) && mayGo;
  },

  markSent(mail, { id, threadId }) {
    const receipt = { providerId: id, providerThreadId: threadId, sentAt: timestamp() };
    change(asClaimed(mail), { state: 'sent', error: null, ...receipt });
  },

  // The first uncertain time is kept through later passes. An attempt is counted only when the
  // mail had not been unconfirmed before: pending mail with 0 attempts gets 1, and another
  // fruitless look at it leaves 1.
  markUnconfirmed(mail) {
    const context = {
      ...mail.context,
      sendUncertainSince: mail.uncertainSince ?? timestamp(),
      sendAttempts: mail.attempts + (mail.state === 'unconfirmed' ? 0 : 1),
    };
    change(asClaimed(mail), { state: 'unconfirmed', error: UNCONFIRMED, context });
  },

  // Clears the uncertain time but keeps sendAttempts, so the count goes on across resends.
  queueAgain(mail) {
    change(mail, { state: 'pending', error: null, context: { ...mail.context, sendUncertainSince: null } });
  },
});

/**
 * The account itself may be written to without a grant. Anyone else needs the program flag, a row
 * on the list and the same grant the mail was queued under. Someone who is only invited gets mail
 * of kind invite and nothing else.
 */
function recipientAllowed(channel: EmailChannel, { envelope, kind, context }: ChannelMail): boolean {
  if (envelope.to === channel.account) return true;
  if (!getProgramFlag(channel.workspaceId, 'programs.expenseEmailSenders')) return false;
  const sender = findSender(channel.id, envelope.to);
  if (!sender || sender.grantVersion !== context.recipientGrantVersion) return false;
  return sender.state === 'active' || (sender.state === 'invited' && kind === 'invite');
}

/** Replies name the Message-ID that Gmail stored. What cannot be read now is read by a later pass. */
async function readDeliveredIds(channelId: string, transport: GmailTransport): Promise<void> {
  const { connectionId } = requireEmailChannel(channelId);
  const isRecent = gte(outbox.sentAt, timestamp(Date.now() - READ_SENT_COPY_FOR_MS));
  const unread = getDb()
    .select({ id: outbox.id, state: outbox.state, providerId: outbox.providerId })
    .from(outbox)
    .where(mailWhere(channelId, eq(outbox.state, 'sent'), isNull(outbox.deliveredMessageId), isRecent))
    .all();
  for (const mail of unread) {
    try {
      const copy = mail.providerId && (await transport.message(connectionId, mail.providerId, 'headers'));
      const deliveredMessageId = copy && emailHeader(copy.message, 'Message-ID');
      // Without a header the column stays null, so the row is picked up again by later passes
      // until it is older than seven days. One failed read does not keep the rest from being
      // tried.
      if (deliveredMessageId) change(mail, { deliveredMessageId });
    } catch (err) {
      log.warn({ err, outboxId: mail.id }, 'The sent copy of an email could not be read');
    }
  }
}
