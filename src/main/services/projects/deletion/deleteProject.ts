/*
 * Deletes a workspace in two stages. The checks, the cancelling of active runs and the count of
 * rows come first. One transaction then records the deletion, removes the project row and marks
 * the id; an error there reaches the caller. Ending the chats and removing the rest follow the
 * commit, where an error is only logged, because the deletion already stands.
 */
import { and, count, eq, inArray } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import {
  agents,
  artifacts,
  auditTrail,
  chatSessions,
  getDb,
  hooks,
  knowledgeDocs,
  memoryItems,
  playbooks,
  projects,
  rfpOpportunities,
  snapshot,
  workflowRuns,
} from '#main/db/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { createLogger } from '#main/log/index.ts';
import { EXECUTING_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import { ServiceError } from '#main/lib/index.ts';
import { getProject, leaveProject, listProjects, type Project } from '../projects.ts';
import { purgeEveryRoom } from '#main/rooms/definitions/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { finishDeletion, markDeleted } from './finishDeletion.ts';
import { isProtectedProjectDir } from './projectFolder.ts';

const log = createLogger('projects');

const PROJECT_SNAPSHOT_FIELDS = [
  'id',
  'name',
  'description',
  'emoji',
  'color',
  'createdAt',
  'updatedAt',
  'archivedAt',
] as const satisfies (keyof Project)[];

/**
 * Deletes a workspace with its rooms, runs, rows and folder. What makes it one is gone in a single
 * transaction; the many rows follow in pieces, also when Tavrin is closed in between.
 */
export async function deleteProject(id: string): Promise<{ switchedTo: string | null }> {
  const project = getDeletableProject(id);
  const cancelledActiveRuns = cancelActiveRuns(id);
  // Has to run before anything is removed, as the audit entry reports these numbers.
  const cascadeCounts = countWhatGoes(id);

  // 'immediate' takes SQLite's write lock at the start and not at the first write.
  const switchedTo = getDb().transaction(
    () => {
      // Stands inside the transaction so that no project goes without its entry: if this throws,
      // nothing is deleted.
      auditTrail.auditStrict(id, {
        action: 'project.delete',
        outcome: 'success',
        objectType: 'project',
        objectId: id,
        objectName: project.name,
        objectSnapshot: { ...snapshot(project, PROJECT_SNAPSHOT_FIELDS), cascadeCounts },
        trigger: 'manual',
        details: { cascadeCounts, cancelledActiveRuns },
      });
      // At once, so that nothing starts for a project that is gone.
      purgeEveryRoom(id);
      getDb().delete(hooks).where(eq(hooks.workspaceId, id)).run();
      getDb().delete(projects).where(eq(projects.id, id)).run();
      // Committed together with the removal of the project row, so the id is still on record if
      // the process ends right after.
      markDeleted(id);
      return leaveProject(id);
    },
    { behavior: 'immediate' },
  );

  // Reached only after the commit, so a deletion that was rolled back does not touch the schedule.
  scheduler.reload();
  try {
    // Must precede finishDeletion, which removes the rows that endChats finds the chats by.
    await endChats(id);
    await finishDeletion(id);
  } catch (err) {
    log.warn({ err, projectId: id }, 'The rest of a deleted project will be removed at the next start');
  }
  return { switchedTo };
}

function getDeletableProject(id: string): Project {
  const project = getProject(id);
  if (!project) throw new ServiceError('NOT_FOUND', 'Project not found');
  // Counts the listed projects, whichever is to go: with one listed and two archived, an archived
  // one is refused too.
  if (listProjects().length <= 1) {
    throw new ServiceError('PRECONDITION_FAILED', 'Cannot delete the last remaining project');
  }
  if (isProtectedProjectDir(id)) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'This project cannot be deleted — its folder stores the application database. Rename it instead, or move your work into another project.',
    );
  }
  return project;
}

/** Answers how many there were, also those that could not be cancelled. */
function cancelActiveRuns(workspaceId: string): number {
  const active = getDb()
    .select({ id: workflowRuns.id })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.workspaceId, workspaceId),
        inArray(workflowRuns.status, ['queued', ...EXECUTING_RUN_STATUSES]),
      ),
    )
    .all();
  for (const run of active) {
    // Each run has its own try, so one that cannot be cancelled stops neither the others nor the
    // deletion.
    try {
      executionEngine.cancelRun(run.id);
    } catch (err) {
      log.debug({ err, runId: run.id }, 'A run of a project that is being deleted could not be cancelled');
    }
  }
  return active.length;
}

/** An agent that went on talking would act for nobody, and write into what is being removed. */
async function endChats(workspaceId: string): Promise<void> {
  const chats = getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .where(eq(chatSessions.workspaceId, workspaceId))
    .all();
  // A single abort that fails rejects the whole, and the removal of the rows then waits for the
  // next start.
  await Promise.all(
    chats
      .filter((chat) => agentRuntime.isChatSessionActive(chat.id))
      .map((chat) => agentRuntime.abortChat(chat.id)),
  );
}

function countWhatGoes(workspaceId: string) {
  const rows = (table: SQLiteTable & { workspaceId: SQLiteColumn }): number =>
    getDb().select({ rows: count() }).from(table).where(eq(table.workspaceId, workspaceId)).get()?.rows ?? 0;
  // The same five tables as versionedTables in deletedRows.ts; a new versioned table belongs in
  // both.
  const versioned = {
    playbooks: rows(playbooks),
    agents: rows(agents),
    artifacts: rows(artifacts),
    knowledgeDocs: rows(knowledgeDocs),
    memoryItems: rows(memoryItems),
  };
  // With one playbook and two agents, entityVersions is 3, however many versions of them were
  // saved.
  return {
    runs: rows(workflowRuns),
    chatSessions: rows(chatSessions),
    ...versioned,
    /** Things whose saved versions go with them, not versions. */
    entityVersions: Object.values(versioned).reduce((sum, entities) => sum + entities, 0),
    rfpOpportunities: rows(rfpOpportunities),
  };
}
