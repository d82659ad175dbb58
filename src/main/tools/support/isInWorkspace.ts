import { and, eq } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { agents, getDb } from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';

type OwnedTable = SQLiteTable & { id: SQLiteColumn; workspaceId: SQLiteColumn };

/** Whether the workspace has a row of that id. Models also write names, and ids that they make up. */
export const isInWorkspace = (table: OwnedTable, workspaceId: string, id: string): boolean =>
  getDb()
    .select({ id: table.id })
    .from(table)
    .where(and(eq(table.id, id), eq(table.workspaceId, workspaceId)))
    .get() !== undefined;

/** The assistant works in every workspace and has no row. */
export const isAgentOf = (workspaceId: string, id: string): boolean =>
  id === DEFAULT_ASSISTANT_AGENT_ID || isInWorkspace(agents, workspaceId, id);
