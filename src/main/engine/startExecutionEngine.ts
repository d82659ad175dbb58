import { asc, eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { heldMessages } from '#main/contracts/heldMessages.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, projects, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import {
  createExecutionEngine,
  type EngineOptions,
  type RecoverableEngine,
} from './createExecutionEngine.ts';
import { listHeldQuestions } from './answers/heldQuestions.ts';
import { listHeldMessages } from './checks/heldMessages.ts';
import { runHosts } from './hosts.ts';
import { holdRunsOfSafetyCopy } from './recovery/recoverQueuedRuns.ts';
import { stateMachine } from './stateMachine.ts';

const log = createLogger('run-recovery');

/** Provides the engine and takes up the runs that the last process has left. Returns what stops it. */
export function startExecutionEngine(options: EngineOptions): () => Promise<void> {
  const engine = createExecutionEngine(options);
  provide(executionEngine, engine);
  provide(heldMessages, { list: listHeldMessages, questions: listHeldQuestions });
  recoverRuns(engine);
  return () => engine.shutdown();
}

/**
 * The order matters: a room is freed only when its run no longer counts as running, and a queued run of a room that
 * is not free yet would be held with nothing to wake it. What had begun goes on before what waited behind it.
 */
function recoverRuns(engine: RecoverableEngine): void {
  stateMachine.recoverInterrupted();
  holdRunsOfSafetyCopy();
  const workspaces = allWorkspaces();
  for (const id of workspaces) {
    guarded('Freeing the rooms of interrupted runs failed', () =>
      runHosts.queue.recoverRoomExecutionClaims(id),
    );
  }
  const interrupted = getDb()
    .select()
    .from(workflowRuns)
    .where(eq(workflowRuns.status, 'interrupted'))
    .orderBy(asc(workflowRuns.startTime))
    .all();
  guarded('Resuming interrupted runs failed', () => void engine.autoResumeInterrupted(interrupted));
  const begun = new Set(interrupted.map(({ id }) => id));
  for (const id of workspaces) {
    guarded('Starting queued runs again failed', () => void engine.recoverQueuedRuns(id, begun));
  }
}

function allWorkspaces(): Set<string> {
  const db = getDb();
  const known = db.select({ id: projects.id }).from(projects).all();
  const queued = db
    .selectDistinct({ id: workflowRuns.workspaceId })
    .from(workflowRuns)
    .where(eq(workflowRuns.status, 'queued'))
    .all();
  return new Set([DEFAULT_WORKSPACE_ID, ...known.map(({ id }) => id), ...queued.map(({ id }) => id)]);
}

/** What can't be recovered must not hold up the rest. */
function guarded(failure: string, recover: () => void): void {
  try {
    recover();
  } catch (err) {
    log.error({ err }, failure);
  }
}
