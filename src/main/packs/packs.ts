/*
 * Looks up packs in the catalog and their installed records and playbooks in the workspace, and
 * writes playbook changes back. The record of created ids links the two sides: it decides which
 * playbooks belong to a pack.
 */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { getDb, playbooks, readInstalledMap, timestamp } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';
import type { InstalledSolutionPack } from '#shared/schemas/installedSolutionPacks.ts';

export type PlaybookRow = typeof playbooks.$inferSelect;

export function requirePack(packId: string): SolutionPack {
  const pack = getSolutionPack(packId);
  if (pack) return pack;
  throw new ServiceError('NOT_FOUND', 'This program is not offered any more. Choose another one.');
}

/**
 * Checks for an own property, so that an id such as "constructor" does not find something
 * inherited from Object.
 */
export function installedRecord(workspaceId: string, packId: string): InstalledSolutionPack | undefined {
  const installed = readInstalledMap(workspaceId);
  return Object.hasOwn(installed, packId) ? installed[packId] : undefined;
}

/** The playbooks that the pack's installation made and that are still there, oldest first. */
export function packPlaybooks(workspaceId: string, packId: string) {
  // Ids of deleted playbooks may stay in the record; the query simply finds no row for them. A
  // pack that is not installed gives an empty list.
  const ids = installedRecord(workspaceId, packId)?.createdEntityIds.playbookIds ?? [];
  const { id, name, inputs, trigger } = playbooks;
  return getDb()
    .select({ id, name, inputs, trigger })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), inArray(id, ids)))
    .orderBy(sql`rowid`)
    .all();
}

/**
 * Sets `lastModified` after the given columns, so a value passed for it is overridden. An unknown
 * id changes no row and raises no error.
 */
export function writePlaybook(playbookId: string, columns: Partial<PlaybookRow>): void {
  getDb()
    .update(playbooks)
    .set({ ...columns, lastModified: timestamp() })
    .where(eq(playbooks.id, playbookId))
    .run();
}
