/*
 * Records the owner's approval of a test output, provided nothing has moved since he saw it. One
 * transaction compares the session's revision, the latest test run and the hash of its output with
 * those in the request, and writes when all three agree. A mismatch comes back as a refusal with
 * its own code and leaves the row as it was.
 */
import { eq } from 'drizzle-orm';
import { authoringSessions, getDb, timestamp } from '#main/db/index.ts';
import type { UserConfirmation } from '#shared/schemas/authoringStepState.ts';
import { findStepRow, updateStepRow } from '../steps/stepRows.ts';

interface ConfirmationRequest {
  authoringSessionId: string;
  stepId: string;
  runId: string;
  outputHash: string;
  expectedRevision: number;
  note?: string | undefined;
  auto?: boolean | undefined;
}

type Refusal =
  | 'session_not_found'
  | 'revision_mismatch'
  | 'step_not_found'
  | 'run_id_mismatch'
  | 'output_hash_mismatch';

/**
 * The literal `false` lets callers tell a refusal from a success by `ok`.
 */
const refuse = (code: Refusal, message: string) => ({ ok: false as const, code, message });

/** Stores that the owner found an output right, if it is still the one that he looked at. */
export function markUserConfirmed(
  request: ConfirmationRequest,
): { ok: true; confirmation: UserConfirmation } | ReturnType<typeof refuse> {
  const { authoringSessionId, stepId, runId, outputHash, note, auto } = request;
  // Checks and write share the transaction, so that what was compared is what gets confirmed.
  return getDb().transaction((tx) => {
    const { id, revision } = authoringSessions;
    const session = tx.select({ revision }).from(authoringSessions).where(eq(id, authoringSessionId)).get();
    if (!session) return refuse('session_not_found', 'authoring session not found');
    if (session.revision !== request.expectedRevision) {
      return refuse('revision_mismatch', 'session was edited; refresh and try again');
    }
    const row = findStepRow(tx, authoringSessionId, stepId);
    if (!row) return refuse('step_not_found', `step ${stepId} not found`);
    // Compared before the hash, so that a newer run is reported as such even if its output differs
    // too.
    if (row.lastTestRunId !== runId) {
      return refuse('run_id_mismatch', 'step has a newer test run; refresh and try again');
    }
    if (row.lastOutputHash !== outputHash) {
      return refuse('output_hash_mismatch', 'output has changed since you reviewed it');
    }
    const confirmedAt = timestamp();
    // An empty note and `auto: false` leave no key in the stored confirmation.
    const confirmation = { runId, outputHash, confirmedAt, ...(note && { note }), ...(auto && { auto }) };
    updateStepRow(tx, row, { userConfirmationJson: confirmation });
    return { ok: true as const, confirmation };
  });
}
