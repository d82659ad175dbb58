/*
 * Starts a one-off quick run: it is prepared, given its task config and handed to the engine, and
 * the caller gets its id.
 */
import { executionEngine } from '#main/contracts/engine.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import type { QuickDispatch } from '#shared/schemas/todo.ts';
import { writeRun } from '../../runs.ts';
import { prepareAdHocQuickRun } from '../../specialRuns/adHocQuickRun.ts';

/** Runs a task once, at the owner's word, and keeps no to-do of it. */
export function dispatchQuickNow({
  title,
  outputDestination,
  quickTaskSkillIds: skillIds,
  ...task
}: QuickDispatch): { runId: string } {
  const { runId } = prepareAdHocQuickRun({ ...task, taskTitle: title, triggerKind: 'manual' });
  const taskConfig: TaskConfig = { kind: 'quick', outputDestination, skillIds };
  // Has to come before startRun, so that the run already carries its config when the engine takes
  // it.
  writeRun(runId, { playbookSnapshot: { taskConfig } });
  executionEngine.startRun(runId);
  return { runId };
}
