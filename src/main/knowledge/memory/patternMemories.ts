import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, knowledgeMemoryCompat, memoryItems } from '#main/db/index.ts';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { compatAdapter, mappingsOf } from './compatAdapter.ts';
import { findMemoryItem, memoryText } from './memoryItems.ts';

const log = createLogger('memory-summarizer');

/** Lets agents find what a pattern says now, and no longer what it said before. */
export function mirrorPatternItem(workspaceId: string, id: string): void {
  const item = findMemoryItem(workspaceId, id);
  if (!item?.enabled || !getKnowledgeFlag(workspaceId, 'knowledge.dualWrite')) return;
  const [before] = mappingsOf([id]);
  getDb().delete(knowledgeMemoryCompat).where(eq(knowledgeMemoryCompat.memoryItemId, id)).run();
  // A claim is worded from the title alone, and the lesson stands in the text.
  const mirrored = compatAdapter.memoryItemToKnowledge({
    ...item,
    title: `${item.title}. ${memoryText(item)}`,
  });
  if (before && before.targetId !== mirrored?.targetId) knowledgeCore.archiveClaim(before.targetId);
}

export function deletePatternItems(ids: readonly string[]): void {
  compatAdapter.cascadeForget(ids);
  getDb().delete(memoryItems).where(inArray(memoryItems.id, ids)).run();
}

/** Forgets what was learned of a connection's tools, once it has disconnected. */
export async function pruneStalePatterns(connectionId: string, workspaceId: string): Promise<void> {
  const source = `mcp:${connectionId}`;
  const ids = getDb()
    .select({ id: memoryItems.id })
    .from(memoryItems)
    .where(
      and(
        eq(memoryItems.workspaceId, workspaceId),
        eq(memoryItems.type, 'pattern'),
        sql`substr(${memoryItems.source}, 1, ${source.length}) = ${source}`,
      ),
    )
    .all()
    .map(({ id }) => id);
  if (ids.length === 0) return;
  deletePatternItems(ids);
  log.info({ connectionId, count: ids.length }, 'Pruned stale MCP patterns');
}
