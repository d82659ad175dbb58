/** What the owner is shown of a channel. Nothing here changes it, unless its account has gone. */
import { and, count, desc, eq, sql } from 'drizzle-orm';
import { connections, emailChannelMessages as messages, getDb, timestamp } from '#main/db/index.ts';
import { getProgramFlag, refusal } from '#main/lib/index.ts';
import { gmailTransport } from '../gmail/transports.ts';
import { classifyOwnMailboxMessage } from '../inbound/classify.ts';
import { emailAddress, emailHeader } from '../inbound/headers.ts';
import { sentChannelMessageIds, unconfirmedChannelMail } from './channelMail.ts';
import { assertChannelAccount, channelRule, getEmailChannel, type EmailChannel } from './channels.ts';
import { missesOf } from './purposes.ts';
import { listChannelSenders } from './senders.ts';

/**
 * The keys double as the `problem` codes of a broken link, so a key added here widens that type
 * too. Each text is a whole sentence, because `emailChannelLink` puts it after the one about
 * unread mail.
 */
const PROBLEMS = {
  removed: 'The Google connection that this room used was removed.',
  needs_sign_in: 'Google needs you to sign in again.',
  off: 'The Google connection is off.',
};

/**
 * `since` is the last sync, not the moment the connection broke, and is null for a channel that
 * has never synced. `relink` is offered only when another live Google connection exists; otherwise
 * `connections` leaves the choice open.
 */
export type EmailChannelLink =
  | { state: 'ok' }
  | {
      state: 'broken';
      problem: keyof typeof PROBLEMS;
      since: string | null;
      text: string;
      fix: { kind: 'relink'; connectionId: string; name: string } | { kind: 'connections' };
    };

const { id, name, status, revoked, config } = connections;
/**
 * A function, so each caller builds on a fresh query. The row lookup and the Google list share
 * these five columns.
 */
const connectionRows = () => getDb().select({ id, name, status, revoked, config }).from(connections);

export const connectionRow = (connectionId: string) => connectionRows().where(eq(id, connectionId)).get();

/**
 * Stricter than `problemOf`: only `connected` counts, and a row that is gone gives false. A status
 * that neither function names is no problem there, yet is not live here.
 */
export function isLiveConnection(connectionId: string): boolean {
  const row = connectionRow(connectionId);
  return row?.status === 'connected' && !row.revoked;
}

/**
 * A connection counts by its integration id or by its name, so one called "My Gmail" is listed
 * whatever its config holds. The `in` check comes first because a config may lack that key.
 * Ordering by rowid keeps the suggested relink stable between calls.
 */
export const googleConnectionRows = () =>
  connectionRows()
    .orderBy(sql`rowid`)
    .all()
    .filter(
      (row) =>
        ('integrationId' in row.config && row.config.integrationId === 'google-workspace') ||
        /google|gmail/i.test(row.name),
    );

/**
 * The order decides which problem is told. A missing row comes first, and a revoked one asks for a
 * new sign-in even if its status is `disconnected`.
 */
function problemOf(connectionId: string): keyof typeof PROBLEMS | null {
  const row = connectionRow(connectionId);
  if (!row) return 'removed';
  if (row.revoked || row.status === 'needs_reauth') return 'needs_sign_in';
  return row.status === 'disconnected' || row.status === 'error' ? 'off' : null;
}

export function emailChannelLink({
  connectionId,
  purpose,
  lastSyncAt: since,
}: EmailChannel): EmailChannelLink {
  const problem = problemOf(connectionId);
  if (!problem) return { state: 'ok' };
  // The day has no year and follows the time zone of the process: a last sync at noon on 5 March
  // reads "Mar 5". A null `since` stays null and selects the wording without a date.
  const day = since && new Date(since).toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
  const misses = missesOf(purpose);
  const unread = day ? `${misses} haven’t been read since ${day}.` : `${misses} aren’t being read.`;
  // The broken connection itself is left out, and the first live one by rowid wins.
  const other = googleConnectionRows().find((row) => row.id !== connectionId && isLiveConnection(row.id));
  return {
    state: 'broken',
    problem,
    since,
    text: `${unread} ${PROBLEMS[problem]}`,
    fix: other ? { kind: 'relink', connectionId: other.id, name: other.name } : { kind: 'connections' },
  };
}

const inState = (channelId: string, state: typeof messages.$inferSelect.state) =>
  and(eq(messages.channelId, channelId), eq(messages.state, state));

/**
 * Without a channel both parts are null, so a caller can tell that from a channel whose counts are
 * all 0. The channel's fields are picked by name, which keeps others, such as `historyCursor`, out
 * of the answer.
 */
export function emailChannelStatus(workspaceId: string, programId: string) {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) return { channel: null, counts: null };
  const counted = (state: 'pending' | 'held' | 'failed') =>
    getDb().select({ rows: count() }).from(messages).where(inState(channel.id, state)).get()?.rows ?? 0;
  const { purpose, agentId, connectionId, account, intakeAddress, approvalCapCents } = channel;
  const { enabled, enabledAt, lastSyncAt, retryAfter, error } = channel;
  const settings = { purpose, agentId, connectionId, account, intakeAddress, approvalCapCents };
  const health = { enabled, enabledAt, lastSyncAt, retryAfter, error, link: emailChannelLink(channel) };
  return {
    channel: { id: channel.id, ...settings, ...health },
    counts: {
      pending: counted('pending'),
      held: counted('held'),
      failed: counted('failed'),
      unconfirmed: unconfirmedChannelMail(channel.id),
    },
  };
}

/** The latest mail of other people that was turned away, and why. */
export const notTakenIn = (channelId: string, limit = 20) =>
  getDb()
    .select({
      id: messages.id,
      sender: sql<string>`coalesce(${messages.sender}, '')`,
      subject: messages.subject,
      receivedAt: messages.receivedAt,
      reason: sql<string>`coalesce(${messages.error}, 'not_listed')`,
    })
    .from(messages)
    .where(inState(channelId, 'skipped'))
    .orderBy(desc(messages.receivedAt))
    .limit(limit)
    .all();

/**
 * With the flag off the channel is not even looked up. The lists are then as empty as without a
 * channel, and only `sendersEnabled` tells the two apart.
 */
export function emailIntakeSendersView(workspaceId: string, programId: string) {
  const sendersEnabled = getProgramFlag(workspaceId, 'programs.expenseEmailSenders');
  const channel = sendersEnabled ? getEmailChannel(workspaceId, programId) : undefined;
  if (!channel) return { sendersEnabled, senders: [], notTakenIn: [] };
  const senders = listChannelSenders(channel.id).map((sender) => {
    const { address, role, state, inviteExpiresAt, confirmedAt } = sender;
    return { id: sender.id, address, role, state, inviteExpiresAt, confirmedAt };
  });
  return { sendersEnabled, senders, notTakenIn: notTakenIn(channel.id) };
}

/** What the channel would make of the latest mail to its address. */
export async function probeEmailChannel(workspaceId: string, programId: string, transport = gmailTransport) {
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel) throw refusal('Set up email intake first');
  // This comes before the search, so a rejection ends the probe before any mail is looked up.
  await assertChannelAccount(channel, transport);
  const { connectionId, intakeAddress, historyCursor } = channel;
  const hits = await transport.search(connectionId, `to:${intakeAddress} newer_than:14d`);
  // Only the ten newest hits are read, and only their headers. One failed read fails the whole
  // probe, while a message deleted since the search comes back as null and is dropped below: 12
  // hits with one of the ten gone leave 9 rows.
  const read = await Promise.all(
    hits.slice(0, 10).map((hit) => transport.message(connectionId, hit.id, 'headers')),
  );
  const rows = read
    .flatMap((found) => found?.message ?? [])
    .map((message) => ({
      id: message.id,
      threadId: message.threadId,
      labels: message.labels,
      subject: emailHeader(message, 'Subject').slice(0, 120),
      date: /^\d+$/.test(message.internalDate) ? timestamp(Number(message.internalDate)) : null,
      from: emailAddress(emailHeader(message, 'From')),
      to: emailHeader(message, 'To').slice(0, 200),
      cc: emailHeader(message, 'Cc').slice(0, 200),
      admission: classifyOwnMailboxMessage(
        message,
        channelRule(channel),
        sentChannelMessageIds(channel.id, message),
      ),
    }));
  // One page is read from the stored cursor, which is not moved. History runs oldest first, so
  // `slice(-20)` keeps the latest entries of that page; an expired cursor brings no messages and
  // gives an empty list.
  const history = historyCursor ? await transport.history(connectionId, historyCursor) : undefined;
  return { intakeAddress, historyCursor, recentHistory: history?.messages?.slice(-20) ?? [], rows };
}
