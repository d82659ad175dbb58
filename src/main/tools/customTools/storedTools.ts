import { and, desc, eq } from 'drizzle-orm';
import { customTools, getDb, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

export interface NewCustomTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  code: string;
}

const inWorkspace = (workspaceId: string, id: string) =>
  and(eq(customTools.id, id), eq(customTools.workspaceId, workspaceId));

export const listCustomTools = (workspaceId: string) =>
  getDb()
    .select()
    .from(customTools)
    .where(eq(customTools.workspaceId, workspaceId))
    .orderBy(desc(customTools.createdAt))
    .all();

export function createCustomTool(workspaceId: string, tool: NewCustomTool) {
  const now = timestamp();
  return getDb()
    .insert(customTools)
    .values({ ...tool, id: generateId(), workspaceId, createdAt: now, lastModified: now })
    .returning()
    .get();
}

/**
 * Undefined when there is no such tool. One that is switched on again starts without failures, and one that is switched
 * off by hand has none either: failures say why a tool is off.
 */
export function updateCustomTool(
  workspaceId: string,
  id: string,
  changes: Partial<NewCustomTool> & { status?: 'active' | 'disabled' | undefined },
) {
  return getDb()
    .update(customTools)
    .set({ ...changes, ...(changes.status && { failureCount: 0 }), lastModified: timestamp() })
    .where(inWorkspace(workspaceId, id))
    .returning()
    .get();
}

export function deleteCustomTool(workspaceId: string, id: string): void {
  getDb().delete(customTools).where(inWorkspace(workspaceId, id)).run();
}
