/*
 * Has a report built in a worker thread and hands it back only while it is still wanted. The
 * request travels with a list of rooms read on this side, and the answer is JSON text or a failure
 * code. A failure the worker reports keeps its code, by which the reporting cycle chooses between
 * pausing and retrying; a worker that was stopped gives a plain error without a code, which never
 * pauses reporting.
 */
import { isAbsolute } from 'node:path';
import { roomUsageSource } from '#main/contracts/usageSources.ts';
import { ORG_ARM_LIMITS, type OrgArmPayload } from '#shared/schemas/orgArmPayload.ts';
import type { ArmSnapshotContext } from '../reports/buildArmCloudSnapshot.ts';
import { runWorkerOnce, WorkerStopped } from '#main/lib/index.ts';

const SNAPSHOT_TIMEOUT_MS = 30_000;

export interface SnapshotRequest {
  databasePath: string;
  workspaceId: string;
  context: ArmSnapshotContext;
  /** In milliseconds since the epoch. */
  now: number;
}

export interface SnapshotOptions {
  /** Fails when the report is no longer wanted. */
  assertCurrent: () => void;
  signal?: AbortSignal;
  timeoutMs?: number;
  workerPath: string | URL;
}

/**
 * Codes accepted from the worker as they are. Whatever else it answers becomes temporary_failure,
 * which leaves reporting free to retry.
 */
const ANSWERED_CODES = ['workspace_closed', 'snapshot_limit', 'snapshot_invalid'] as const;
type SnapshotFailure = (typeof ANSWERED_CODES)[number] | 'temporary_failure';

export class ArmSnapshotJobError extends Error {
  override readonly name = 'ArmSnapshotJobError';
  readonly code: SnapshotFailure;

  constructor(code: SnapshotFailure) {
    super(`The report could not be built: ${code}`);
    this.code = code;
  }
}

const STOPPED: Record<WorkerStopped['reason'], string> = {
  cancelled: 'Reporting snapshot cancelled',
  timed_out: 'Reporting snapshot took too long',
  errored: 'Reporting snapshot failed',
  exited: 'Reporting snapshot ended early',
  close_failed: 'Reporting snapshot could not be ended',
};

/** Builds a workspace's report beside the main thread, on a database connection of its own. */
export async function buildArmSnapshotInWorker(
  request: SnapshotRequest,
  { assertCurrent, signal, timeoutMs = SNAPSHOT_TIMEOUT_MS, workerPath }: SnapshotOptions,
): Promise<OrgArmPayload> {
  assertCurrent();
  // A second connection to ":memory:" would open an empty database of its own, and a relative path
  // would depend on the working directory.
  if (!isAbsolute(request.databasePath)) {
    throw new Error('Reporting requires an explicit on-disk workspace database');
  }
  // The worker knows no programs.
  const rooms = roomUsageSource.listRooms(request.workspaceId);
  let answer: { ok?: unknown; code?: unknown; json?: unknown };
  try {
    answer = (await runWorkerOnce(workerPath, { ...request, rooms }, { signal, timeoutMs })) as typeof answer;
  } catch (error) {
    throw error instanceof WorkerStopped ? new Error(STOPPED[error.reason], { cause: error }) : error;
  }
  if (answer.ok !== true) {
    throw new ArmSnapshotJobError(ANSWERED_CODES.find((code) => code === answer.code) ?? 'temporary_failure');
  }
  assertCurrent();
  // The signal may be aborted after the worker has already answered, when there is nothing left to
  // stop.
  if (signal?.aborted) throw new Error(STOPPED.cancelled);
  const { json } = answer;
  // The limit counts bytes, not characters: "é" has a length of 1 but takes 2 bytes in UTF-8.
  if (typeof json !== 'string' || Buffer.byteLength(json) > ORG_ARM_LIMITS.totalPayloadBytes) {
    throw new Error('Reporting snapshot exceeds supported size');
  }
  return JSON.parse(json) as OrgArmPayload;
}
