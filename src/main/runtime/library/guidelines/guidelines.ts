/*
 * Stores the standing rules of a workspace and reads them back. Listing goes by workspace, while
 * reading, updating, deleting and toggling go by id alone, so a caller that must keep workspaces
 * apart has to check that itself. Toggling is built from a read and an update.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, guidelines, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { Guideline, GuidelineCreate, GuidelineUpdate } from '#shared/schemas/guideline.ts';

/** With `active`, only those that are switched on, or only those that are not. */
export function listGuidelines(workspaceId: string, active?: boolean): Guideline[] {
  // Compared with undefined, since false is a filter of its own. Drizzle's and() drops an
  // undefined condition, which leaves the workspace alone.
  const inState = active === undefined ? undefined : eq(guidelines.active, active);
  return getDb()
    .select()
    .from(guidelines)
    .where(and(eq(guidelines.workspaceId, workspaceId), inState))
    .all();
}

export const getGuideline = (id: string): Guideline | null =>
  getDb().select().from(guidelines).where(eq(guidelines.id, id)).get() ?? null;

export function createGuideline({ activationMode = 'when_relevant', ...rule }: GuidelineCreate): Guideline {
  return getDb()
    .insert(guidelines)
    .values({ ...rule, activationMode, id: generateId(), createdAt: timestamp() })
    .returning()
    .get();
}

/** Null when there is no such guideline. */
export function updateGuideline({ id, ...changes }: GuidelineUpdate): Guideline | null {
  // Drizzle throws on a set() without any value, so an update that changes nothing goes straight
  // to the read.
  if (Object.values(changes).some((value) => value !== undefined)) {
    getDb().update(guidelines).set(changes).where(eq(guidelines.id, id)).run();
  }
  return getGuideline(id);
}

export function deleteGuideline(id: string): void {
  getDb().delete(guidelines).where(eq(guidelines.id, id)).run();
}

export function toggleGuideline(id: string): Guideline {
  const guideline = getGuideline(id);
  // Stays null when the read finds nothing, and the update may give null too; one check below
  // covers both.
  const toggled = guideline && updateGuideline({ id, active: !guideline.active });
  if (!toggled) throw new Error(`Guideline ${id} not found`);
  return toggled;
}
