/*
 * Ownership of a run lives in two columns of its row, the owning process id and an expiry time.
 * Each change of them is one conditional update, and for acquiring and renewing the number of
 * changed rows tells whether it worked. A process acquires first, renews while it executes and
 * releases at the end.
 */
import { and, eq, isNull, lt, or } from 'drizzle-orm';
import { getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { LEASE_DURATION_MS } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';

const log = createLogger('run-lease');

// A lease keeps a second process with the same database from executing the run as well.

export function acquireLease({ registers: { processId }, clock }: EngineContext, runId: string): boolean {
  const now = clock.now();
  // Check and claim are one statement, so two processes cannot both find the run free. The owner
  // itself may acquire again.
  const { changes } = getDb()
    .update(workflowRuns)
    .set({ leaseOwner: processId, leaseExpiresAt: timestamp(now + LEASE_DURATION_MS) })
    .where(
      and(
        eq(workflowRuns.id, runId),
        or(
          isNull(workflowRuns.leaseOwner),
          eq(workflowRuns.leaseOwner, processId),
          lt(workflowRuns.leaseExpiresAt, timestamp(now)),
        ),
      ),
    )
    .run();
  if (changes === 0) {
    log.warn({ runId, processId }, 'Failed to acquire lease — another process owns this run');
  }
  return changes > 0;
}

/** Also marks the run as alive. False when another process has taken it over. */
export function renewLease({ registers: { processId }, clock }: EngineContext, runId: string): boolean {
  const now = clock.now();
  try {
    const { changes } = getDb()
      .update(workflowRuns)
      .set({ leaseExpiresAt: timestamp(now + LEASE_DURATION_MS), lastHeartbeat: timestamp(now) })
      .where(and(eq(workflowRuns.id, runId), eq(workflowRuns.leaseOwner, processId)))
      .run();
    return changes > 0;
  } catch (err) {
    log.debug({ err, runId }, 'Lease renewal failed (non-fatal)');
    // A database error does not prove a loss, and false would make the caller abort the run.
    return true;
  }
}

/**
 * The owner condition keeps a process that has lost the run from clearing its successor's lease.
 */
export function releaseLease({ registers: { processId } }: EngineContext, runId: string): void {
  try {
    getDb()
      .update(workflowRuns)
      .set({ leaseOwner: null, leaseExpiresAt: null })
      .where(and(eq(workflowRuns.id, runId), eq(workflowRuns.leaseOwner, processId)))
      .run();
  } catch (err) {
    log.debug({ err, runId }, 'Lease release failed (non-fatal)');
  }
}
