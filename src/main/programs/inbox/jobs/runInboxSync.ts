/** One guarded sync of a workspace's mailbox. It reports, and never throws for what Gmail does. */
import { isServiceFailure } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { accountCause } from '#main/rooms/setup/index.ts';
import { generateId } from '#shared/ids.ts';
import { inboxBackoffMs } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { reconcileInboxCards } from '../cards/cardSync.ts';
import {
  activeMailbox,
  LeaseLost,
  mailboxById,
  openMailbox,
  releaseSyncLease,
  takeSyncLease,
  updateMailbox,
} from '../ledger/mailboxes.ts';
import { asLastError, later, type InboxMailbox } from '../ledger/rows.ts';
import { createSyncContext, emptySyncCounts, type SyncCounts } from '../sync/context.ts';
import { backfillMailbox } from '../sync/coverage.ts';
import { checkInboxTabsShown, inboxReadTabs } from '../sync/readTabs.ts';
import { syncMailbox } from '../sync/syncMailbox.ts';
import { failureText, gmailInboxTransport, isSignInError, type InboxTransport } from '../sync/transport.ts';
import { verifiedConnectionId } from '../views/connection.ts';

/**
 * Carries out one sync and turns its outcome into a result with a note for the owner. Refusals
 * that need no mail come first; then Gmail's profile names the account, the mailbox is opened, and
 * the lease is taken before any mail is read. A failure either pauses the mailbox until sign-in or
 * sets a time to wait for, which the next run checks unless the owner started it. Success clears
 * both. Once the lease was held, it is released and the cards are aligned, however the sync ended.
 */
const log = createLogger('inbox');

const NO_INBOX = 'No Gmail inbox is connected. Choose one in this room’s Sources.';
export const SIGN_IN_PAUSE = 'Gmail needs you to sign in again. Reconnect it in this room’s Sources.';
const SYNC_RUNNING = 'Another sync is running.';

export type InboxTrigger = 'manual' | 'open' | 'schedule' | 'launch';

export interface InboxSyncResult {
  /** A run that failed has run too. */
  ran: boolean;
  /** Why nothing, or not everything, happened. */
  note: string | null;
  /**
   * Null as long as no mailbox was opened for the workspace, as when the first attempt is refused.
   */
  mailboxId: string | null;
  counts: SyncCounts;
}

interface SyncOptions {
  transport?: InboxTransport;
  trigger?: InboxTrigger;
  /**
   * The name under which the lease is held. A caller that already holds it must pass the same
   * name, or the run is refused as another's.
   */
  worker?: string;
  /**
   * Fetches more of the backlog in place of the usual sync.
   */
  mode?: 'review_next';
}

export const workerId = (job: string): string => `inbox-${job}-${generateId()}`;

/**
 * A connection whose row is gone counts as signed out too; `refusalOf` looks for that case
 * earlier, to give a different note.
 */
function needsSignIn(connectionId: string): boolean {
  const connection = connectionRow(connectionId);
  return !connection || Boolean(connection.revoked) || connection.status === 'needs_reauth';
}

/** Only a sync that succeeds ends it. */
const pause = (mailboxId: string, error: string | null = null): void =>
  updateMailbox(mailboxId, { pausedReason: SIGN_IN_PAUSE, ...(error && { error }) });

/** Answers the note for the owner. */
export function recordFailure(mailboxId: string | undefined, failure: unknown): string {
  // Without a mailbox there is nowhere to keep the failure, so the error text is only returned.
  const error = asLastError(failureText(failure));
  const mailbox = mailboxId ? mailboxById(mailboxId) : undefined;
  if (!mailbox) return error;
  // Either sign is enough: what Gmail's error says, or what the connection's row says by now. A
  // pause leaves the count of failures as it was.
  if (isSignInError(error) || needsSignIn(mailbox.connectionId)) {
    pause(mailbox.id, error);
    log.warn({ mailboxId }, 'Inbox ledger sync paused: Gmail needs the owner to sign in again');
    return SIGN_IN_PAUSE;
  }
  const failures = mailbox.failures + 1;
  // On the minute, like the checks: one that is due after just this wait would come a moment too early, and the next hours later.
  const nextTry = `${later(timestamp(), inboxBackoffMs(failures)).slice(0, 'yyyy-mm-ddThh:mm'.length)}:00.000Z`;
  // An account that is away is asked until it answers, and nothing is to wait for longer than that.
  const retryAfter = accountCause(mailbox.connectionId) ? null : nextTry;
  // A wait that ends at 10:07:42 is stored as 10:07:00.000Z. With `retryAfter` null the failure is
  // still counted, but the next scheduled run may try at once.
  updateMailbox(mailbox.id, { failures, error, retryAfter });
  log.warn({ mailboxId, failures, error }, 'Inbox ledger sync failed; backing off');
  // The row keeps the full error, while the owner gets a plain sentence for an outage.
  return isServiceFailure(error) ? 'Gmail could not be reached.' : error;
}

async function refusalOf(
  connectionId: string,
  mailbox: InboxMailbox | undefined,
  { trigger, transport, worker }: Required<Omit<SyncOptions, 'mode'>>,
): Promise<string | undefined> {
  const now = timestamp();
  // What paused it has gone, or the account would not have got here: there is nothing to wait for.
  const isWaiting = mailbox?.retryAfter && mailbox.retryAfter > now && !mailbox.pausedReason;
  // An owner who asks for a check is not held back by the wait.
  if (trigger !== 'manual' && isWaiting) return 'Waiting before trying again.';
  if (!connectionRow(connectionId)) return NO_INBOX;
  if (needsSignIn(connectionId) || connectionRow(connectionId)?.status === 'disconnected') {
    // Before the first sync there is no mailbox to pause, and the note alone tells the owner.
    if (mailbox) pause(mailbox.id);
    return SIGN_IN_PAUSE;
  }
  if (!(await transport.ready(connectionId))) return 'Gmail is still connecting.';
  const isAnothers = mailbox?.syncLeaseOwner && mailbox.syncLeaseOwner !== worker;
  // A lease that ends exactly now still counts as held, and one without an end does not. This is
  // only an early answer from a row read before the await; `takeSyncLease` decides.
  return isAnothers && (mailbox.syncLeaseUntil ?? '') >= now ? SYNC_RUNNING : undefined;
}

export async function runInboxSync(workspaceId: string, options: SyncOptions = {}): Promise<InboxSyncResult> {
  const { transport = gmailInboxTransport, trigger = 'manual', worker = workerId('sync'), mode } = options;
  let mailbox = activeMailbox(workspaceId);
  let counts = emptySyncCounts();
  // Reads `mailbox` and `counts` when it is called, so later results carry what was assigned in
  // between.
  const result = (ran: boolean, note: string | null) => ({
    ran,
    note,
    mailboxId: mailbox?.id ?? null,
    counts,
  });

  const connectionId = verifiedConnectionId(workspaceId);
  if (!connectionId) return result(false, 'The room’s Gmail source is not verified.');
  const refusal = await refusalOf(connectionId, mailbox, { trigger, transport, worker });
  if (refusal) return result(false, refusal);

  let profile: Awaited<ReturnType<InboxTransport['profile']>>;
  try {
    profile = await transport.profile(connectionId);
  } catch (error) {
    // No lease is held yet, so there is nothing to release. The failure goes to the mailbox known
    // from before, if there is one.
    return result(true, recordFailure(mailbox?.id, error));
  }
  // The room may have been removed meanwhile, and must not get a mailbox again.
  if (verifiedConnectionId(workspaceId) !== connectionId)
    return result(false, 'The room’s Gmail source is not verified.');
  // Nothing is awaited between the check above and this call, so the room cannot be removed in
  // between by other work in this process.
  mailbox = openMailbox({ workspaceId, programId: INBOX_PROGRAM_ID, connectionId, account: profile.account });
  // Returns ahead of the try block, whose `finally` is meant for a lease that this run holds.
  if (!takeSyncLease(mailbox.id, worker)) return result(false, SYNC_RUNNING);

  let repliedThreads: Iterable<string> = [];
  try {
    await checkInboxTabsShown(workspaceId, transport);
    const tabs = inboxReadTabs(workspaceId);
    // The history id was read before any message, so mail that arrives during the sync lies after
    // it and is not skipped next time.
    const sync = createSyncContext({
      mailbox,
      transport,
      worker,
      baselineHistoryId: profile.historyId,
      tabs,
    });
    // Taken over before the sync starts, so that the result and the `finally` block have them when
    // it throws halfway.
    ({ counts, repliedThreads } = sync);
    await (mode === 'review_next' ? backfillMailbox(sync) : syncMailbox(sync));
    updateMailbox(mailbox.id, { failures: 0, retryAfter: null, error: null, pausedReason: null });
    return result(true, null);
  } catch (error) {
    // Losing the lease says nothing about Gmail, so it adds no failure and no wait.
    return error instanceof LeaseLost
      ? result(false, error.message)
      : result(true, recordFailure(mailbox.id, error));
  } finally {
    // The lease goes first, so another sync need not wait for the cards. An error from aligning
    // them is caught, as a throw inside `finally` would replace the result.
    releaseSyncLease(mailbox.id, worker);
    await reconcileInboxCards(workspaceId, repliedThreads).catch((err: unknown) =>
      log.warn({ err, workspaceId }, 'Inbox cards could not be aligned; the next run tries again'),
    );
  }
}
