/*
 * Finds enabled sources of a playbook that have an error on record and no success, and writes one
 * log-only event and one warning for each. The filter works on its rows alone, and the observer
 * around it reads the table and swallows errors, so a run doesn't depend on this.
 */
import { eq } from 'drizzle-orm';
import { getDb, playbookSources } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ExecutionMode } from '../request.ts';
import { recordEvent } from './recordEvent.ts';

const log = createLogger('run-readiness');

const MAX_ERROR_CHARS = 200;

type SourceRow = Pick<
  typeof playbookSources.$inferSelect,
  'sourceTypeId' | 'label' | 'enabled' | 'lastSuccess' | 'lastError'
>;

export interface NeverSucceededSource {
  sourceTypeId: string;
  label: string;
  error: string;
}

export function findNeverSucceededSources(rows: readonly SourceRow[]): NeverSucceededSource[] {
  return rows.flatMap(({ sourceTypeId, label, enabled, lastSuccess, lastError }) => {
    // Just the first line of the error is kept: ' No key\nat x ' gives 'No key'. A null or blank
    // error gives an empty string, which the next line treats as no error.
    const [error = ''] = (lastError ?? '').trim().split(/\r?\n/);
    if (!enabled || lastSuccess || !error) return [];
    // A blank label falls back to the type id, so the notice has a name to show.
    return { sourceTypeId, label: label.trim() || sourceTypeId, error: error.slice(0, MAX_ERROR_CHARS) };
  });
}

/** Notes the sources of the playbook that a run would ask in vain. Never fails. */
export function observeDeadSources(run: {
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
