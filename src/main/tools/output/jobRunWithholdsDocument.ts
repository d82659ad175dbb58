/*
 * Finds a step's run and that run's playbook in the database, and withholds the document when
 * decideRunOutputDocument says not to save it.
 */
import { eq } from 'drizzle-orm';
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

/** Whether a step's document stays out of the workspace, because the playbook sends its result elsewhere. */
export function jobRunWithholdsDocument({ task }: Pick<ToolExecutionContext, 'task'>): boolean {
  if (task.type !== 'playbook-step' || task.roomScope) return false;
  // The parent's run is looked up only when the task's own id is absent or has no row.
  const run = readRun(task.runId) ?? readRun(task.parentRunId);
  // With no run there is no playbook to go by, so nothing is withheld.
  if (!run) return false;
  const playbook = getDb()
    .select({ outputDestination: playbooks.outputDestination })
    .from(playbooks)
    .where(eq(playbooks.id, run.playbookId))
    .get();
  return !playbookRuns.decideRunOutputDocument({ playbook, runInputs: run.inputs }).save;
}

function readRun(runId: string | undefined) {
  if (!runId) return undefined;
  const { id, playbookId, inputs } = workflowRuns;
  return getDb().select({ playbookId, inputs }).from(workflowRuns).where(eq(id, runId)).get();
}
