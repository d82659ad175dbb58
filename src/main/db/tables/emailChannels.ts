import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

/** The address at which a room takes in mail, in the owner's own Gmail account. */
export const emailChannels = sqliteTable(
  'email_channels',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    purpose: text('purpose').notNull(),
    agentId: text('agent_id').notNull(),
    principalId: text('principal_id').notNull(),
    connectionId: text('connection_id').notNull(),
    account: text('account').notNull(),
    mode: text('mode').$type<'own_mailbox'>().notNull().default('own_mailbox'),
    intakeAddress: text('intake_address').notNull(),
    approvalCapCents: integer('approval_cap_cents').notNull(),
    enabled: flag('enabled').notNull().default(false),
    enabledAt: time('enabled_at'),
    /** Mail that was queued under an older one is never sent. */
    grantVersion: integer('grant_version').notNull().default(1),
    historyCursor: text('history_cursor'),
    /** Where an unfinished reading from the cursor goes on. */
    historyPageToken: text('history_page_token'),
    lastSyncAt: time('last_sync_at'),
    lastInboundAt: time('last_inbound_at'),
    /** Where an unfinished listing of others' mail goes on, and the mark that it will set at its end. */
    inboundPageToken: text('inbound_page_token'),
    inboundNewestAt: time('inbound_newest_at'),
    failures: integer('failures').notNull().default(0),
    retryAfter: time('retry_after'),
    error: text('error'),
    /** When it got its present identity. Earlier mail is never taken. */
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_email_channels_program').on(table.workspaceId, table.programId),
    uniqueIndex('uniq_email_channels_address').on(table.intakeAddress),
  ],
);

const channelId = () =>
  text('channel_id')
    .notNull()
    .references(() => emailChannels.id, { onDelete: 'cascade' });

/** Whoever queues a mail may keep fields of their own beside these. */
export interface ChannelMailContext {
  recipientGrantVersion?: number;
  sendUncertainSince?: string | null;
  /** Sends that ended without a receipt. */
  sendAttempts?: number;
  [field: string]: unknown;
}

export const emailChannelOutbox = sqliteTable(
  'email_channel_outbox',
  {
    id: text('id').primaryKey(),
    channelId: channelId(),
    intakeId: text('intake_id'),
    kind: text('kind').notNull(),
    logicalKey: text('logical_key').notNull(),
    grantVersion: integer('grant_version').notNull(),
    envelope: jsonRecord<EmailEnvelope>('envelope').notNull(),
    context: jsonRecord<ChannelMailContext>('context').notNull(),
    state: text('state').$type<'pending' | 'sending' | 'sent' | 'unconfirmed' | 'cancelled'>().notNull(),
    error: text('error'),
    providerId: text('provider_id'),
    providerThreadId: text('provider_thread_id'),
    sentAt: time('sent_at'),
    /** Gmail may replace the Message-ID that was submitted. */
    deliveredMessageId: text('delivered_message_id'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    uniqueIndex('uniq_email_channel_outbox_key').on(table.logicalKey),
    // Holds both ids, so that listing them reads no envelope.
    index('idx_email_channel_outbox_state').on(
      table.channelId,
      table.state,
      table.deliveredMessageId,
      table.id,
    ),
    index('idx_email_channel_outbox_provider').on(table.channelId, table.providerId),
    index('idx_email_channel_outbox_thread').on(table.channelId, table.providerThreadId),
  ],
);

/** The people besides the owner who may write to a channel. */
export const emailChannelSenders = sqliteTable(
  'email_channel_senders',
  {
    id: text('id').primaryKey(),
    channelId: channelId(),
    address: text('address').notNull(),
    role: text('role').$type<'sender' | 'approver'>().notNull(),
    state: text('state').$type<'invited' | 'active' | 'removed'>().notNull(),
    grantVersion: integer('grant_version').notNull(),
    invitedAt: time('invited_at').notNull(),
    inviteExpiresAt: time('invite_expires_at').notNull(),
    inviteOutboxId: text('invite_outbox_id'),
    confirmedAt: time('confirmed_at'),
    confirmMessageId: text('confirm_message_id'),
    removedAt: time('removed_at'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [uniqueIndex('uniq_email_channel_senders_address').on(table.channelId, table.address)],
);

export interface ChannelAttachment {
  filename: string;
  mimeType: string;
  size: number;
  text: string | null;
  fromPhoto?: true;
  /** For the owner: why there is no text. */
  unreadReason?: string;
}

export const emailChannelMessages = sqliteTable(
  'email_channel_messages',
  {
    id: text('id').primaryKey(),
    channelId: channelId(),
    /** Gmail's id. */
    providerId: text('provider_id').notNull(),
    threadId: text('thread_id').notNull(),
    rfcMessageId: text('rfc_message_id').notNull(),
    inReplyTo: text('in_reply_to'),
    kind: text('kind').$type<'intake' | 'reply'>().notNull(),
    intakeId: text('intake_id'),
    /** The room's card. */
    resultId: text('result_id'),
    state: text('state').$type<'pending' | 'held' | 'skipped' | 'processed' | 'failed'>().notNull(),
    sender: text('sender'),
    commandJson: jsonRecord('command_json'),
    subject: text('subject').notNull(),
    body: text('body').notNull(),
    attachmentsJson: jsonList<ChannelAttachment>('attachments_json'),
    error: text('error'),
    receivedAt: time('received_at').notNull(),
    createdAt: time('created_at').notNull(),
    origin: text('origin').$type<'owner_handoff'>(),
  },
  (table) => [
    uniqueIndex('uniq_email_channel_messages_provider').on(table.channelId, table.providerId),
    index('idx_email_channel_messages_state').on(table.channelId, table.state, table.receivedAt),
    index('idx_email_channel_messages_result').on(table.channelId, table.resultId),
  ],
);
