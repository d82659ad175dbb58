/*
 * Stores the outcome of a compile in two shapes: whole on the session, and split up as the ids of
 * the errors that block each step. The same pass over the step rows adds or lifts the doubt that
 * compile errors cast on steps that had passed. One function joins a transaction the caller holds;
 * the other opens its own and logs after it.
 */
import { eq } from 'drizzle-orm';
import { authoringSessions, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { AuthoringCompileDiagnostics } from '#shared/schemas/compileDiagnostics.ts';
import { writeAndPublish, type Tx } from '../events/eventLog.ts';
import { hasPassed, NOT_STALE, readStepRows, updateStepRow } from './stepRows.ts';

const log = createLogger('authoring-steps');

interface Findings {
  errors: readonly CompilationError[];
}

/** Replaces the session's diagnostics, and charges each error to its step. */
export function writeDiagnosticsInTx(tx: Tx, sessionId: string, { errors }: Findings): void {
  const now = timestamp();
  const diagnostics: AuthoringCompileDiagnostics = {
    compilationErrors: [...errors],
    advisories: [],
    missingTools: errors
      .filter(({ code }) => code === 'tool_unresolved')
      .map(({ stepId = '', toolName = '' }) => ({ stepId, toolName })),
    lastComputedAt: now,
  };
  tx.update(authoringSessions)
    .set({ compileDiagnosticsJson: diagnostics })
    .where(eq(authoringSessions.id, sessionId))
    .run();

  // An error that names no step is grouped under undefined, matches no row and so appears in the
  // session's diagnostics alone.
  const byStep = Map.groupBy(errors, ({ stepId }) => stepId);
  for (const row of readStepRows(tx, sessionId)) {
    const ids = (byStep.get(row.stepId) ?? []).map(({ errorId }) => errorId);
    const isClean = ids.length === 0;
    // Rows without errors are written too, or old ids would keep blocking them. Doubt is lifted
    // only if compile errors caused it, and added only where no reason stands, so errors that
    // persist over several compiles keep the first staleSince.
    updateStepRow(tx, row, {
      blockingErrorIdsJson: ids,
      ...(isClean && { compileFixAttempts: 0 }),
      ...(isClean && row.staleReason === 'compile_errors_appeared' && NOT_STALE),
      ...(!isClean &&
        hasPassed(row) &&
        !row.staleReason && { staleReason: 'compile_errors_appeared', staleSince: now }),
    });
  }
}

/** After the steps of a semantic compile are written, so that there are rows to charge. */
export function applySemanticDiagnostics(sessionId: string, { errors }: Findings): void {
  writeAndPublish((tx) => writeDiagnosticsInTx(tx, sessionId, { errors }));
  log.info({ sessionId, errors: errors.length }, 'semantic compile diagnostics applied');
}
