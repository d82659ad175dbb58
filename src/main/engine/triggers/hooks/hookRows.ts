/*
 * Reads hook rows for the other trigger code: one by its id, switched on or not, or the active
 * ones of a type.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, hooks } from '#main/db/index.ts';

export type HookRow = typeof hooks.$inferSelect;

export const readHook = (id: string): HookRow | undefined =>
  getDb().select().from(hooks).where(eq(hooks.id, id)).get();

export const activeHooksOfType = (type: HookRow['type']): HookRow[] =>
  getDb()
    .select()
    .from(hooks)
    .where(and(eq(hooks.type, type), eq(hooks.active, true)))
    .all();
