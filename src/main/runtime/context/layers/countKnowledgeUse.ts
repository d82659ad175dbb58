import { inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeDocs } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('context-builder');

/** Counts how often papers have stood in a prompt. Not before that is built: no turn waits for it. */
export function countKnowledgeUse(ids: string[]): void {
  if (ids.length === 0) return;
  setImmediate(() => {
    try {
      getDb()
        .update(knowledgeDocs)
        .set({ usageCount: sql`${knowledgeDocs.usageCount} + 1` })
        .where(inArray(knowledgeDocs.id, ids))
        .run();
    } catch (err) {
      log.warn({ err }, 'Knowledge doc usage count update failed (non-fatal)');
    }
  });
}
