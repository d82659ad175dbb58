/** A room's mailbox, and the two leases that keep its workers apart. */
import { and, eq, isNull, lt, or, type SQL } from 'drizzle-orm';
import { getDb, inboxMailboxes as mailboxes, timestamp } from '#main/db/index.ts';
import { normalizeAccount } from '#main/email/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { INBOX_GMAIL_TABS, INBOX_LEASE_MS, inboxTabsKey } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { inTransaction, later, type InboxMailbox } from './rows.ts';

const log = createLogger('inbox');

export type MailboxColumns = Partial<Omit<InboxMailbox, 'id' | 'workspaceId' | 'programId' | 'account'>>;

const find = (where: SQL | undefined) => getDb().select().from(mailboxes).where(where).get();

const ofRoom = (workspaceId: string, programId: string, condition: SQL) =>
  and(eq(mailboxes.workspaceId, workspaceId), eq(mailboxes.programId, programId), condition);

const write = (mailboxId: string, columns: MailboxColumns, guard?: SQL): boolean =>
  getDb()
    .update(mailboxes)
    .set(columns)
    .where(and(eq(mailboxes.id, mailboxId), guard))
    .run().changes > 0;

export const mailboxById = (mailboxId: string): InboxMailbox | undefined => find(eq(mailboxes.id, mailboxId));

export const activeMailbox = (
  workspaceId: string,
  programId: string = INBOX_PROGRAM_ID,
): InboxMailbox | undefined => find(ofRoom(workspaceId, programId, isNull(mailboxes.retiredAt)));

export function updateMailbox(mailboxId: string, columns: MailboxColumns, now = timestamp()): void {
  write(mailboxId, { ...columns, updatedAt: now });
}

/** The room's mailbox for this account. That of another account is retired, with its rows, until the room returns to it. */
export function openMailbox(
  input: Pick<InboxMailbox, 'workspaceId' | 'programId' | 'connectionId' | 'account'>,
  now = timestamp(),
): InboxMailbox {
  const { workspaceId, programId, connectionId } = input;
  const account = normalizeAccount(input.account);
  return inTransaction(() => {
    const active = activeMailbox(workspaceId, programId);
    if (active?.account === account && active.connectionId === connectionId) return active;
    if (active && active.account !== account) {
      log.warn(
        { mailboxId: active.id, workspaceId },
        'The room’s Gmail account changed; retiring its ledger mailbox',
      );
      updateMailbox(active.id, { retiredAt: now, syncLeaseOwner: null, syncLeaseUntil: null }, now);
    }
    const inUse = { connectionId, retiredAt: null, updatedAt: now };
    return getDb()
      .insert(mailboxes)
      .values({ id: generateId(), workspaceId, programId, account, createdAt: now, ...inUse })
      .onConflictDoUpdate({
        target: [mailboxes.workspaceId, mailboxes.programId, mailboxes.account],
        set: inUse,
      })
      .returning()
      .get();
  });
}

/** The ledger holds the unread mail that was received since. Older mail enters only when the owner asks. */
export const coverageStart = (mailbox: InboxMailbox): string => mailbox.backfillOldestAt ?? mailbox.createdAt;

/** How far back each choice of tabs was listed. */
export function reviewedTabsOf(mailbox: InboxMailbox): NonNullable<InboxMailbox['reviewedTabs']> {
  if (mailbox.reviewedTabs?.sets) return mailbox.reviewedTabs;
  const current = inboxTabsKey(INBOX_GMAIL_TABS);
  return { current, sets: { [current]: mailbox.backfillOldestAt } };
}

function lease(kind: 'sync' | 'triage') {
  const owner = `${kind}LeaseOwner` as const;
  const until = `${kind}LeaseUntil` as const;
  const heldBy = (worker: string) => eq(mailboxes[owner], worker);
  return {
    take: (mailboxId: string, worker: string, now = timestamp()): boolean =>
      write(
        mailboxId,
        { [owner]: worker, [until]: later(now, INBOX_LEASE_MS), updatedAt: now },
        or(isNull(mailboxes[owner]), lt(mailboxes[until], now), heldBy(worker)),
      ),
    /** A lease that lapsed is still the worker's until another takes it. */
    renew: (mailboxId: string, worker: string, now = timestamp()): boolean =>
      write(mailboxId, { [until]: later(now, INBOX_LEASE_MS) }, heldBy(worker)),
    release: (mailboxId: string, worker: string, finished: MailboxColumns = {}): void =>
      void write(mailboxId, { ...finished, [owner]: null, [until]: null }, heldBy(worker)),
  };
}

const syncLease = lease('sync');
export const { take: takeSyncLease, release: releaseSyncLease } = syncLease;

/** Held by whatever sorts, places, drafts or fills in topics. */
export const {
  take: takeTriageLease,
  renew: renewTriageLease,
  release: releaseTriageLease,
} = lease('triage');

export class LeaseLost extends Error {
  override readonly name = 'LeaseLost';

  constructor() {
    super('Another sync took over.');
  }
}

/** The first act of each of a sync's transactions, which it rolls back when the lease is another's. */
export function renewSyncLease(mailboxId: string, worker: string, now = timestamp()): void {
  if (!syncLease.renew(mailboxId, worker, now)) throw new LeaseLost();
}

/** No lease outlives the process that held it: after a crash the mailbox would else stand still until it lapsed. */
export function releaseAllMailboxLeases(): void {
  getDb()
    .update(mailboxes)
    .set({ syncLeaseOwner: null, syncLeaseUntil: null, triageLeaseOwner: null, triageLeaseUntil: null })
    .run();
}
