/** The owner's second try at a reply or a draft that failed. */
import { and, eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, rfpEmailMessages as messages, rfpEmailTasks as tasks, runSteps } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { reopenTurn } from './coordinator/retry.ts';
import { listTasks } from './drafts.ts';
import { endBackOff, getPilot } from './pilotRows.ts';
import { wakeEmailPilotWorker } from './worker.ts';

export function retryPilotReply(workspaceId: string, messageId: string): void {
  const pilot = getPilot(workspaceId);
  // The pilot's id is part of the condition, so a message id from another workspace finds nothing,
  // and neither does a mail that has not failed.
  const isIt = and(
    eq(messages.id, messageId),
    eq(messages.pilotId, pilot?.id ?? ''),
    eq(messages.state, 'failed'),
  );
  const mail = getDb().select().from(messages).where(isIt).get();
  if (!pilot?.enabled || !mail) throw refusal('No failed private reply in this enabled pilot');
  // The turn is reopened and the back-off cleared before the worker is woken, so that it finds
  // work it may start at once.
  reopenTurn(mail);
  endBackOff(pilot.id);
  wakeEmailPilotWorker();
}

export function retryPilotTask(workspaceId: string, taskId: string): void {
  const db = getDb();
  const pilot = getPilot(workspaceId);
  const isIt = eq(tasks.id, taskId);
  // The list is narrowed to this pilot's failed tasks, so a paused pilot, a foreign id and a task
  // in another state all end in the same refusal.
  const [task] = pilot?.enabled ? listTasks(pilot.id, isIt, eq(tasks.state, 'failed')) : [];
  if (!pilot || !task) throw refusal('No failed task in this enabled pilot');
  // A task with a run resumes at the run's failed step, keeping the steps before it; without such
  // a step it is refused and the task stays failed.
  const runId = task.workflowRunId;
  if (runId) {
    const hasFailed = and(eq(runSteps.runId, runId), eq(runSteps.status, 'failed'));
    const step = db.select({ id: runSteps.id }).from(runSteps).where(hasFailed).get();
    if (!step) throw refusal('The proposal run has no retryable failed stage');
    // First, so that a task is never left preparing for a run that the engine refused.
    executionEngine.resumeFromStep(runId, step.id, 'retry');
  }
  // A resumed task goes back to preparing and keeps its count of attempts. One that never got a
  // run is queued afresh with the count at 0.
  db.update(tasks)
    .set(runId ? { state: 'preparing', error: null } : { state: 'queued', attempts: 0, error: null })
    .where(isIt)
    .run();
  endBackOff(pilot.id);
  wakeEmailPilotWorker();
}
