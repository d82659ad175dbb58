/** A reducer writes only while it holds the current generation of an unexpired lease. */
import { and, eq, gt } from 'drizzle-orm';
import type { RfpReductionLease } from '#main/contracts/feed.ts';
import { getDb, rfpScanReductions as reductions, timestamp } from '#main/db/index.ts';
import { isTerminalRfpTask, type RfpScanPhase } from '#shared/rfp/index.ts';
import {
  hasReducer,
  isReductionLive,
  isScanActive,
  reductionRow,
  scanRow,
  tasksOfScan,
  type ReductionRow,
} from '../scanRows.ts';

/**
 * Six heartbeats of the reducer, one every 20 seconds, fit into one lease, so a few late ones do
 * not lose it.
 */
export const LEASE_MS = 120_000;
const MIN_LEASE_MS = 10_000;
const MAX_LEASE_MS = 300_000;

/**
 * Identifies one holding of the lease by owner and generation. A caller may pass now to fix the
 * clock; otherwise the current time counts.
 */
export interface HeldLease extends RfpReductionLease {
  workspaceId: string;
  now?: number;
}

/**
 * Keeps the length between 10 seconds and 5 minutes: 5,000 ms becomes 10,000 and 600,000 becomes
 * 300,000.
 */
const expiryOf = (now: number, leaseMs: number): string =>
  timestamp(now + Math.min(Math.max(leaseMs, MIN_LEASE_MS), MAX_LEASE_MS));

/**
 * A lease without an expiry parses to NaN, which is greater than nothing, so it counts as expired.
 */
const isUnexpired = ({ leaseExpiresAt }: ReductionRow, now: number): boolean =>
  Date.parse(leaseExpiresAt ?? '') > now;

/**
 * Gives the reduction only while its scan is active and has a reducer. Once the scan was stopped,
 * callers see the same as if the reduction did not exist.
 */
function ofActiveScan(workspaceId: string, reductionId: string): ReductionRow | undefined {
  const reduction = reductionRow(workspaceId, reductionId);
  const scan = reduction && scanRow(workspaceId, reduction.scanId);
  return scan && hasReducer(scan) && isScanActive(scan) ? reduction : undefined;
}

/** Joins the transaction that creates the run. */
export function commitRfpReductionRun(input: {
  workspaceId: string;
  reductionId: string;
  runId: string;
  playbookId: string;
}): void {
  const { workspaceId, reductionId, runId, playbookId } = input;
  const reduction = ofActiveScan(workspaceId, reductionId);
  // The reservation is for one run and, if it names one, one playbook. The reducer must also wait
  // until every collector has ended, or it would select from an incomplete set.
  const isAvailable =
    reduction?.status === 'reserved' &&
    reduction.reservedRunId === runId &&
    reduction.runId === null &&
    (reduction.playbookId ?? playbookId) === playbookId &&
    tasksOfScan(reduction.scanId).every(isTerminalRfpTask);
  // Throwing also undoes the creation of the run, since both share a transaction.
  if (!isAvailable) throw new Error('RFP reducer reservation is no longer available');
  getDb()
    .update(reductions)
    .set({ playbookId, runId, status: 'queued', updatedAt: timestamp() })
    .where(and(eq(reductions.id, reductionId), eq(reductions.status, 'reserved')))
    .run();
}

/**
 * Takes the lease for a new owner, or returns undefined if the scan or reduction is over or
 * someone still holds it.
 */
export function claimRfpReductionLease(input: Omit<HeldLease, 'generation'> & { leaseMs: number }) {
  const { workspaceId, reductionId, owner, leaseMs, now = Date.now() } = input;
  if (!owner.trim()) throw new Error('RFP reducer lease owner is required');
  return getDb().transaction((tx) => {
    const reduction = ofActiveScan(workspaceId, reductionId);
    if (!reduction || !isReductionLive(reduction)) return undefined;
    // An unexpired lease blocks even its own owner, who should send a heartbeat instead. Any other
    // live status can be claimed at once.
    if (reduction.status === 'running' && isUnexpired(reduction, now)) return undefined;
    const { runId, scanId, leaseGeneration } = reduction;
    // Raising the generation shuts out the previous holder: after a claim moves it from 3 to 4,
    // writes that carry 3 match no row.
    const generation = leaseGeneration + 1;
    const expiresAt = expiryOf(now, leaseMs);
    // The update applies only if the generation is still the one just read, so of two claims on
    // the same generation one succeeds.
    const { changes } = tx
      .update(reductions)
      .set({
        status: 'running',
        leaseGeneration: generation,
        leaseOwner: owner,
        heartbeatAt: timestamp(now),
        leaseExpiresAt: expiresAt,
        updatedAt: timestamp(now),
      })
      .where(and(eq(reductions.id, reductionId), eq(reductions.leaseGeneration, leaseGeneration)))
      .run();
    return changes === 1 ? { generation, expiresAt, runId, scanId } : undefined;
  });
}

/**
 * Checks the lease and writes in one statement, leaving no gap in which it could be lost between
 * the two. False means that nothing was written, and the caller must stop or claim again.
 */
const fencedWrite = (lease: HeldLease, fields: Partial<ReductionRow>): boolean =>
  getDb()
    .update(reductions)
    .set(fields)
    .where(
      and(
        eq(reductions.id, lease.reductionId),
        eq(reductions.workspaceId, lease.workspaceId),
        eq(reductions.status, 'running'),
        eq(reductions.leaseOwner, lease.owner),
        eq(reductions.leaseGeneration, lease.generation),
        gt(reductions.leaseExpiresAt, timestamp(lease.now)),
      ),
    )
    .run().changes === 1;

/**
 * Counts the new expiry from now, not from the old one. An expired lease cannot be revived this
 * way; it has to be claimed again.
 */
export function heartbeatRfpReductionLease(lease: HeldLease & { leaseMs?: number }): boolean {
  const { now = Date.now(), leaseMs = LEASE_MS } = lease;
  return fencedWrite(lease, { heartbeatAt: timestamp(now), leaseExpiresAt: expiryOf(now, leaseMs) });
}

/** It does not lengthen the lease. */
export function checkpointRfpReduction(
  input: HeldLease & {
    phase: RfpScanPhase;
    checkpoint: Record<string, unknown>;
    inputRevision?: number;
    selectionRevision?: number;
  },
): boolean {
  const { phase, checkpoint, inputRevision, selectionRevision } = input;
  const now = timestamp(input.now);
  // A revision that was not passed is left out of the update, so the stored one stays.
  return fencedWrite(input, {
    phase,
    checkpoint,
    updatedAt: now,
    heartbeatAt: now,
    ...(inputRevision !== undefined && { inputRevision }),
    ...(selectionRevision !== undefined && { selectionRevision }),
  });
}

/**
 * Ends the reduction. Its status is then no longer running, so every later fenced write under this
 * lease returns false, a second settlement included.
 */
export function settleRfpReduction(
  input: HeldLease & {
    status: 'completed' | 'failed' | 'cancelled';
    report: Record<string, unknown>;
    resultSnapshot: Record<string, unknown>;
    error?: string | null;
    stopReason?: string | null;
  },
): boolean {
  const { status, report, resultSnapshot, error = null, stopReason = null } = input;
  const now = timestamp(input.now);
  const end = { status, report, resultSnapshot, error, stopReason };
  return fencedWrite(input, { ...end, phase: 'settled', updatedAt: now, finishedAt: now });
}

/** Called inside the write of each card. */
export function assertCurrentRfpReductionLease(lease: HeldLease & { runId: string | null }): void {
  // Unlike fencedWrite, this also looks at the scan, so a card is refused once its scan has
  // stopped, even if the lease itself still has time left.
  const reduction = ofActiveScan(lease.workspaceId, lease.reductionId);
  const isCurrent =
    reduction?.status === 'running' &&
    reduction.runId === lease.runId &&
    reduction.leaseOwner === lease.owner &&
    reduction.leaseGeneration === lease.generation &&
    isUnexpired(reduction, lease.now ?? Date.now());
  if (!isCurrent) throw new Error('RFP reducer lease is no longer current; publication was fenced');
}
