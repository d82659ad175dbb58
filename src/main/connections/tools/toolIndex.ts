import { eq, inArray, sql } from 'drizzle-orm';
import { getDb, isDbAvailable, mcpToolIndex } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toSnakeCase } from '#shared/toolNames.ts';
import type { CachedTool } from '../bridge/cachedTool.ts';
import { bareMcpToolName } from './names/toolNames.ts';

const log = createLogger('tool-index');

/** The id of a tool in the full-text index. */
export const toolEntityId = (connectionId: string, bareName: string): string => `${connectionId}:${bareName}`;

/** Brings the index in line with a connection's tools. Writes only what changed. Never fails. */
export function indexConnectionTools(connectionId: string, tools: readonly CachedTool[]): void {
  if (!isDbAvailable()) return;
  try {
    getDb().transaction((tx) => {
      const indexed = tx.select().from(mcpToolIndex).where(eq(mcpToolIndex.connectionId, connectionId)).all();
      const old = new Map(indexed.map((row) => [row.id, row]));
      const changed = tools.flatMap((tool) => {
        const row = toIndexRow(connectionId, tool);
        const known = old.get(row.id);
        old.delete(row.id);
        return known?.name === row.name && known.description === row.description ? [] : row;
      });
      if (changed.length > 0) {
        // In one statement: to put one together for every tool would hold everything else up.
        tx.insert(mcpToolIndex)
          .values(changed)
          .onConflictDoUpdate({
            target: mcpToolIndex.id,
            set: { name: sql`excluded.name`, description: sql`excluded.description` },
          })
          .run();
      }
      const gone = [...old.keys()];
      if (gone.length > 0) tx.delete(mcpToolIndex).where(inArray(mcpToolIndex.id, gone)).run();
    });
  } catch (err) {
    log.warn({ err, connectionId }, 'MCP tools could not be indexed (non-fatal)');
  }
}

/** A name like `listIssues` is one word for the index, so its parts stand beside it. */
function toIndexRow(connectionId: string, tool: CachedTool): typeof mcpToolIndex.$inferInsert {
  const bareName = bareMcpToolName(tool.name, connectionId);
  const words = toSnakeCase(bareName);
  const name = words === bareName.toLowerCase() ? bareName : `${bareName} ${words}`;
  return { id: toolEntityId(connectionId, bareName), connectionId, name, description: tool.description };
}

export function removeFromToolIndex(connectionId: string): void {
  if (!isDbAvailable()) return;
  try {
    getDb().delete(mcpToolIndex).where(eq(mcpToolIndex.connectionId, connectionId)).run();
  } catch (err) {
    log.warn({ err, connectionId }, 'MCP tool index cleanup failed (non-fatal)');
  }
}
