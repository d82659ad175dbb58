/*
 * Stores what a room knows of the Gmail mailbox it watches, the messages found there, and the
 * owner's corrections. A mailbox row carries the progress of sync and triage, with a separate
 * lease for each, so that one can be held while the other is free. Messages point to their mailbox
 * with no delete rule, so where foreign keys are enforced a mailbox with messages cannot be
 * deleted; `retiredAt` marks it as given up instead. The unique index takes no notice of
 * `retiredAt`, so a retired row still occupies its address in the room, and a second row for the
 * same address is refused. Feedback outlives its message: deleting the message only empties
 * `messageRowId`.
 */
import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { flag, jsonList, jsonRecord, time } from './columns.ts';

/**
 * For JSON whose shape is not settled here. The values are `unknown`, so a reader has to narrow
 * them before use, and the type itself checks nothing at run time.
 */
type Json = Record<string, unknown>;

/** Something that the room has said in its conversation, in the words of that moment. */
interface InboxReport {
  /**
   * The reports of a mailbox lie together in its one `told_json` value, so adding one means
   * writing the whole list again, and two writers that start from the same list would lose a
   * report. The three values are checked by the compiler alone; the database accepts any text.
   */
  about: 'start' | 'first_run' | 'news';
  /**
   * A plain string inside the JSON, not a `time` column: whoever writes it has to keep to one
   * format, and SQL can reach it only through the JSON.
   */
  at: string;
  /**
   * The finished wording, not a key to look it up by, so a later change of phrasing leaves earlier
   * reports as they were.
   */
  text: string;
}

/** A Gmail mailbox that a room watches. A room has one whose `retiredAt` is null. */
export const inboxMailboxes = sqliteTable(
  'inbox_mailboxes',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    connectionId: text('connection_id').notNull(),
    /** The address, in lower case. */
    account: text('account').notNull(),
    /** Moves only in the transaction that stores the changes before it. */
    historyCursor: text('history_cursor'),
    lastSyncAt: time('last_sync_at'),
    lastTriageAt: time('last_triage_at'),
    backfillOldestAt: time('backfill_oldest_at'),
    unreadAtFirstRun: integer('unread_at_first_run'),
    reviewedTabs: jsonRecord<{ current: string; sets: Record<string, string | null> }>('reviewed_tabs'),
    lastReconcileAt: time('last_reconcile_at'),
    lastReconcileRepairs: integer('last_reconcile_repairs'),
    syncLeaseOwner: text('sync_lease_owner'),
    syncLeaseUntil: time('sync_lease_until'),
    triageLeaseOwner: text('triage_lease_owner'),
    triageLeaseUntil: time('triage_lease_until'),
    failures: integer('failures').notNull().default(0),
    retryAfter: time('retry_after'),
    error: text('error'),
    pausedReason: text('paused_reason'),
    notice: text('notice'),
    reviewedCount: integer('reviewed_count').notNull().default(0),
    firstRunDoneAt: time('first_run_done_at'),
    unreadInGmail: integer('unread_in_gmail'),
    unreadCountedAt: time('unread_counted_at'),
    told: jsonList<InboxReport>('told_json').notNull().default([]),
    retiredAt: time('retired_at'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('inbox_mailbox_room_account').on(table.workspaceId, table.programId, table.account),
  ],
);

/**
 * One row for each message in a mailbox: the same Gmail message watched by two rooms gives two
 * rows. What Gmail says (`gmailUnread`, `gmailInInbox`, `gmailGone`) is kept apart from the room's
 * own `state`, and neither has a default, so the insert must supply the required ones. SQLite uses
 * a partial index only when the query's condition implies the index's own; a query for live mail
 * must therefore repeat all three Gmail conditions. The "executing" index matches text: receipts
 * holding the quoted word "executing" anywhere are included, while the default `[]` is not.
 * Conditions in raw SQL name database columns, so renaming a column means changing them too.
 */
export const inboxMessages = sqliteTable(
  'inbox_messages',
  {
    id: text('id').primaryKey(),
    mailboxId: text('mailbox_id')
      .notNull()
      .references(() => inboxMailboxes.id),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    // The ids that Gmail gives; unique within the mailbox.
    messageId: text('message_id').notNull(),
    threadId: text('thread_id').notNull(),
    rfcMessageId: text('rfc_message_id'),
    senderAddress: text('sender_address'),
    senderName: text('sender_name'),
    subject: text('subject'),
    receivedAt: time('received_at').notNull(),
    excerpt: text('excerpt'),
    factsJson: jsonRecord('facts_json'),
    replyAddressOk: flag('reply_address_ok'),
    // Gmail's own state, as last seen.
    gmailUnread: flag('gmail_unread').notNull(),
    gmailInInbox: flag('gmail_in_inbox').notNull(),
    gmailGone: text('gmail_gone').$type<'trash' | 'spam' | 'deleted'>(),
    gmailTab: text('gmail_tab').$type<'primary' | 'updates' | 'promotions' | 'social' | 'forums'>(),
    state: text('state').$type<'new' | 'triaged' | 'on_work' | 'failed' | 'done'>().notNull(),
    display: text('display').$type<'card' | 'line'>(),
    stateReason: text('state_reason'),
    stateChangedAt: time('state_changed_at').notNull(),
    claimLabel: text('claim_label'),
    leaseOwner: text('lease_owner'),
    leaseUntil: time('lease_until'),
    triageAttempts: integer('triage_attempts').notNull().default(0),
    fetchAttempts: integer('fetch_attempts').notNull().default(0),
    lastError: text('last_error'),
    nextAttemptAt: time('next_attempt_at'),
    triageJson: jsonRecord('triage_json'),
    triageModel: text('triage_model'),
    triagePromptVersion: integer('triage_prompt_version'),
    triagedAt: time('triaged_at'),
    /** The room's card for the message. */
    resultId: text('result_id'),
    cardClosedBy: text('card_closed_by'),
    draftMessageId: text('draft_message_id'),
    remindAt: time('remind_at'),
    /** Where the time begins after which the message's text is removed. */
    handledAt: time('handled_at'),
    actionReceiptsJson: jsonList<Json>('action_receipts_json').notNull().default([]),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    uniqueIndex('inbox_message_mailbox_id').on(table.mailboxId, table.messageId),
    // Holds all that the search reads, in the order in which it answers.
    index('idx_inbox_messages_search').on(
      table.mailboxId,
      table.receivedAt,
      table.senderAddress,
      table.senderName,
      table.subject,
    ),
    index('idx_inbox_messages_triaged').on(table.mailboxId, table.triagedAt),
    index('idx_inbox_messages_executing')
      .on(table.mailboxId)
      .where(sql`action_receipts_json LIKE '%"executing"%'`),
    index('idx_inbox_messages_tab').on(table.mailboxId, table.gmailTab, table.stateReason),
    // Unread inbox mail is a small part of all that was ever stored, and every sync looks at it.
    index('idx_inbox_messages_live')
      .on(table.mailboxId, table.receivedAt)
      .where(sql`gmail_unread = 1 AND gmail_in_inbox = 1 AND gmail_gone IS NULL`),
    index('idx_inbox_messages_leased')
      .on(table.state)
      .where(sql`lease_owner IS NOT NULL`),
    index('idx_inbox_messages_state').on(table.mailboxId, table.state),
    index('idx_inbox_messages_thread').on(table.mailboxId, table.threadId),
    index('idx_inbox_messages_result').on(table.resultId),
    index('idx_inbox_messages_handled').on(table.handledAt),
  ],
);

/** The owner's corrections of how messages were sorted. */
export const inboxFeedback = sqliteTable(
  'inbox_feedback',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    programId: text('program_id').notNull(),
    account: text('account').notNull(),
    scope: text('scope').$type<'message' | 'sender' | 'topic'>().notNull(),
    messageRowId: text('message_row_id').references(() => inboxMessages.id, { onDelete: 'set null' }),
    senderKey: text('sender_key'),
    senderName: text('sender_name'),
    topic: text('topic'),
    kind: text('kind')
      .$type<'not_for_me' | 'moved_to_work' | 'unsubscribed' | 'raise' | 'lower' | 'clear'>()
      .notNull(),
    miss: flag('miss').notNull().default(false),
    category: text('category'),
    topicsJson: jsonList('topics_json'),
    triagePromptVersion: integer('triage_prompt_version'),
    origin: text('origin'),
    note: text('note'),
    createdAt: time('created_at').notNull(),
  },
  (table) => [
    index('idx_inbox_feedback_sender').on(
      table.workspaceId,
      table.programId,
      table.account,
      table.scope,
      table.senderKey,
    ),
    index('idx_inbox_feedback_topic').on(
      table.workspaceId,
      table.programId,
      table.account,
      table.scope,
      table.topic,
    ),
    index('idx_inbox_feedback_message').on(table.messageRowId),
  ],
);
