/*
 * Counts what a program's room holds and removes it for good. `removeProgramRoom` sends a program
 * with its own row to the purge, and a built-in one with packs to the uninstall, which purges
 * first and then deletes what the packs made. A purge cancels held runs and resets the room, then
 * clears the rest in one transaction. Order matters in it: steps that find things through the
 * program's row, its playbooks' binding or the room's id must run before those are gone. Reloading
 * the scheduler is left to the outermost caller.
 */
import { and, eq, inArray, isNotNull, isNull, sql } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import {
  agents,
  chatMessages,
  chatSessions,
  feedItems,
  getDb,
  hooks,
  knowledgeApplicability,
  playbooks,
  programCharters,
  programRoomActionGrants,
  programRoomBudgetReservations,
  programRoomBudgets,
  programRoomInstances,
  programRoomKnowledge,
  programRoomRequests,
  programRoomResponsibilities,
  programRoomSetupBindings,
  programRoomSetupRevisions,
  programRoomSetups,
  programs,
  programSourceBindings,
  readInstalledMap,
  rowCount,
  workflowRuns,
  workspaceSettings as settings,
  writeInstalledMap,
} from '#main/db/index.ts';
import { deleteEmailChannel, releaseProgramClaims } from '#main/email/index.ts';
import { getKnowledgeApplicability } from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getPausedProgramIdForPlaybook } from '../workspace/crew/playbookPrograms.ts';
import { readExtras } from '../workspace/extrasRecord.ts';
import { isProgramPaused } from './charterRow.ts';
import { registeredProgramModule } from './programModules.ts';
import { getProgramDefinition, programRow } from './programs.ts';
import { activeRoomRunIds, boundRunsQuery, resetProgramRoom, roomRecordsQuery } from './resetRoom.ts';
import { legacyRoomExecutorId, listRoomRows, roomRow, type RoomRow } from './roomBinding.ts';
import { freeChecks } from '../jobs/background/checkHolds.ts';
import { backgroundHookId } from '../jobs/background/policy.ts';
import { freeJob } from '../jobs/jobHolds.ts';

const log = createLogger('programs');

type ProgramTable =
  | typeof playbooks
  | typeof programCharters
  | typeof programRoomKnowledge
  | typeof programRoomResponsibilities
  | typeof programSourceBindings;

/**
 * Both columns are needed, because a built-in program has the same id in every workspace.
 */
const ofProgram = (table: ProgramTable, workspaceId: string, programId: string) =>
  and(eq(table.workspaceId, workspaceId), eq(table.programId, programId));

/** What belongs to the room of a program, for the owner to see before it goes. */
export function inventoryProgramRoom(workspaceId: string, programId: string) {
  // Without a room, messages and requests count as zero; the other counts go by program and are
  // still made.
  const room = roomRow(workspaceId, programId);
  const records = (recordType: string) =>
    rowCount(feedItems, roomRecordsQuery(workspaceId, programId, [recordType]));
  return {
    messages: room ? rowCount(chatMessages, eq(chatMessages.sessionId, room.sessionId)) : 0,
    results: records('room_result'),
    workSessions: records('program_work_session'),
    requests: room ? rowCount(programRoomRequests, eq(programRoomRequests.roomId, room.id)) : 0,
    responsibilities: rowCount(
      programRoomResponsibilities,
      ofProgram(programRoomResponsibilities, workspaceId, programId),
    ),
    runs: rowCount(workflowRuns, boundRunsQuery(workspaceId, programId)),
    activeRuns: activeRoomRunIds(workspaceId, programId).length,
    knowledgeItems: knowledgeCount(workspaceId, programId),
    wallTabs: readExtras(workspaceId, programId).wallTabs.length,
  };
}

/**
 * Knowledge lies in three places: applicability rows that originate from the program, the room's
 * own table, and a list inside the stored definition. A built-in program without a row adds
 * nothing for the last.
 */
const knowledgeCount = (workspaceId: string, programId: string): number =>
  rowCount(
    knowledgeApplicability,
    and(
      eq(knowledgeApplicability.workspaceId, workspaceId),
      eq(knowledgeApplicability.originProgramId, programId),
    ),
  ) +
  rowCount(programRoomKnowledge, ofProgram(programRoomKnowledge, workspaceId, programId)) +
  (programRow(workspaceId, programId)?.definitionJson.savedKnowledge?.length ?? 0);

/**
 * Hooks go first, so that no schedule is left naming a deleted playbook. An empty list deletes
 * nothing.
 */
function deletePlaybooks(workspaceId: string, ids: string[]): void {
  const db = getDb();
  db.delete(hooks)
    .where(and(eq(hooks.workspaceId, workspaceId), inArray(hooks.playbookId, ids)))
    .run();
  db.delete(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), inArray(playbooks.id, ids)))
    .run();
}

/** With the hidden playbooks that do them, which nobody could find to switch off. */
function deleteJobs(workspaceId: string, programId: string, room: RoomRow | undefined): void {
  // The deleted rows are returned because their ids and playbook ids are still needed below and
  // can't be read again.
  const jobs = getDb()
    .delete(programRoomResponsibilities)
    .where(ofProgram(programRoomResponsibilities, workspaceId, programId))
    .returning({ id: programRoomResponsibilities.id, playbookId: programRoomResponsibilities.playbookId })
    .all();
  for (const { id } of jobs) freeJob(id);
  // The resolver's playbook is named by the room and not by any job, so it has to be added by
  // hand.
  const resolver = room?.resolverPlaybookId ? [room.resolverPlaybookId] : [];
  deletePlaybooks(workspaceId, [...jobs.map(({ playbookId }) => playbookId), ...resolver]);
}

function deleteSetups(workspaceId: string, programId: string): void {
  const db = getDb();
  const activated = and(
    eq(programRoomSetups.workspaceId, workspaceId),
    eq(programRoomSetups.activatedProgramId, programId),
  );
  // Not run here but embedded as a subquery in each delete below. Bindings and revisions are found
  // only through their setup, so the setups must be deleted last.
  const setupIds = db.select({ id: programRoomSetups.id }).from(programRoomSetups).where(activated);
  for (const table of [programRoomSetupBindings, programRoomSetupRevisions]) {
    db.delete(table).where(inArray(table.setupId, setupIds)).run();
  }
  db.delete(programRoomSetups).where(activated).run();
}

/** A program's settings are named `program.<what>.<its id>`, with or without more behind a further dot. */
function deleteProgramSettings(workspaceId: string, programId: string): void {
  // `program.` has 8 characters, so the rest starts at 9. For the id `P`, `voice.P.2` becomes
  // `voice.P.2.` and contains `.P.`, while `extras.P2` becomes `extras.P2.` and does not. The
  // added dot lets an id at the very end match too. `instr` also takes the id literally, where
  // LIKE would read `_` and `%` as wildcards.
  const isOfProgram = sql`${settings.key} LIKE 'program.%' AND instr(substr(${settings.key}, 9) || '.', ${`.${programId}.`}) > 0`;
  getDb()
    .delete(settings)
    .where(and(eq(settings.workspaceId, workspaceId), isOfProgram))
    .run();
}

/** What only the room's pause or archive held back must not start by itself once the room is gone. */
function switchOffHeldPlaybooks(workspaceId: string, programId: string): void {
  // Playbooks of a running room keep their schedules. Both this check and the query below need the
  // program's row and the playbooks' binding, so call this before either is removed.
  if (!isProgramPaused(workspaceId, programId) && programRow(workspaceId, programId)?.status !== 'archived')
    return;
  const db = getDb();
  const { id, trigger } = playbooks;
  for (const held of db
    .select({ id, trigger })
    .from(playbooks)
    .where(ofProgram(playbooks, workspaceId, programId))
    .all()) {
    db.update(hooks).set({ active: false }).where(eq(hooks.playbookId, held.id)).run();
    // The trigger carries its own switch besides the hook's, so both are turned off. Its other
    // settings are kept for the owner to switch on again.
    if (held.trigger)
      db.update(playbooks)
        .set({ trigger: { ...held.trigger, enabled: false } })
        .where(eq(id, held.id))
        .run();
  }
}

/** What only the pause has kept in the queue must not start once the room is gone. */
function cancelHeldFirings(workspaceId: string, programId: string): void {
  const { id, playbookId, triggeredBy, taskId, status } = workflowRuns;
  // Takes only queued runs that something triggered and that belong to no task; other queued runs
  // are left alone here.
  const queued = getDb()
    .select({ id, playbookId })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.workspaceId, workspaceId),
        eq(status, 'queued'),
        isNotNull(triggeredBy),
        isNull(taskId),
      ),
    )
    .all();
  for (const run of queued) {
    // The run is cancelled only if this very program is the one whose pause holds its playbook.
    if (run.playbookId && getPausedProgramIdForPlaybook(workspaceId, run.playbookId) === programId)
      executionEngine.cancelRun(run.id);
  }
}

/** The room's criteria stay among the owner's knowledge, but no longer steer its agents in their other work. */
function unlinkGuidelines(workspaceId: string, docIds: readonly (string | null | undefined)[]): void {
  // A document with the scope `*` applies to the whole workspace, so its links are kept.
  const isShared = (id: string) =>
    getKnowledgeApplicability(workspaceId, 'knowledge_doc', id)?.scopeKey === '*';
  const db = getDb();
  for (const { id, linkedGuidelines } of db
    .select()
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .all()) {
    // With links a, g and s, and g and s as the room's documents of which s is shared, a and s
    // remain. Null or undefined entries in `docIds` match no link.
    const kept = linkedGuidelines.filter((docId) => !docIds.includes(docId) || isShared(docId));
    // Agents that lose nothing are not written.
    if (kept.length < linkedGuidelines.length)
      db.update(agents).set({ linkedGuidelines: kept }).where(eq(agents.id, id)).run();
  }
}

/** Removes a program's room with all that it holds. Agents, documents and the owner's playbooks stay. */
export function purgeProgramRoom(workspaceId: string, programId: string): void {
  // Either place may name the criteria document. Both are read now, because the purge deletes the
  // settings and the program's row.
  const guidelineIds = [
    readExtras(workspaceId, programId).guidelineDocId,
    programRow(workspaceId, programId)?.definitionJson.guidelineDocId,
  ];
  // Held runs are recognised by their playbook's paused program, so this comes ahead of the
  // transaction that unbinds the playbooks.
  cancelHeldFirings(workspaceId, programId);
  resetProgramRoom(workspaceId, programId, { cancelActive: true });
  // Read once and kept, since the steps below need its ids up to the deletion of its row. It is
  // undefined when the room is already gone, which makes a second purge harmless.
  const room = roomRow(workspaceId, programId);
  // Immediate takes SQLite's write lock at the start instead of at the first write. If any step
  // throws, everything in here is rolled back. The helpers fetch the database themselves, so they
  // count on getting the connection this transaction is open on.
  getDb().transaction(
    (db) => {
      // The hidden playbooks go first, so the steps after this touch only playbooks that stay.
      deleteJobs(workspaceId, programId, room);
      switchOffHeldPlaybooks(workspaceId, programId);
      unlinkGuidelines(workspaceId, guidelineIds);
      // From here on the program's playbooks can't be found by program id, which is why switching
      // them off comes before.
      db.update(playbooks)
        .set({ programId: null })
        .where(ofProgram(playbooks, workspaceId, programId))
        .run();
      deleteEmailChannel(workspaceId, programId);
      // The module gets the transaction's handle, so its deletions are undone with the rest. A
      // program without a module, or a module without this function, is skipped.
      registeredProgramModule(programId)?.forgetRoom?.(db, { workspaceId, keepConfiguration: false });
      releaseProgramClaims(workspaceId, programId);
      for (const table of [programSourceBindings, programCharters]) {
        db.delete(table)
          .where(ofProgram(table, workspaceId, programId))
          .run();
      }
      const { workspaceId: workspace, scopeKey } = knowledgeApplicability;
      // Removes only the ties scoped to this program, such as `program:orders`. The documents
      // themselves stay, and so do ties with another scope.
      db.delete(knowledgeApplicability)
        .where(and(eq(workspace, workspaceId), eq(scopeKey, `program:${programId}`)))
        .run();
      deleteSetups(workspaceId, programId);
      if (room) {
        // These tables know only the room's id, not the program's.
        for (const table of [programRoomActionGrants, programRoomBudgetReservations, programRoomBudgets]) {
          db.delete(table).where(eq(table.roomId, room.id)).run();
        }
        freeChecks(room.id);
        // This hook's id is computed from the room's, and it is deleted by that id because no
        // playbook leads to it here.
        db.delete(hooks)
          .where(eq(hooks.id, backgroundHookId(room.id)))
          .run();
        db.delete(programRoomInstances).where(eq(programRoomInstances.id, room.id)).run();
        db.delete(chatSessions).where(eq(chatSessions.id, room.sessionId)).run();
      }
      // The one agent that does go: its id is computed from workspace and program. If there is
      // none, nothing is deleted.
      db.delete(agents)
        .where(eq(agents.id, legacyRoomExecutorId(workspaceId, programId)))
        .run();
      deleteProgramSettings(workspaceId, programId);
      // Left to the end because earlier steps still read the row's status. Once it is gone, a
      // built-in program of the same id is no longer hidden by it.
      db.delete(programs)
        .where(and(eq(programs.workspaceId, workspaceId), eq(programs.id, programId)))
        .run();
    },
    { behavior: 'immediate' },
  );
}

/** The caller reloads the scheduler, once its own transaction is through. */
export function purgeEveryRoom(workspaceId: string): void {
  const stored = getDb()
    .select({ programId: programs.id })
    .from(programs)
    .where(eq(programs.workspaceId, workspaceId))
    .all();
  // Custom programs have a row even without a room, and built-in ones can have a room without a
  // row, so both lists are needed. The set keeps a program found in both from being purged twice.
  const programIds = new Set([...stored, ...listRoomRows(workspaceId)].map(({ programId }) => programId));
  for (const programId of programIds) purgeProgramRoom(workspaceId, programId);
}

/**
 * Removes a built-in program from a workspace: its room, and the playbooks and schedules that its packs made.
 * Agents, guidelines, connections and sources stay.
 */
export function uninstallProgramPacks(
  workspaceId: string,
  programId: string,
): { uninstalledPackIds: string[] } {
  const program = getProgramDefinition(programId);
  if (!program || program.contributingPackIds.length === 0) {
    throw new ServiceError('NOT_FOUND', `not a registry program: ${programId}`);
  }
  const installed = readInstalledMap(workspaceId);
  // Packs that were never installed are passed over, and only own keys of the map count as
  // installed.
  const uninstalledPackIds = program.contributingPackIds.filter((packId) => Object.hasOwn(installed, packId));
  if (uninstalledPackIds.length === 0)
    throw new ServiceError('PRECONDITION_FAILED', `${program.name} is not installed`);

  // This unbinds the packs' playbooks, so below they are found by the ids recorded at installation
  // and not by program.
  purgeProgramRoom(workspaceId, programId);
  getDb().transaction(
    () => {
      for (const packId of uninstalledPackIds) {
        // Of all that the pack recorded as created, only the playbooks and their hooks are
        // deleted.
        deletePlaybooks(workspaceId, installed[packId]?.createdEntityIds.playbookIds ?? []);
        delete installed[packId];
      }
      // Written once after the loop, in the same transaction as the deletions, so the map and the
      // playbooks change together.
      writeInstalledMap(workspaceId, installed);
    },
    { behavior: 'immediate' },
  );
  log.info({ workspaceId, programId, packIds: uninstalledPackIds }, 'program packs uninstalled');
  return { uninstalledPackIds };
}

/** For good: a custom program goes with its room, a ready-made one with its packs. */
export function removeProgramRoom(workspaceId: string, programId: string): void {
  // The workspace's own row decides first: a custom program that shares its id with a built-in one
  // is purged as custom, and no packs are uninstalled.
  const isReadyMade =
    !programRow(workspaceId, programId) && getProgramDefinition(programId)?.contributingPackIds.length;
  if (isReadyMade) uninstallProgramPacks(workspaceId, programId);
  else purgeProgramRoom(workspaceId, programId);
  // Runs after the transactions have ended, so the scheduler reads the hooks as they now stand. If
  // the removal throws, it is not reached.
  scheduler.reload();
}
