/*
 * Turns a finished dependency report into one row of `dependencyReceipts` and hands back the id
 * made for that row. The resolutions go along as JSON, each one copied into a plain object first.
 * A failed insert ends in a log line, so a caller tells the two outcomes apart only by the
 * returned value.
 */
import { dependencyReceipts, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { DependencyReport } from '../dependencies/dependencyReport.ts';

const log = createLogger('dependency-receipts');

/** Keeps what was found before a run, also for when the run is gone. Never fails: null when it was not written. */
export function recordReceipt({
  report,
  runId = null,
  playbookId = null,
  workspaceId,
}: {
  workspaceId: string;
  runId?: string | null;
  playbookId?: string | null;
  report: DependencyReport;
}): string | null {
  const { manifestHash, mode, status, checkedAt, expiresAt, resolutions } = report;
  const receiptId = generateId();
  try {
    getDb()
      .insert(dependencyReceipts)
      .values({
        receiptId,
        workspaceId,
        runId,
        playbookId,
        manifestHash,
        mode,
        status,
        checkedAt,
        expiresAt,
        resolutionsJson: resolutions.map((resolution) => ({ ...resolution })),
      })
      .run();
    // Reached only once `run()` has come back without throwing, so an id stands for a row that was
    // inserted.
    return receiptId;
  } catch (err) {
    log.warn({ err, runId }, 'receipt write failed — swallowed (evidence must not fail a run)');
    return null;
  }
}
