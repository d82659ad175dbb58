/*
 * Writes the dependency report of a run that has just been created into the event log: one event
 * per blocker, or a single event that it was allowed, then the dead sources and a receipt. All of
 * it is observation, so the events carry log_only and a failure ends in a log entry.
 * recordParity.ts writes its event through recordEvent as well.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbookSources } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { recordContractEvent, type ContractEvent } from '#main/oversight/index.ts';
import type { ExecutionMode, RunPreparationRequest } from '../request.ts';
import { recordReceipt } from './recordReceipt.ts';
import type { ResolvedReadiness } from './resolveReport.ts';

const log = createLogger('run-readiness');
const MAX_ERROR_CHARS = 200;

/** Writes down with what a run begins. The run goes on whatever was found; never fails. */
export function recordReadiness(
  request: RunPreparationRequest,
  runId: string,
  resolved: ResolvedReadiness,
): void {
  const { playbookId } = request;
  // The run row exists by now, so an error from here must not reach prepareRun, whose caller would
  // then get no run id.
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
  // With such a reason the report isn't judged at all: one event is written, and the source check
  // and the receipt are skipped.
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
      // The outcome is the blocker's own status, such as 'missing', and not that of the report,
      // which is 'blocked' for all of them.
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
  // This has its own catch, so a failed read of the sources doesn't cost the run its receipt.
  observeDeadSources({ ...run, playbookId, executionMode });
  recordReceipt({ ...run, playbookId, report });
}

type SourceRow = Pick<
  typeof playbookSources.$inferSelect,
  'sourceTypeId' | 'label' | 'enabled' | 'lastSuccess' | 'lastError'
>;

interface NeverSucceededSource {
  sourceTypeId: string;
  label: string;
  error: string;
}

export function findNeverSucceededSources(rows: readonly SourceRow[]): NeverSucceededSource[] {
  return rows.flatMap(({ sourceTypeId, label, enabled, lastSuccess, lastError }) => {
    // An error of several lines is cut to its first, and further down to 200 characters at most.
    // Null and blank errors both end up empty and drop the row.
    const [error = ''] = (lastError ?? '').trim().split(/\r?\n/);
    // A single success on record is enough to leave a source out, even with an error beside it.
    if (!enabled || lastSuccess || !error) return [];
    return { sourceTypeId, label: label.trim() || sourceTypeId, error: error.slice(0, MAX_ERROR_CHARS) };
  });
}

/** Notes the sources of the playbook that a run would ask in vain. Never fails. */
function observeDeadSources(run: {
  workspaceId: string;
  runId: string;
  playbookId: string;
  executionMode: ExecutionMode;
}): void {
  const { workspaceId, runId, playbookId, executionMode } = run;
  try {
    const { sourceTypeId, label, enabled, lastSuccess, lastError } = playbookSources;
    const rows = getDb()
      .select({ sourceTypeId, label, enabled, lastSuccess, lastError })
      .from(playbookSources)
      .where(eq(playbookSources.playbookId, playbookId))
      .all();
    for (const source of findNeverSucceededSources(rows)) {
      recordEvent({
        workspaceId,
        runId,
        kind: 'dependency_would_block',
        outcome: 'degraded',
        reasonCode: 'source_credential_never_succeeded',
        detail: { ...source, playbookId, executionMode },
      });
      log.warn(
        { runId, sourceTypeId: source.sourceTypeId, error: source.error },
        'source credential has never succeeded — the run will spend on it anyway (log-only)',
      );
    }
  } catch (err) {
    log.debug({ err, runId }, 'dead-source observation failed (non-fatal)');
  }
}

/** Notes what was found before a run. Nothing is blocked because of it. */
export function recordEvent(event: Omit<ContractEvent, 'mode'>): void {
  // mode is set after the spread, so nothing in the event can replace it.
  recordContractEvent({ ...event, mode: 'log_only' });
}
