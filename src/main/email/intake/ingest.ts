/** Stores a received message, once, for the program that works on the channel's mail. */
import { and, eq } from 'drizzle-orm';
import { emailChannelMessages as messages, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { sentChannelMailById } from '../channel/channelMail.ts';
import type { EmailChannel } from '../channel/channels.ts';
import { blockingClaim, takeForRoom } from '../claims/sourceClaims.ts';
import type { ChannelMessage, GmailAttachment } from '../gmail/records.ts';
import { gmailTransport } from '../gmail/transports.ts';
import { emailHeader } from '../inbound/headers.ts';
import { collectAttachments, plainText } from './attachments.ts';

const log = createLogger('email-channel');

export const MAX_INTAKE_BODY_CHARS = 40_000;
const UNKNOWN_PARENT = 'This reply references a message Tavrin did not send for a known intake.';

export type Admission = { kind: 'intake' } | { kind: 'reply'; repliesTo: string };

const findMessage = (channelId: string, providerId: string) =>
  getDb()
    .select({ id: messages.id, state: messages.state })
    .from(messages)
    .where(and(eq(messages.channelId, channelId), eq(messages.providerId, providerId)))
    .get();

export const storedMessage = (channelId: string, providerId: string): boolean =>
  findMessage(channelId, providerId) !== undefined;

const cut = (text: string, length: number) => text.slice(0, length).toWellFormed();

const rowOf = (channel: EmailChannel, message: ChannelMessage, sender: string) => ({
  id: generateId(),
  channelId: channel.id,
  providerId: message.id,
  threadId: message.threadId,
  rfcMessageId: emailHeader(message, 'Message-ID'),
  sender: cut(sender, 320) || null,
  subject: cut(emailHeader(message, 'Subject'), 500),
  receivedAt: timestamp(/^\d+$/.test(message.internalDate) ? Number(message.internalDate) : Date.now()),
  createdAt: timestamp(),
});

/** Claims and stores in one transaction. Null, with nothing stored, when the message is not this room's to take. */
export function takeMessage<Stored>(
  { workspaceId, programId, account }: EmailChannel,
  { id: messageId, threadId }: ChannelMessage,
  store: () => Stored,
  isHandedOver = false,
): Stored | null {
  const intake = { workspaceId, programId, account, messageId, threadId, isHandedOver };
  const taken = takeForRoom({ ...intake, origin: 'email_channel' }, store);
  if ('stored' in taken) return taken.stored;
  log.info({ programId, messageId, claimId: taken.blockedBy.id }, 'An email was left to whoever owns it');
  return null;
}

/** Answers the id of its row; null when another room owns it, or Tavrin sent it. */
export async function ingestChannelMessage(
  channel: EmailChannel,
  message: ChannelMessage,
  attachments: readonly GmailAttachment[],
  admission: Admission,
  transport = gmailTransport,
  sender = channel.account,
  { origin }: { origin?: 'owner_handoff' } = {},
): Promise<string | null> {
  const isHandedOver = origin === 'owner_handoff';
  // What was turned away has no content, and the owner may still hand it over.
  const takenId = () => {
    const known = findMessage(channel.id, message.id);
    return isHandedOver && known?.state === 'skipped' ? undefined : known?.id;
  };
  const knownId = takenId();
  if (knownId) return knownId;

  // Asked beforehand too, since a photo costs money to read.
  const claimQuery = { ...channel, messageIds: [message.id], threadIds: [message.threadId] };
  const files = !isHandedOver && blockingClaim(channel.workspaceId, claimQuery) ? [] : attachments;
  const readPhotos = admission.kind === 'intake';
  const attachmentsJson = await collectAttachments(channel, message.id, files, transport, { readPhotos });
  // Files are read only once, so a connection that closed meanwhile must not cost them.
  if (
    attachmentsJson.some(({ unreadReason }) => unreadReason) &&
    !(await transport.ready(channel.connectionId))
  ) {
    throw new Error('The Google connection closed while an email was being read. Tavrin will try again.');
  }

  const store = () => {
    const base = rowOf(channel, message, sender);
    const inReplyTo = admission.kind === 'reply' ? admission.repliesTo : null;
    const intakeId = inReplyTo ? sentChannelMailById(channel.id, inReplyTo)?.intakeId : base.id;
    const row = {
      ...base,
      kind: admission.kind,
      inReplyTo,
      intakeId: intakeId ?? null,
      state: intakeId ? ('pending' as const) : ('held' as const),
      error: intakeId ? null : UNKNOWN_PARENT,
      body: cut(plainText(message.body), MAX_INTAKE_BODY_CHARS),
      attachmentsJson,
      origin: origin ?? null,
    };
    const target = [messages.channelId, messages.providerId];
    getDb().insert(messages).values(row).onConflictDoUpdate({ target, set: row }).run();
    return row.id;
  };
  return takeMessage(channel, message, () => takenId() ?? store(), isHandedOver);
}

/** Mail that is no work for the room: turned away, or an answer to an invitation. */
export function recordInboundRow(
  channel: EmailChannel,
  message: ChannelMessage,
  sender: string,
  state: 'skipped' | 'processed',
  error: string | null,
  body = '',
): void {
  const kind = state === 'skipped' ? 'intake' : 'reply';
  getDb()
    .insert(messages)
    .values({ ...rowOf(channel, message, sender), kind, state, error, body: cut(plainText(body), 2000) })
    .onConflictDoNothing()
    .run();
}
