import { ZodError } from 'zod';
import { openDatabaseConnection, runWithScopedDatabase } from '#main/db/index.ts';
// Not by the index of the models, which loads the libraries of their vendors.
import {
  buildArmCloudSnapshot,
  type ArmSnapshotContext,
} from '#main/models/reports/buildArmCloudSnapshot.ts';

export interface ArmSnapshotRequest {
  databasePath: string;
  workspaceId: string;
  context: ArmSnapshotContext;
  /** In milliseconds since the epoch. */
  now: number;
}

export type ArmSnapshotAnswer = { ok: true; json: string } | { ok: false; code: ArmSnapshotFailure };

export type ArmSnapshotFailure =
  | 'workspace_closed'
  | 'snapshot_limit'
  | 'snapshot_invalid'
  | 'temporary_failure';

const BUSY_TIMEOUT_MS = 1000;

async function buildSnapshot(request: ArmSnapshotRequest): Promise<string> {
  const connection = openDatabaseConnection(request.databasePath, { readonly: true, fileMustExist: true });
  try {
    connection.sqlite.pragma('query_only = ON');
    connection.sqlite.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`);
    const snapshot = await runWithScopedDatabase(
      connection,
      () => {},
      () => buildArmCloudSnapshot(request.workspaceId, request.context, request.now),
    );
    return JSON.stringify(snapshot);
  } finally {
    connection.sqlite.close();
  }
}

/** The reasons stay in here: they could quote what the workspace holds. */
function codeOf(error: unknown): ArmSnapshotFailure {
  if (error instanceof ZodError) {
    return error.issues.some(({ code, message }) => code === 'too_big' || /limit|Too many/.test(message))
      ? 'snapshot_limit'
      : 'snapshot_invalid';
  }
  const message = error instanceof Error ? error.message : '';
  if (message === 'Reporting workspace no longer exists') return 'workspace_closed';
  if (message.startsWith('Reporting supports at most')) return 'snapshot_limit';
  return /^Invalid recorded reporting cost|^Recorded reporting cost exceeds/.test(message)
    ? 'snapshot_invalid'
    : 'temporary_failure';
}

/** Builds one report for the organization, on a read-only connection of its own. Never fails. */
export async function answerSnapshotRequest(request: ArmSnapshotRequest): Promise<ArmSnapshotAnswer> {
  try {
    return { ok: true, json: await buildSnapshot(request) };
  } catch (error) {
    return { ok: false, code: codeOf(error) };
  }
}
