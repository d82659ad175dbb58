/** The people whom the owner lets write to a channel. Each change of what one may do raises their grant. */
import { and, eq, sql } from 'drizzle-orm';
import { emailChannelOutbox, emailChannelSenders as senders, getDb, timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import { generateId } from '#shared/ids.ts';
import type { ChannelMessage } from '../gmail/records.ts';
import { emailHeader } from '../inbound/headers.ts';
import { replyWords } from '../inbound/readReply.ts';
import { outboxMessageId } from '../outbox/outbox.ts';
import { formatColleagueEmail } from '../render/colleagueEmail.ts';
import { cancelPendingMailTo, enqueueChannelEmail, type ChannelMailInput } from './channelMail.ts';
import { emailChannelIdentity, type EmailChannel } from './channels.ts';

/**
 * Keeps the list of people who may write to a channel besides its owner, and moves them between
 * invited, active and removed. Inviting, resending, changing a role and removing go through
 * withNewGrant, which in one transaction cancels the person's waiting mail, raises grantVersion
 * and queues an invitation if the person has yet to accept. A confirming reply activates the
 * person under the grant they already have. Mail written here carries the grant it was queued
 * under, and the outbox compares that with the row before sending.
 */
export type ChannelSender = typeof senders.$inferSelect;
type Role = ChannelSender['role'];

const MAX_SENDERS = 20;
const INVITE_DAYS = 7;
const RESEND_MIN_MS = 60_000;
const CONFIRM_WORDS = /^["'“‘*]?(?:yes,? )?(?:i )?(?:confirm(?:ed)?|accept)["'”’*.!]{0,3}$/i;
const INVITE_SUBJECT = "You're invited to send receipts by email";

export const listChannelSenders = (channelId: string): ChannelSender[] =>
  getDb()
    .select()
    .from(senders)
    .where(eq(senders.channelId, channelId))
    .orderBy(sql`rowid`)
    .all();

/**
 * Compares the address exactly as given. Stored addresses are trimmed and lowercase, so callers
 * must pass them that way.
 */
export const findSender = (channelId: string, address: string): ChannelSender | undefined =>
  getDb()
    .select()
    .from(senders)
    .where(and(eq(senders.channelId, channelId), eq(senders.address, address)))
    .get();

/**
 * Normalizes the address before the lookup, and treats invited and removed people like strangers.
 */
export function activeChannelSender(channelId: string, address: string): ChannelSender | undefined {
  const sender = findSender(channelId, address.trim().toLowerCase());
  return sender?.state === 'active' ? sender : undefined;
}

/**
 * Searches within the channel's own list, so the id of a sender on another channel is refused.
 */
function requireSender(channel: EmailChannel, senderId: string): ChannelSender {
  const sender = listChannelSenders(channel.id).find(({ id }) => id === senderId);
  if (!sender) throw refusal("That address is not on this room's list.");
  return sender;
}

/** For judging what arrives. Only a reply to the current invitation can accept it. */
export const inboundSenders = (channelId: string) =>
  getDb()
    .select({ sender: senders, deliveredId: emailChannelOutbox.deliveredMessageId })
    .from(senders)
    .leftJoin(emailChannelOutbox, eq(emailChannelOutbox.id, senders.inviteOutboxId))
    .where(eq(senders.channelId, channelId))
    .all()
    .map(({ sender: { address, role, state, inviteExpiresAt, inviteOutboxId }, deliveredId }) => {
      // Two ids can stand for one invitation: the one derived from the outbox row and the one
      // Gmail stored, if it has been read. Missing ones are dropped, so a person without an
      // invitation gets an empty list.
      const ids = [inviteOutboxId && outboxMessageId(inviteOutboxId), deliveredId];
      return { address, role, state, inviteExpiresAt, inviteMessageIds: ids.flatMap((id) => id || []) };
    });

function normalizeSenderAddress(channel: EmailChannel, raw: string): string {
  const address = raw.trim().toLowerCase();
  // Drops a plus tag, so the room's account is recognized under any tag: "name+shop@" and "name@"
  // compare as equal.
  const base = (of: string) => of.replace(/\+[^@]*/, '');
  if (!emailAddressSchema.safeParse(address).success) {
    throw refusal('Enter one email address, like dana@example.com.');
  }
  // The intake address is itself the account with a tag, so this check has to come before the next
  // one, which would otherwise answer with its own message.
  if (address === channel.intakeAddress)
    throw refusal('That is the address receipts are sent to, not a sender.');
  if (base(address) === base(channel.account)) {
    throw refusal("That is this room's own Gmail account. It can always send and approve.");
  }
  return address;
}

const freshInvitation = () => ({
  invitedAt: timestamp(),
  inviteExpiresAt: timestamp(Date.now() + INVITE_DAYS * 86_400_000),
});

/**
 * Inserts a new person or overwrites the whole row with the same id, so callers must pass every
 * field and not only the changed ones.
 */
function save(sender: Omit<ChannelSender, 'updatedAt'>): ChannelSender {
  const row = { ...sender, updatedAt: timestamp() };
  getDb().insert(senders).values(row).onConflictDoUpdate({ target: senders.id, set: row }).run();
  return row;
}

/** Voids what was queued for the person, and invites anew whoever has yet to accept. */
const withNewGrant = (channel: EmailChannel, changed: Omit<ChannelSender, 'updatedAt'>): ChannelSender =>
  getDb().transaction(() => {
    // Has to run before the new invitation is queued, or it would cancel that one as well.
    cancelPendingMailTo(channel.id, changed.address);
    const sender = save({ ...changed, grantVersion: changed.grantVersion + 1 });
    // Saved twice because the invitation's key and context need the raised grant, while its outbox
    // id exists only after queueing. The second save points the row at the current invitation,
    // which leaves earlier ones without effect.
    return sender.state === 'invited'
      ? save({ ...sender, inviteOutboxId: queueInvite(channel, sender) })
      : sender;
  });

export function inviteChannelSender(channel: EmailChannel, rawAddress: string, role: Role): ChannelSender {
  const address = normalizeSenderAddress(channel, rawAddress);
  const known = findSender(channel.id, address);
  if (known?.state === 'active') throw refusal('That address can already send. Change its role instead.');
  if (known?.state === 'invited') {
    throw refusal('That address is already invited. Use Resend if the email did not arrive.');
  }
  // Removed people do not count: 19 invited or active and 5 removed still leave room for one more.
  if (listChannelSenders(channel.id).filter(({ state }) => state !== 'removed').length >= MAX_SENDERS) {
    throw refusal(`A room can have at most ${MAX_SENDERS} senders besides you. Remove one first.`);
  }
  // Someone who was removed gets the old row back, with its id and its grant. If the grant was 3,
  // the new invitation has 4; a new person starts at 0 and is invited under 1. The fields below
  // the spread overwrite what is left of the earlier membership.
  return withNewGrant(channel, {
    ...(known ?? {
      id: generateId(),
      channelId: channel.id,
      address,
      grantVersion: 0,
      createdAt: timestamp(),
    }),
    ...freshInvitation(),
    role,
    state: 'invited',
    inviteOutboxId: null,
    confirmedAt: null,
    confirmMessageId: null,
    removedAt: null,
  });
}

export function resendChannelInvite(channel: EmailChannel, senderId: string): ChannelSender {
  const sender = requireSender(channel, senderId);
  if (sender.state !== 'invited') throw refusal('Only an invited address can be sent the invitation again.');
  // Measured from the last invitation or resend. A role change also sends an invitation to someone
  // who has yet to accept, but does not move invitedAt.
  if (Date.now() - Date.parse(sender.invitedAt) < RESEND_MIN_MS) {
    throw refusal('Wait a minute before sending the invitation again.');
  }
  return withNewGrant(channel, { ...sender, ...freshInvitation() });
}

export function setChannelSenderRole(channel: EmailChannel, senderId: string, role: Role): ChannelSender {
  const sender = requireSender(channel, senderId);
  if (sender.state === 'removed') throw refusal('Invite this address again to give it a role.');
  // The same role changes nothing, so no mail is voided and no second invitation goes out. For an
  // invited person, a new role sends a new invitation that keeps the old expiry date.
  return sender.role === role ? sender : withNewGrant(channel, { ...sender, role });
}

export function removeChannelSender(channel: EmailChannel, senderId: string): ChannelSender {
  const sender = requireSender(channel, senderId);
  if (sender.state === 'removed') return sender;
  // The state is no longer invited, so withNewGrant cancels and raises the grant but queues
  // nothing.
  return withNewGrant(channel, { ...sender, state: 'removed', removedAt: timestamp() });
}

/** For a reply that is proven to come from the invited person and to answer the current invitation. */
export function confirmChannelSender(
  channel: EmailChannel,
  address: string,
  message: ChannelMessage,
): 'activated' | 'helped' {
  // Anyone not waiting on an invitation is left as they are, so a second "confirm" neither
  // activates again nor sends another notice.
  const sender = findSender(channel.id, address);
  if (sender?.state !== 'invited') return 'helped';
  const reply = {
    subject: `Re: ${INVITE_SUBJECT}`,
    replyToMessageId: emailHeader(message, 'Message-ID'),
    threadId: message.threadId,
  };
  // Only the first line of the person's own words is judged; an empty reply gives an empty line
  // and leads to the help text.
  const [firstLine = ''] = replyWords(message.body, { address }).split('\n');
  if (!CONFIRM_WORDS.test(firstLine.trim())) {
    // Sent as kind invite because the outbox lets no other kind through to someone who has not
    // accepted.
    const help = { ...reply, key: `invite-help:${message.id}`, kind: 'invite' };
    writeTo(channel, sender, help, 'To accept, reply with just the word "confirm".');
    return 'helped';
  }
  const text =
    `You're all set. Forward receipts to ${channel.intakeAddress} and I'll file them for ${channel.account}.` +
    (sender.role === 'approver' ? ' When I email you an entry, reply "post" to log it in QuickBooks.' : '');
  // Activation and notice stand or fall together. The grant is not raised, so the notice, written
  // with the grant read above, still matches when the outbox claims it, and by then the person is
  // active, as a notice requires.
  getDb().transaction(() => {
    save({ ...sender, state: 'active', confirmedAt: timestamp(), confirmMessageId: message.id });
    const key = `confirmed:${sender.id}:${sender.grantVersion}`;
    writeTo(channel, sender, { ...reply, key, kind: 'notice' }, text);
  });
  return 'activated';
}

function queueInvite(channel: EmailChannel, sender: ChannelSender): string {
  // The grant in the key gives each resend its own: for one sender, grants 1 and 2 yield two
  // different keys.
  const key = `invite:${sender.id}:${sender.grantVersion}`;
  return writeTo(
    channel,
    sender,
    { key, kind: 'invite', subject: INVITE_SUBJECT },
    inviteBody(channel, sender),
  );
}

function inviteBody(
  { account, intakeAddress }: EmailChannel,
  { role, inviteExpiresAt }: ChannelSender,
): string {
  const day = new Date(inviteExpiresAt).toLocaleDateString('en-US', { dateStyle: 'long' });
  const approving =
    role === 'approver'
      ? ' You can also approve expenses: when I email you an entry, reply "post" to log it in QuickBooks.'
      : '';
  return [
    `${account} added you to the people who can send receipts to their books in Tavrin.`,
    `To send one, forward the receipt email, or email a photo of the receipt, to ${intakeAddress}.${approving}`,
    `Reply "confirm" to accept. This invitation expires on ${day}.`,
    'If you were not expecting this, ignore it. Nothing happens unless you reply.',
  ].join('\n\n');
}

/**
 * Stamps the mail with the recipient's grant. Once that is raised, mail still waiting under the
 * old number is not sent.
 */
const writeTo = (
  channel: EmailChannel,
  { address, grantVersion }: ChannelSender,
  mail: Omit<ChannelMailInput, 'body' | 'htmlBody'>,
  text: string,
): string =>
  enqueueChannelEmail(channel, {
    ...mail,
    ...formatColleagueEmail(emailChannelIdentity(channel), text),
    to: address,
    context: { recipientGrantVersion: grantVersion },
  });
