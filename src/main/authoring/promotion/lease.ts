/*
 * Lets one promotion at a time hold a session, using an owner and an expiry kept on the session's
 * own row. Acquiring moves the session to `promoting` and hands back the revision it saw.
 * Releasing moves it to `ready`, but only while the caller still owns the lease. If nobody
 * releases it, a sweep frees the session to `drafting` once the expiry has passed. Each of these
 * writes the state and both lease columns together, so they must not be changed apart.
 */
import { and, eq, isNull, lte, or } from 'drizzle-orm';
import { authoringSessions as sessions, getDb, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { recordInTxAndQueueEmit, writeAndPublish, type EmitQueue } from '../events/eventLog.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { readSessionHead } from '../steps/stepRows.ts';

const log = createLogger('authoring-promote');

/** A promotion takes a moment; this is how long one that a crash cut short keeps its session. */
const PROMOTE_LEASE_TIMEOUT_MS = 20_000;

export const NO_LEASE = { promoteLeaseOwner: null, promoteLeaseExpiresAt: null };

/**
 * Matching the owner as well as the id makes an update conditional: a caller whose lease was
 * swept, or taken over since, changes no rows.
 */
export const isLeasedBy = (sessionId: string, leaseOwner: string) =>
  and(eq(sessions.id, sessionId), eq(sessions.promoteLeaseOwner, leaseOwner));

/** Undefined while another promotion has the session. */
export function acquirePromoteLease(
  sessionId: string,
  leaseOwner: string,
): { revisionAtStart: number } | undefined {
  return writeAndPublish((tx, queue) => {
    const { state, revision } = readSessionHead(tx, sessionId);
    // An expired lease is not taken over here. The session stays refused until
    // recoverStalePromotes has freed it.
    if (state === 'promoting') return undefined;
    if (state === 'promoted' || state === 'abandoned') {
      throw new ServiceError('PRECONDITION_FAILED', `cannot promote a ${state} session`);
    }
    updateSessionRow(tx, sessionId, {
      state: 'promoting',
      promoteLeaseOwner: leaseOwner,
      promoteLeaseExpiresAt: timestamp(Date.now() + PROMOTE_LEASE_TIMEOUT_MS),
    });
    recordInTxAndQueueEmit(tx, queue, sessionId, 'session_state_changed', {
      prevState: state,
      nextState: 'promoting',
      reason: `promote.prepare started by ${leaseOwner}`,
    });
    return { revisionAtStart: revision };
  });
}

/** Back to `ready`. Does nothing for whoever no longer has the lease. */
export function releasePromoteLease(sessionId: string, leaseOwner: string, outer?: EmitQueue): void {
  writeAndPublish((tx, queue) => {
    const { changes } = tx
      .update(sessions)
      .set({ state: 'ready', ...NO_LEASE, lastActivityAt: timestamp() })
      .where(isLeasedBy(sessionId, leaseOwner))
      .run();
    // No row changed means the lease had already gone, so no event may be recorded for a move that
    // did not happen.
    if (changes === 0) return;
    recordInTxAndQueueEmit(tx, queue, sessionId, 'session_state_changed', {
      prevState: 'promoting',
      nextState: 'ready',
      reason: 'promote.prepare rolled back',
    });
  }, outer);
}

export function recoverStalePromotes(): { recovered: number } {
  const now = timestamp();
  const { id, state, promoteLeaseExpiresAt: expiry } = sessions;
  // A lease taken at second 0 expires at second 20: a sweep at second 15 leaves it alone, one at
  // second 20 frees it. A missing expiry counts as expired, because a comparison with null never
  // matches and the session would stay stuck.
  const freed = getDb()
    .update(sessions)
    .set({ state: 'drafting', ...NO_LEASE, lastActivityAt: now })
    .where(and(eq(state, 'promoting'), or(isNull(expiry), lte(expiry, now))))
    .returning({ sessionId: id })
    .all();
  for (const session of freed) log.warn(session, 'recovered stale promote — session rolled back to drafting');
  return { recovered: freed.length };
}
