/*
 * Works out which of a program's packs are installed, purges the room, then deletes what those
 * packs made and strikes them from the installed map in one transaction. The scheduler reloads
 * last. Both refusals come before the first change.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { roomRecords } from '#main/contracts/roomRemoval.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { getDb, hooks, playbooks, readInstalledMap, writeInstalledMap } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { purgeProgramRoom } from './purgeProgramRoom.ts';

const log = createLogger('programs');

/**
 * Removes a built-in program from a workspace: its room, and the playbooks and schedules that its packs made.
 * Agents, guidelines, connections and sources stay.
 */
export function uninstallProgramPacks(
  workspaceId: string,
  programId: string,
): { uninstalledPackIds: string[] } {
  const program = roomRecords.getProgramDefinition(programId);
  if (!program || program.contributingPackIds.length === 0) {
    throw new Error(`not a registry program: ${programId}`);
  }
  const installed = readInstalledMap(workspaceId);
  const uninstalledPackIds = program.contributingPackIds.filter((packId) => Object.hasOwn(installed, packId));
  if (uninstalledPackIds.length === 0) throw new Error(`${program.name} is not installed`);

  // Commits by itself. If the transaction below fails, the packs still stand in the stored map, so
  // the call can be repeated. The purge clears the playbooks' programId, which is why they are
  // deleted by the ids that the pack recorded.
  purgeProgramRoom(workspaceId, programId);
  getDb().transaction(
    (db) => {
      for (const packId of uninstalledPackIds) {
        const playbookIds = installed[packId]?.createdEntityIds.playbookIds ?? [];
        db.delete(hooks)
          .where(and(eq(hooks.workspaceId, workspaceId), inArray(hooks.playbookId, playbookIds)))
          .run();
        db.delete(playbooks)
          .where(and(eq(playbooks.workspaceId, workspaceId), inArray(playbooks.id, playbookIds)))
          .run();
        // Changes the map in memory; it is stored once, after the loop, together with the
        // deletions.
        delete installed[packId];
      }
      writeInstalledMap(workspaceId, installed);
    },
    { behavior: 'immediate' },
  );
  // After the commit, when the deleted schedules are gone from the database.
  scheduler.reload();
  log.info({ workspaceId, programId, packIds: uninstalledPackIds }, 'program packs uninstalled');
  return { uninstalledPackIds };
}
