import { createLogger } from '#main/log/index.ts';
import type { RunPreparationRequest } from '../request.ts';
import { observeDeadSources } from './deadSources.ts';
import { recordEvent } from './recordEvent.ts';
import { recordReceipt } from './recordReceipt.ts';
import type { ResolvedReadiness } from './resolveReport.ts';

const log = createLogger('run-readiness');

/** Writes down with what a run begins. The run goes on whatever was found; never fails. */
export function recordReadiness(
  request: RunPreparationRequest,
  runId: string,
  resolved: ResolvedReadiness,
): void {
  const { playbookId } = request;
  try {
    record(request, runId, resolved);
  } catch (err) {
    log.warn({ err, playbookId }, 'readiness ledger write failed — run proceeds (log-only)');
  }
}

function record(
  { workspaceId, playbookId, mode: executionMode }: RunPreparationRequest,
  runId: string,
  { report, manifestHash, ungroundedReason }: ResolvedReadiness,
): void {
  const run = { workspaceId, runId };
  const about = { executionMode, playbookId };
  if (ungroundedReason) {
    recordEvent({
      ...run,
      kind: 'dependency_allowed',
      outcome: 'ready',
      reasonCode: ungroundedReason,
      detail: about,
    });
    return;
  }
  if (report.status === 'blocked') {
    const blockers = report.resolutions.filter(({ severity }) => severity === 'blocking');
    for (const { dependencyId, kind, status, reasonCode, remediation } of blockers) {
      const detail = { ...about, dependencyId, kind, remediation: remediation.action, manifestHash };
      recordEvent({ ...run, kind: 'dependency_would_block', outcome: status, reasonCode, detail });
    }
    log.info(
      { runId, playbookId, mode: executionMode, blockers: blockers.length },
      'dependency gate WOULD have blocked this run (log-only)',
    );
  } else {
    recordEvent({
      ...run,
      kind: 'dependency_allowed',
      outcome: report.status,
      reasonCode: `dependencies_${report.status}`,
      detail: { ...about, manifestHash },
    });
  }
  observeDeadSources({ ...run, playbookId, executionMode });
  recordReceipt({ ...run, playbookId, report });
}
