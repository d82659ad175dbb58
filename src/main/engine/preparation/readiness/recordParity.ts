import type { PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { createLogger } from '#main/log/index.ts';
import type { DependencyReport } from '../dependencies/dependencyReport.ts';
import type { RunPreparationRequest } from '../request.ts';
import { compareReadiness } from './compareReadiness.ts';
import { fromValidationReport } from './fromValidationReport.ts';
import { recordEvent } from './recordEvent.ts';

const log = createLogger('readiness-parity');

/**
 * Notes whether the dependency report would have decided as the playbook check did. Without a run the start was
 * refused. Never fails.
 */
export function recordParity(
  request: RunPreparationRequest,
  report: DependencyReport,
  validation: PlaybookReport,
  runId?: string,
): void {
  const { playbookId, workspaceId, mode, force = false } = request;
  try {
    const comparison = compareReadiness(fromValidationReport(validation, { mode, force }), report);
    const { verdict, legacyOnlyReasons, resolverOnlyReasons, sharedReasons, blockingUntranslated } =
      comparison;
    const uncovered = comparison.uncovered.map(({ code }) => code);
    recordEvent({
      workspaceId,
      runId,
      kind: 'dependency_parity',
      reasonCode: verdict,
      outcome: comparison.resolverBlocks ? 'blocked' : report.status,
      detail: {
        executionMode: mode,
        playbookId,
        forced: force,
        legacyRefusedThisRun: runId === undefined,
        legacyOnly: legacyOnlyReasons,
        resolverOnly: resolverOnlyReasons,
        shared: sharedReasons,
        uncovered,
        blockingUntranslated,
        manifestHash: report.manifestHash,
      },
    });
    // Something keeps runs from starting today that the dependency report would let pass.
    if (legacyOnlyReasons.length + blockingUntranslated.length > 0) {
      log.info(
        { playbookId, mode, verdict, legacyOnly: legacyOnlyReasons, uncovered, blockingUntranslated },
        'D.2b: enforcement would LOSE coverage on this run — not safe to promote',
      );
    }
  } catch (err) {
    log.warn({ err, playbookId }, 'parity comparison failed — ignored (measurement only)');
  }
}
