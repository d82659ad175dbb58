/** The channel's stored messages, and who is written to. */
import { and, eq, type SQL } from 'drizzle-orm';
import { emailChannelMessages as messages, getDb } from '#main/db/index.ts';
import {
  activeChannelSender,
  emailChannelIdentity,
  enqueueChannelEmail,
  formatColleagueEmail,
  type ChannelMailInput,
  type EmailChannel,
} from '#main/email/index.ts';

export type Message = typeof messages.$inferSelect;

export const messagesIn = (channel: EmailChannel, kind: Message['kind'], state: Message['state']) =>
  and(eq(messages.channelId, channel.id), eq(messages.state, state), eq(messages.kind, kind));

/** The oldest comes first. */
export const readMessages = (where: SQL | undefined, limit = -1): Message[] =>
  getDb().select().from(messages).where(where).orderBy(messages.receivedAt).limit(limit).all();

/** Only while it is in the state that it was read in; answers whether it was. */
export const changeMessage = ({ id, state }: Message, fields: Partial<Message>): boolean =>
  getDb()
    .update(messages)
    .set(fields)
    .where(and(eq(messages.id, id), eq(messages.state, state)))
    .run().changes === 1;

/** Whether a card's receipt, or a part of it, was read from a photo. */
export const isFromPhoto = (cardId: string): boolean =>
  readMessages(and(eq(messages.resultId, cardId), eq(messages.kind, 'intake'))).some(({ attachmentsJson }) =>
    attachmentsJson?.some(({ fromPhoto }) => fromPhoto),
  );

export const writerOf = (channel: EmailChannel, { sender }: Message): string =>
  sender?.toLowerCase() ?? channel.account;

export const mayApprove = (channel: EmailChannel, person: string): boolean =>
  person === channel.account || activeChannelSender(channel.id, person)?.role === 'approver';

export interface Recipient {
  address: string;
  /** The owner has none. */
  grantVersion?: number;
}

/** The owner, in place of somebody whom the channel may not write to. */
export function channelRecipient(channel: EmailChannel, person: string): Recipient {
  const listed = person === channel.account ? undefined : activeChannelSender(channel.id, person);
  return listed
    ? { address: listed.address, grantVersion: listed.grantVersion }
    : { address: channel.account };
}

/** Queues a mail in the thread of a received one; answers its row's id. */
export const answerMessage = (
  channel: EmailChannel,
  { subject, intakeId, rfcMessageId, threadId }: Message,
  { address, grantVersion }: Recipient,
  { key, kind, body, context }: Pick<ChannelMailInput, 'key' | 'kind' | 'body' | 'context'>,
): string =>
  enqueueChannelEmail(channel, {
    key,
    kind,
    to: address,
    subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
    ...formatColleagueEmail(emailChannelIdentity(channel), body),
    ...(intakeId && { intakeId }),
    replyToMessageId: rfcMessageId,
    threadId,
    context: { ...context, ...(grantVersion !== undefined && { recipientGrantVersion: grantVersion }) },
  });

/** At most one for each reply, and none to somebody who is no longer listed. */
export function notify(channel: EmailChannel, reply: Message, resultId: string | null, body: string): void {
  const writer = writerOf(channel, reply);
  const to = channelRecipient(channel, writer);
  if (to.address !== writer) return;
  const context = resultId ? { resultId } : {};
  answerMessage(channel, reply, to, { key: `reply:${reply.id}`, kind: 'notice', body, context });
}

export const reasonOf = (error: unknown, otherwise: string): string =>
  (error instanceof Error && error.message) || otherwise;
