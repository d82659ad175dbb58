/** Which candidates a run may touch: a collector those that it has seen, the reducer those that it has selected. */
import { and, eq, inArray, type SQL } from 'drizzle-orm';
import {
  getDb,
  rfpScanCandidates as candidates,
  rfpScanObservations as observations,
  rfpScanSelectionItems as items,
} from '#main/db/index.ts';
import { isActiveRfpState } from '#shared/rfp/index.ts';
import {
  hasReducer,
  isScanActive,
  reductionOfRun,
  scanRow,
  taskOfRun,
  type ReductionRow,
  type ScanRow,
  type TaskRow,
} from '../../scans/scanRows.ts';
import { ofRevision } from '../screening/selection.ts';

export type CandidateRow = typeof candidates.$inferSelect;

export type RfpIdentityContext = { scan: ScanRow } & (
  | { kind: 'worker'; worker: TaskRow }
  | { kind: 'reducer'; reduction: ReductionRow }
);

export const isSelectedBy = ({ id, selectionRevision }: ReductionRow) =>
  and(ofRevision(id, selectionRevision ?? -1), eq(items.decision, 'selected'));

export function rfpIdentityContext(
  workspaceId: string,
  runId?: string | null,
): RfpIdentityContext | undefined {
  if (!runId) return undefined;
  const task = taskOfRun(workspaceId, runId);
  const reduction = task ? undefined : reductionOfRun(workspaceId, runId);
  const scanId = (task ?? reduction)?.scanId;
  const scan = scanId === undefined ? undefined : scanRow(workspaceId, scanId);
  if (scan?.profile.identityPolicyVersion !== 'source-alias-v1') return undefined;
  if (task) return { kind: 'worker', scan, worker: task };
  return reduction && hasReducer(scan) ? { kind: 'reducer', scan, reduction } : undefined;
}

/** Of a context that was read just now. A lease that a sleeping computer let expire is renewed before it publishes. */
export function requireActive(context: RfpIdentityContext): void {
  if (!isScanActive(context.scan) || (context.kind === 'worker' && !isActiveRfpState(context.worker.status)))
    throw new Error('RFP identity task is no longer active');
  if (context.kind === 'reducer' && context.reduction.status !== 'running')
    throw new Error('RFP reducer lease is no longer active');
}

/** Candidates that the task has seen, in sightings of that kind. */
export const seenByTask = ({ id, scanId }: TaskRow, sighting?: SQL): SQL =>
  inArray(
    candidates.id,
    getDb()
      .select({ id: observations.candidateId })
      .from(observations)
      .where(and(eq(observations.scanId, scanId), eq(observations.taskId, id), sighting)),
  );

/** They come in the order of their keys. */
export function candidatesOf(context: RfpIdentityContext, condition?: SQL, limit = -1): CandidateRow[] {
  const isOwn =
    context.kind === 'worker'
      ? seenByTask(context.worker)
      : inArray(
          candidates.id,
          getDb().select({ id: items.candidateId }).from(items).where(isSelectedBy(context.reduction)),
        );
  return getDb()
    .select()
    .from(candidates)
    .where(and(eq(candidates.scanId, context.scan.id), isOwn, condition))
    .orderBy(candidates.canonicalKey)
    .limit(limit)
    .all();
}
