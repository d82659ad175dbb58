/** The rows of a channel's outbox: queueing, cancelling, and finding what a reply answers. */
import { and, count, eq, inArray, sql, type SQL } from 'drizzle-orm';
import {
  emailChannelOutbox as outbox,
  getDb,
  timestamp,
  type ChannelMailContext,
  type emailChannels,
} from '#main/db/index.ts';
import { emailEnvelopeSchema, type EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { generateId } from '#shared/ids.ts';
import { emailHeader, messageIdsIn, type WithHeaders } from '../inbound/headers.ts';
import { OUTBOX_MAX_SEND_ATTEMPTS, outboxMessageId, rowIdOfMessageId } from '../outbox/outbox.ts';

type Channel = typeof emailChannels.$inferSelect;
export type ChannelMail = typeof outbox.$inferSelect;

/** Of one received message, which anybody may have written. */
const MAX_REFERENCES = 100;

export interface ChannelMailInput {
  /** A key is queued once, however often it is asked for. */
  key: string;
  kind: string;
  /** The owner, when it is left out. */
  to?: string;
  subject: string;
  body: string;
  htmlBody: string;
  intakeId?: string;
  replyToMessageId?: string;
  threadId?: string;
  context?: ChannelMailContext;
}

export const mailWhere = (channelId: string, ...conditions: (SQL | undefined)[]) =>
  and(eq(outbox.channelId, channelId), ...conditions);

/** Answers the id of the row that holds the key. Only a cancelled one takes the new content. */
export function enqueueChannelEmail(channel: Channel, input: ChannelMailInput): string {
  const logicalKey = `${channel.id}:${input.key}`;
  const known = getDb()
    .select({ id: outbox.id, state: outbox.state })
    .from(outbox)
    .where(eq(outbox.logicalKey, logicalKey))
    .get();
  if (known && known.state !== 'cancelled') return known.id;

  const id = known?.id ?? generateId();
  const content = {
    state: 'pending' as const,
    kind: input.kind,
    intakeId: input.intakeId ?? null,
    grantVersion: channel.grantVersion,
    envelope: envelopeOf(channel, id, input),
    context: input.context ?? {},
    error: null,
  };
  getDb()
    .insert(outbox)
    .values({ id, channelId: channel.id, logicalKey, createdAt: timestamp(), ...content })
    .onConflictDoUpdate({ target: outbox.id, set: content })
    .run();
  return id;
}

/** Subject and answered id often come from a received mail: as they stand, they could make this one unsendable. */
const envelopeOf = (channel: Channel, id: string, input: ChannelMailInput): EmailEnvelope =>
  emailEnvelopeSchema.parse({
    from: channel.account,
    to: input.to ?? channel.account,
    replyTo: channel.intakeAddress,
    channelId: channel.id,
    outboxId: id,
    subject: input.subject.replace(/[\s\p{Cc}]+/gu, ' ').trim(),
    body: input.body,
    htmlBody: input.htmlBody,
    messageId: outboxMessageId(id),
    replyToMessageId: emailEnvelopeSchema.shape.messageId.safeParse(input.replyToMessageId).data,
    threadId: input.threadId,
  });

function cancel(channelId: string, condition?: SQL): void {
  getDb()
    .update(outbox)
    .set({ state: 'cancelled' })
    .where(mailWhere(channelId, eq(outbox.state, 'pending'), condition))
    .run();
}

export const cancelPendingMail = (channelId: string): void => cancel(channelId);

export const cancelPendingMailTo = (channelId: string, address: string): void =>
  cancel(channelId, sql`${outbox.envelope} ->> 'to' = ${address}`);

/** The sent mail that has this Message-ID, as it was submitted or as Gmail stored it. */
export function sentChannelMailById(channelId: string, messageId: string): ChannelMail | undefined {
  const rowId = rowIdOfMessageId(messageId);
  const hasId = rowId ? eq(outbox.id, rowId) : eq(outbox.deliveredMessageId, messageId);
  return getDb()
    .select()
    .from(outbox)
    .where(mailWhere(channelId, eq(outbox.state, 'sent'), hasId))
    .get();
}

/** The Message-IDs of the channel's sent mail that a message refers to; the one that it answers comes first. */
export function sentChannelMessageIds(channelId: string, message: WithHeaders): string[] {
  const references = messageIdsIn(emailHeader(message, 'References')).toReversed();
  return [...new Set([...messageIdsIn(emailHeader(message, 'In-Reply-To')), ...references])]
    .slice(0, MAX_REFERENCES)
    .filter((messageId) => sentChannelMailById(channelId, messageId));
}

const countMail = (channelId: string, ...conditions: SQL[]): number =>
  getDb()
    .select({ rows: count() })
    .from(outbox)
    .where(mailWhere(channelId, ...conditions))
    .get()?.rows ?? 0;

/** Whether the channel has sent into this Gmail thread. */
export const channelThread = (channelId: string, threadId: string): boolean =>
  countMail(channelId, eq(outbox.providerThreadId, threadId)) > 0;

export const unconfirmedChannelMail = (channelId: string): number =>
  countMail(channelId, inArray(outbox.state, ['sending', 'unconfirmed']));

/** How many are still in doubt after their last attempt. */
export const undeliverableChannelMail = (channelId: string): number =>
  countMail(
    channelId,
    eq(outbox.state, 'unconfirmed'),
    sql`${outbox.context} ->> 'sendAttempts' >= ${OUTBOX_MAX_SEND_ATTEMPTS}`,
  );
