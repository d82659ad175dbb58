import { eq } from 'drizzle-orm';
import { authoringSessions, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { Advisory, AuthoringCompileDiagnostics } from '#shared/schemas/compileDiagnostics.ts';
import { recordInTxAndQueueEmit, writeAndPublish, type Tx } from '../events/eventLog.ts';
import type { SubgraphCompileResult } from '../subgraph/compileStepSubgraph.ts';
import { reconcileAttempts } from './repairAttempts.ts';
import { hasPassed, NOT_STALE, readSessionHead, readStepRows, updateStepRow } from './stepRows.ts';

const log = createLogger('authoring-steps');

interface Findings {
  errors: readonly CompilationError[];
  warnings?: readonly Advisory[] | undefined;
  clarifications?: AuthoringCompileDiagnostics['clarifications'];
}

/** Replaces the session's diagnostics, and charges each error to its step. */
export function writeDiagnosticsInTx(tx: Tx, sessionId: string, findings: Findings): void {
  const { errors, warnings = [], clarifications } = findings;
  const now = timestamp();
  const diagnostics: AuthoringCompileDiagnostics = {
    compilationErrors: [...errors],
    advisories: [...warnings],
    clarifications,
    missingTools: errors
      .filter(({ code }) => code === 'tool_unresolved')
      .map(({ stepId = '', toolName = '' }) => ({ stepId, toolName })),
    lastComputedAt: now,
  };
  tx.update(authoringSessions)
    .set({ compileDiagnosticsJson: diagnostics })
    .where(eq(authoringSessions.id, sessionId))
    .run();

  const byStep = Map.groupBy(errors, ({ stepId }) => stepId);
  for (const row of readStepRows(tx, sessionId)) {
    const ids = (byStep.get(row.stepId) ?? []).map(({ errorId }) => errorId);
    const isClean = ids.length === 0;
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
export function applySemanticDiagnostics(sessionId: string, { errors }: Pick<Findings, 'errors'>): void {
  writeAndPublish((tx) => writeDiagnosticsInTx(tx, sessionId, { errors }));
  log.info({ sessionId, errors: errors.length }, 'semantic compile diagnostics applied');
}

/** Stores a compile of the step rows. The diagnostics of a semantic session stay those of its own compiler. */
export function applyCompileResult(
  sessionId: string,
  result: SubgraphCompileResult & Pick<Findings, 'clarifications'>,
): void {
  const { errors, warnings, clarifications = [] } = result;
  writeAndPublish((tx, queue) => {
    const { authoringMode, revision } = readSessionHead(tx, sessionId);
    if (authoringMode !== 'semantic_ir') writeDiagnosticsInTx(tx, sessionId, result);
    tx.update(authoringSessions)
      .set({ physicalPlanSnapshotJson: result.physicalPlan, logicalPlanJson: result.logicalPlan })
      .where(eq(authoringSessions.id, sessionId))
      .run();
    recordInTxAndQueueEmit(tx, queue, sessionId, 'compile_complete', {
      ok: clarifications.length === 0 && errors.every(({ severity }) => severity !== 'hard'),
      errors,
      advisories: warnings,
      outdated: revision !== result.revisionAtStart,
    });
  });
  reconcileAttempts(
    sessionId,
    errors.map(({ errorId }) => errorId),
    new Set(clarifications.flatMap(({ stepId }) => stepId ?? [])),
  );
}
