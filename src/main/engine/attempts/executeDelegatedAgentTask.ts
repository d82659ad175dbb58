import type { AgentRuntime, AgentTask, StepResult } from '#main/contracts/agents.ts';
import type { ParentAttempt } from '#main/contracts/engine.ts';
import { roomPublisher } from '../streams/roomPublisher.ts';
import { executeAgentTask } from './executeAgentTask.ts';

/**
 * Carries out work that an agent hands to another one. Its events share the run's channel, so it gets a runtime
 * of its own and they reach none of the parent's listeners.
 */
export function executeDelegatedAgentTask(
  createRuntime: () => AgentRuntime,
  task: AgentTask,
  signal?: AbortSignal,
  parentAttempt?: ParentAttempt,
): Promise<StepResult> {
  const nativeRuntime = createRuntime();
  if (!parentAttempt) return nativeRuntime.executeStep(task, signal);
  const { runId, stepId } = parentAttempt;
  return executeAgentTask({ ...task, runId, stepId }, signal, {
    nativeRuntime,
    parentAttempt,
    onEvent: roomPublisher(task.workspaceId, runId, task.roomScope, task.secretsAccessed),
  });
}
