import { eq } from 'drizzle-orm';
import { getDb, runSteps } from '#main/db/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { mayWait } from '../presence.ts';
import type { RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { pauseTimeLimits } from '../timeLimits.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';

export type ApprovalMode = 'auto' | 'before' | 'after';

/** When the owner decides about a run as a whole. The approvals of compiled steps are asked for by their tools. */
export function approvalModeOf({ approvalRequired, steps, planData }: PreparedPlaybook): ApprovalMode {
  const modes = planData?.steps.length ? [] : (steps ?? []).map(({ approvalMode }) => approvalMode);
  if (approvalRequired || modes.includes('before')) return 'before';
  return modes.includes('after') ? 'after' : 'auto';
}

/** Nobody is there to decide before the run acts, so its agent gets no tool that has consequences. */
export const mayNotAct = (
  run: Pick<RunRow, 'approvalPolicy' | 'mode'>,
  playbook: PreparedPlaybook,
): boolean => !mayWait(run) && run.mode !== 'rehearsal' && approvalModeOf(playbook) === 'before';

type Step = Pick<typeof runSteps.$inferSelect, 'id' | 'name' | 'autoApprove'>;

/** The owner's decision; undefined when the run was stopped before there was one. */
export async function awaitStepApproval(
  context: EngineContext,
  runId: string,
  step: Step,
  approvalMode: ApprovalMode,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const { engine, registers } = context;
  if (step.autoApprove || engine.isAutoApproved(runId)) return true;
  const stored = engine.consumePendingApprovalCommand(runId, step.id);
  if (stored !== undefined) return stored;

  const { promise: decision, resolve } = Promise.withResolvers<boolean>();
  const stop = () => resolve(false);
  registers.approvalGates.set(step.id, resolve);
  signal.addEventListener('abort', stop, { once: true });
  writeStepStatus(step.id, 'awaiting_approval');
  stateMachine.transition(runId, 'awaiting_approval');
  pauseTimeLimits(context, runId);
  engine.emitProgress(runId, {
    type: 'awaiting_approval',
    stepId: step.id,
    stepName: step.name,
    approvalMode,
    stepIndex: 0,
    totalSteps: 1,
  });
  // A watcher may have decided at once, and then the run keeps its place.
  if (registers.approvalGates.has(step.id)) engine.wakeQueuedRuns(runId);
  const approved = await decision;
  signal.removeEventListener('abort', stop);
  if (registers.approvalGates.get(step.id) === resolve) registers.approvalGates.delete(step.id);
  if (signal.aborted) return undefined;
  if (approved) {
    writeStepStatus(step.id, 'running');
    stateMachine.transition(runId, 'step_running');
  }
  return approved;
}

function writeStepStatus(stepId: string, status: 'awaiting_approval' | 'running'): void {
  getDb().update(runSteps).set({ status }).where(eq(runSteps.id, stepId)).run();
}
