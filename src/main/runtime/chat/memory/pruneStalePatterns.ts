/*
 * Deletes the `pattern` items of one workspace whose source begins with `mcp:` and the
 * connection's id, and logs how many went if there were any.
 */
import { and, eq, sql } from 'drizzle-orm';
import { getDb, memoryItems } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('memory-summarizer');

/** Forgets what was learned of a connection's tools, once it has disconnected. */
export async function pruneStalePatterns(connectionId: string, workspaceId: string): Promise<void> {
  const source = `mcp:${connectionId}`;
  // The beginning is compared by `substr` and not by LIKE, so a `%` or `_` in an id stands for
  // itself.
  const { changes } = getDb()
    .delete(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        eq(memoryItems.type, 'pattern'),
        sql`substr(${memoryItems.source}, 1, ${source.length}) = ${source}`,
      ),
    )
    .run();
  if (changes > 0) log.info({ connectionId, count: changes }, 'Pruned stale MCP patterns');
}
