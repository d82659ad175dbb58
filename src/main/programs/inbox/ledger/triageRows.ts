/** A row is sorted by one worker at a time and not for ever. What a worker learns counts only while the row is its own. */
import { and, asc, desc, gte, isNotNull, lt, sql } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { INBOX_LEASE_MS, INBOX_MAX_ATTEMPTS, type InboxTriageAnswer } from '#shared/inbox/index.ts';
import {
  asLastError,
  countFailure,
  failed,
  inState,
  isDue,
  later,
  leaseFree,
  mine,
  moveRow,
  moveRows,
  NO_LEASE,
  NO_RETRY,
  ofMailbox,
  onWork,
  selectRows,
  storedLive,
  theRow,
  TRIAGED,
  updateRows,
  type InboxRow,
} from './rows.ts';

const isFreeAndNew = (now: string) => and(inState('new'), leaseFree(now));
const canBeSorted = (now: string) =>
  and(isFreeAndNew(now), storedLive, lt(messages.triageAttempts, INBOX_MAX_ATTEMPTS));

const TRY_GIVEN_BACK = { triageAttempts: sql`max(${messages.triageAttempts} - 1, 0)` };

/** Newest first. `excluding` holds row ids. */
export const triageCandidates = (
  mailboxId: string,
  limit: number,
  excluding: ReadonlySet<string> = new Set(),
  now = timestamp(),
): InboxRow[] =>
  selectRows(ofMailbox(mailboxId), canBeSorted(now), isDue(now))
    .orderBy(desc(messages.receivedAt), asc(messages.id))
    .limit(limit + excluding.size)
    .all()
    .filter(({ id }) => !excluding.has(id))
    .slice(0, limit);

/** For mail that another owner holds. It needs a free lease: look for claims before leasing. */
export const placeClaimedRow = (rowId: string, claimLabel: string, now = timestamp()): boolean =>
  moveRow(theRow(rowId, isFreeAndNew(now)), { ...onWork('line', 'claimed'), claimLabel }, now);

/** The try is counted here, so that a worker that dies over a row has used one up. */
export function leaseTriageRow(rowId: string, worker: string, now = timestamp()): boolean {
  const lease = { leaseOwner: worker, leaseUntil: later(now, INBOX_LEASE_MS) };
  const triageAttempts = sql`${messages.triageAttempts} + 1`;
  return updateRows(theRow(rowId, canBeSorted(now)), { ...lease, triageAttempts }, now) > 0;
}

/** `undoAttempt` is for a row that the model was never asked about. */
export function releaseTriageRow(
  rowId: string,
  worker: string,
  { undoAttempt = false } = {},
  now = timestamp(),
): void {
  updateRows(mine(rowId, worker), { ...NO_LEASE, ...(undoAttempt && TRY_GIVEN_BACK) }, now);
}

/** At start-up. The try stays spent, but the mail need not wait for the lease of a dead worker to lapse. */
export const releaseAllTriageRows = (now = timestamp()): number =>
  updateRows(and(inState('new'), isNotNull(messages.leaseOwner)), NO_LEASE, now);

export function recordExcerptFailure(row: InboxRow, worker: string, error: string, now = timestamp()) {
  const also = { ...NO_LEASE, ...TRY_GIVEN_BACK };
  return countFailure(row, { where: mine(row.id, worker), reason: 'unreadable', error, also }, now);
}

export function storeTriageAnswer(
  rowId: string,
  worker: string,
  answer: InboxTriageAnswer,
  stamp: { model: string; promptVersion: number },
  now = timestamp(),
): boolean {
  const triage = {
    triageJson: answer,
    triageModel: stamp.model,
    triagePromptVersion: stamp.promptVersion,
    triagedAt: now,
  };
  const to = { ...TRIAGED, ...NO_RETRY, ...triage, fetchAttempts: 0 };
  return moveRow(and(mine(rowId, worker), storedLive), to, now);
}

/** The model gave no valid answer. `moved`: the row is no longer the worker's. */
export function recordTriageMiss(
  rowId: string,
  worker: string,
  why: string,
  now = timestamp(),
): 'moved' | 'failed' | 'waiting' {
  const own = mine(rowId, worker);
  const lastError = asLastError(why);
  const isOutOfTries = and(own, gte(messages.triageAttempts, INBOX_MAX_ATTEMPTS));
  if (moveRow(isOutOfTries, { ...failed('unsorted'), lastError }, now)) return 'failed';
  return updateRows(own, { ...NO_LEASE, lastError }, now) > 0 ? 'waiting' : 'moved';
}

/** Catches the rows whose worker died in their last try. */
export const failExhaustedRows = (mailboxId: string, now = timestamp()): number =>
  moveRows(
    and(ofMailbox(mailboxId), isFreeAndNew(now), gte(messages.triageAttempts, INBOX_MAX_ATTEMPTS)),
    {
      ...failed('unsorted'),
      lastError: sql`coalesce(${messages.lastError}, 'No valid answer after every try.')`,
    },
    now,
  );
