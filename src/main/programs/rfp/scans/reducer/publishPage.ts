/*
 * Publishes the assessed candidates of one page, one after the other, under the reducer's lease.
 * Each candidate is read afresh and skipped if it is already published, so a resumed run can go
 * over the same page again. A failed write is recorded on the candidate and in the trace, and the
 * loop goes on. Only an abort, a vanished candidate, a lost lease or an error outside the
 * publishing itself ends the page early.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, rfpScanCandidates as candidates } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isPublishable, publishRfpCandidate } from '../../discovery/publication/publicationGate.ts';
import { setDisposition } from '../../discovery/identity/candidates.ts';
import { isPublished } from '../results/projection.ts';
import type { ScanRow } from '../scanRows.ts';
import { heartbeatRfpReductionLease, type HeldLease } from './lease.ts';

const log = createLogger('rfp-reducer');

/** One execution of a reducer's run. */
export interface ReducerExecution {
  workspaceId: string;
  runId: string;
  signal: AbortSignal;
  /** Adds to the run's trace. */
  emit: (event: 'assessment_batch' | 'publication_failed', data: Record<string, unknown>) => void;
}

/**
 * What the steps of one execution share. The lease is one object that changes in place: renewing
 * it may raise its generation, so read it when needed and do not keep a copy.
 */
export interface Reducer extends Omit<ReducerExecution, 'workspaceId'> {
  scan: ScanRow;
  playbookId: string | null;
  lease: HeldLease;
}

/** A card that cannot be written stops nothing, unless the lease is what was lost. */
export function publishPage(reducer: Reducer, records: readonly { key: string; status: string }[]): void {
  const { scan, runId, playbookId, lease, signal, emit } = reducer;
  const { workspaceId } = scan;
  for (const { key, status } of records) {
    if (status !== 'qualified' && status !== 'needs_review') continue;
    // Checked before each record, so a stop takes effect between two cards.
    signal.throwIfAborted();
    const isThis = and(eq(candidates.scanId, scan.id), eq(candidates.canonicalKey, key));
    const candidate = getDb().select().from(candidates).where(isThis).get();
    if (!candidate) throw new Error('Selected RFP candidate disappeared before publication');
    // By an earlier execution of this run.
    if (isPublished(candidate.disposition)) continue;
    // Qualified records go straight on; those that need review must first pass this check.
    if (status === 'needs_review' && !isPublishable(workspaceId, runId, key)) continue;
    try {
      publishRfpCandidate({ workspaceId, runId, playbookId, key, rfpReductionLease: lease });
    } catch (err) {
      // The heartbeat both tests and extends the lease. If it fails, another execution may be at
      // work, and marking the candidate as failed would interfere with it.
      if (!heartbeatRfpReductionLease(lease)) throw err;
      log.warn({ err, key, scanId: scan.id }, 'An opportunity could not be published');
      // Counted as unresolved at settlement, so the report comes out incomplete.
      setDisposition(candidate.id, 'publication_failed');
      emit('publication_failed', {
        candidateKey: key,
        reason: err instanceof Error ? err.name : 'unknown_error',
      });
    }
  }
}
