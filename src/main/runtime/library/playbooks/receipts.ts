import { inArray } from 'drizzle-orm';
import { dependencyReceipts, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('dependency-receipts');

/** The receipts of deleted runs stay as evidence. Joins the caller's transaction and never fails it. */
export function markRunDeleted(runIds: readonly string[], at = timestamp()): void {
  if (runIds.length === 0) return;
  try {
    getDb()
      .update(dependencyReceipts)
      .set({ runDeletedAt: at })
      .where(inArray(dependencyReceipts.runId, [...runIds]))
      .run();
  } catch (err) {
    log.warn({ err }, 'receipt tombstone failed');
  }
}
