/** The one run that selects, assesses and publishes what the collectors of a scan have found. */
import { getDb } from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { writeRfpSelection, listRfpSelectionItems } from '../../discovery/screening/selection.ts';
import { registerRfpCandidateFromObservation } from '../../discovery/identity/candidates.ts';
import { drainManagedRfpCandidatePages } from '../../discovery/assessment/assessPages.ts';
import {
  reserveRfpScanBudget,
  RFP_SCAN_MAX_CALLS,
  RFP_SCAN_MAX_COST_MICROS,
  settleRfpScanBudget,
} from '../budget.ts';
import { reconcileRfpScan } from '../reconcile.ts';
import { projectRfpScanResults } from '../results/projection.ts';
import { renderRfpRunReport } from '../results/settlement.ts';
import {
  getRfpScanReport,
  hasReducer,
  reductionOfRun,
  reductionRow,
  scanProfile,
  scanRow,
  type ScanRow,
} from '../scanRows.ts';
import {
  checkpointRfpReduction,
  claimRfpReductionLease,
  heartbeatRfpReductionLease,
  LEASE_MS,
  settleRfpReduction,
} from './lease.ts';
import { publishPage, type Reducer, type ReducerExecution } from './publishPage.ts';

const log = createLogger('rfp-reducer');

/**
 * Well below LEASE_MS, so that several beats can be missed before the lease runs out.
 */
const HEARTBEAT_MS = 20_000;

/**
 * Without its scan, or with one that has no reducer, the run cannot go on. A run that has no
 * reduction ends here too.
 */
function loadScan(workspaceId: string, scanId: string): ScanRow {
  const scan = scanRow(workspaceId, scanId);
  if (scan && hasReducer(scan)) return scan;
  throw new Error('RFP reducer scan profile is not valid');
}

/** `report` is Markdown; `complete` unless candidates are left unassessed or unpublished. */
export async function runRfpReducer({
  workspaceId,
  runId,
  signal,
  emit,
}: ReducerExecution): Promise<{ report: string; complete: boolean }> {
  const reduction = reductionOfRun(workspaceId, runId);
  const scan = loadScan(workspaceId, reduction?.scanId ?? '');
  // The application ended between the settlement and the run's end.
  if (reduction?.status === 'completed') return reportOf(scan);
  // Each execution gets an owner id of its own, so a leftover of an earlier one cannot pass for
  // the present holder.
  const claimant = { workspaceId, reductionId: reduction?.id ?? '', owner: generateId() };
  // Nothing is selected or published before the claim succeeds. It fails when the scan has ended
  // or another execution still holds the lease.
  const claim = claimRfpReductionLease({ ...claimant, leaseMs: LEASE_MS });
  if (!reduction || !claim) throw new Error('This search is over. Start a new one in the RFP room.');

  // The timer, the checkpoints and publishing all use this one object, so a generation renewed by
  // one is seen by the others.
  const lease = { ...claimant, generation: claim.generation };
  const reducer: Reducer = { scan, runId, playbookId: reduction.playbookId, lease, signal, emit };
  // The timer renews the lease while the model is being waited for. With unref it does not keep
  // the process alive by itself.
  const heartbeat = setInterval(() => renew(reducer), HEARTBEAT_MS).unref();
  try {
    // A stored revision means that an earlier execution finished selecting. It is reused, so the
    // resumed run works on the same selection.
    const selectionRevision = reduction.selectionRevision ?? select(reducer);
    registerSelected(reducer);
    await assess(reducer, selectionRevision);
    signal.throwIfAborted();
    // False means that the lease was lost. The result was then not stored, and the run must not
    // report success.
    if (!settle(reducer, null)) throw new Error('RFP reducer lease expired before settlement');
    return reportOf(scan);
  } catch (error) {
    // Whoever has stopped the run decides what becomes of the reduction.
    if (!signal.aborted) settle(reducer, error instanceof Error ? error.message : String(error));
    throw error;
  } finally {
    clearInterval(heartbeat);
  }
}

/** A computer that has slept finds its lease expired. It claims again, unless another has done so. */
function renew({ lease, signal }: Reducer): void {
  try {
    if (signal.aborted || heartbeatRfpReductionLease(lease)) return;
    // Another owner has taken over, so the lease is left alone. The next checkpoint here then
    // fails and ends this execution.
    if (reductionRow(lease.workspaceId, lease.reductionId)?.leaseOwner !== lease.owner) return;
    // A new claim raises the generation, say from 4 to 5, and the shared lease must follow or
    // every later write would be refused. If the claim fails the old generation stays, and those
    // writes fail as they should.
    lease.generation =
      claimRfpReductionLease({ ...lease, leaseMs: LEASE_MS })?.generation ?? lease.generation;
  } catch (err) {
    log.warn({ err, reductionId: lease.reductionId }, 'The lease of an RFP reducer could not be renewed');
  }
}

function checkpoint(
  reducer: Reducer,
  phase: 'selecting' | 'publishing',
  data: Record<string, unknown>,
  selectionRevision: number,
): void {
  const { lease, scan, signal } = reducer;
  signal.throwIfAborted();
  // After a sleep the model's answer may be here before the timer is.
  renew(reducer);
  // The fenced write proves that the lease still holds. When it does not, throwing stops the work
  // before anything more is published.
  if (!checkpointRfpReduction({ ...lease, phase, checkpoint: data, selectionRevision }))
    throw new Error('RFP reducer lease expired before checkpoint');
  reconcileRfpScan(scan.workspaceId, scan.id);
}

function select(reducer: Reducer): number {
  const { scan, lease } = reducer;
  const { workspaceId, reductionId } = lease;
  const selectionRevision = 1;
  // The selection and its checkpoint are stored together. If the lease is gone the checkpoint
  // throws and the selection is rolled back, so a stored revision always has its items.
  getDb().transaction(() => {
    const { products } = scanProfile(scan);
    writeRfpSelection({ workspaceId, scanId: scan.id, reductionId, selectionRevision, products });
    checkpoint(reducer, 'selecting', { stage: 'selected' }, selectionRevision);
  });
  return selectionRevision;
}

function registerSelected({ lease: { workspaceId, reductionId }, runId }: Reducer): void {
  getDb().transaction(() => {
    for (const item of listRfpSelectionItems({ workspaceId, reductionId })) {
      // The first observation stands for the whole item when its candidate is registered.
      const [first] = item.observationIds;
      // Items that already have a candidate are passed over, so a resumed run registers just what
      // is missing.
      if (item.decision !== 'selected' || item.candidateId || !first) continue;
      registerRfpCandidateFromObservation(workspaceId, runId, first);
    }
  });
}

async function assess(reducer: Reducer, selectionRevision: number): Promise<void> {
  const { scan, runId, signal, emit } = reducer;
  const { workspaceId } = scan;
  // A set, because a key may come up on more than one page: pages with a, b and then b, c give 3
  // settled, not 4.
  const assessed = new Set<string>();
  await drainManagedRfpCandidatePages(
    { workspaceId, task: { runId }, signal },
    {
      scanBudget: { reserve: (request) => reserve(reducer, request) },
      onPage({ records }, after, batch) {
        for (const { key } of records) assessed.add(key);
        const place = { after: after ?? null, batches: batch, settledCandidates: assessed.size };
        // Comes before publishing on purpose: it renews and checks the lease, and throws before
        // the first card of the page if that is lost.
        checkpoint(reducer, 'publishing', { stage: 'publishing', ...place }, selectionRevision);
        publishPage(reducer, records);
        // The checkpoint has reconciled already, but publishing has since changed the counts in
        // the scan's report.
        reconcileRfpScan(workspaceId, scan.id);
        emit('assessment_batch', { batch, assessed: records.length, totalSettled: assessed.size });
      },
    },
  );
}

/**
 * Sets budget aside for one model call. The flag fresh tells the caller whether this request is
 * new or was reserved before.
 */
function reserve(
  { scan: { id: scanId, workspaceId }, runId }: Reducer,
  request: {
    candidateKeys: readonly string[];
    repair: boolean;
    requestHash: string;
    estimatedCostUsd: number;
  },
): { reservationId: string; fresh: boolean } {
  const { candidateKeys, repair, requestHash, estimatedCostUsd } = request;
  // The key is built from the sorted candidate keys, so their order makes no difference and a
  // repeated request finds its earlier reservation. A repair gets a key of its own. Costs are
  // rounded up to whole micros: 0.0000012 dollars is 1.2 and reserves 2.
  const reservation = reserveRfpScanBudget({
    workspaceId,
    scanId,
    runId,
    workUnitKey: hashJson([candidateKeys.toSorted(), repair, requestHash]),
    ...(repair ? { phase: 'repair', attempt: 2 } : { phase: 'assessment', attempt: 1 }),
    costMicros: Math.ceil(estimatedCostUsd * 1_000_000),
    calls: 1,
    maxCostMicros: RFP_SCAN_MAX_COST_MICROS,
    maxCalls: RFP_SCAN_MAX_CALLS,
  });
  const { id: reservationId, created: fresh, status } = reservation;
  // Still reserved means that an earlier execution broke off before it settled this call. Whether
  // the call was made cannot be told, so it is closed as unknown.
  if (!fresh && status === 'reserved') {
    const usage = { reason: 'interrupted_request_identity_reused' };
    settleRfpScanBudget({ workspaceId, reservationId, status: 'unknown', usage });
  }
  return { reservationId, fresh };
}

/**
 * Ends the reduction with a snapshot of the results and returns whether the lease still allowed
 * it. Snapshot, settlement and the scan's final state share one transaction, so no reader sees one
 * without the others.
 */
function settle({ scan, lease }: Reducer, error: string | null): boolean {
  return getDb().transaction(() => {
    const { rows, counts, revision } = projectRfpScanResults(scan.id);
    // Candidates left over do not make it a failure: 2 unprocessed and 1 unpublished give 3
    // unresolved, with the status completed and the stop reason candidates_unresolved.
    const unresolved = counts.unprocessed + counts.publication_failed;
    const isSettled = settleRfpReduction({
      ...lease,
      status: error ? 'failed' : 'completed',
      error,
      stopReason: error
        ? 'reducer_failed'
        : unresolved > 0
          ? 'candidates_unresolved'
          : 'all_candidates_settled',
      report: { counts, unresolved },
      resultSnapshot: { rows, revision },
    });
    // Must follow the settlement, because the scan takes its lifecycle from the reduction's new
    // status.
    reconcileRfpScan(scan.workspaceId, scan.id);
    return isSettled;
  });
}

/**
 * Built from stored rows alone, so an execution that finds the reduction already completed can
 * give its report without assessing again.
 */
function reportOf({ id: scanId, workspaceId }: ScanRow): { report: string; complete: boolean } {
  const { rows: results, counts } = projectRfpScanResults(scanId);
  const unresolved = counts.unprocessed + counts.publication_failed;
  const complete = unresolved === 0;
  const partial = getRfpScanReport(workspaceId, scanId)?.coverage !== 'unknown';
  const candidates = counts.uniqueCandidates;
  return { report: renderRfpRunReport({ complete, partial, unresolved, candidates, results }), complete };
}
