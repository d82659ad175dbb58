import type { AgentTask, CompiledTurnStep } from '#main/contracts/agents.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isReadOnlySideEffect, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';

export type SideEffectLookup = (toolName: string) => SideEffectType | undefined;

/** A tool that declares nothing may do anything. */
export const isWrite = (sideEffect: SideEffectType | undefined): boolean =>
  sideEffect === undefined || !isReadOnlySideEffect(sideEffect);

export const hasApprovalSteps = ({ compiledSteps = [] }: AgentTask): boolean =>
  compiledSteps.some(({ humanApproval }) => humanApproval);

/** A call through another connection of the same service counts too. */
export const stepUses = ({ toolName, allowedTools = [] }: CompiledTurnStep, tool: string): boolean =>
  [toolName, ...allowedTools].some((name) => name && bareToolName(name) === bareToolName(tool));

const closesStep = (event: AgentEvent): event is AgentEventOf<'plan_update'> =>
  event.type === 'plan_update' && (event.status === 'done' || event.status === 'skip');

/** The steps that these events leave closed. One that the agent has gone back to is open again. */
export function closedSteps(
  compiledSteps: readonly CompiledTurnStep[],
  trace: readonly AgentEvent[],
  closedBefore: readonly string[] = [],
): Set<string> {
  const closed = new Set(closedBefore);
  for (const event of trace) {
    const id = event.type === 'plan_update' ? compiledSteps[event.index]?.id : undefined;
    if (id === undefined) continue;
    if (closesStep(event)) closed.add(id);
    else closed.delete(id);
  }
  return closed;
}

/** The step that the agent must finish next. Only workflows with approvals have one. */
export function workflowActiveStep(
  task: AgentTask,
  trace: readonly AgentEvent[] = [],
): CompiledTurnStep | undefined {
  const { compiledSteps = [], workflowOperationId, workflowCompletedStepIds } = task;
  if (!hasApprovalSteps(task)) return undefined;
  if (workflowOperationId) return compiledSteps.find(({ id }) => id === workflowOperationId);
  const closed = closedSteps(compiledSteps, trace, workflowCompletedStepIds);
  return compiledSteps.find(({ id }) => !closed.has(id));
}

/** Why the agent must not mark the step so; undefined when it may. */
export function workflowProgressError(
  task: AgentTask,
  { index, status }: { index?: unknown; status?: unknown },
  trace: readonly AgentEvent[],
  sideEffectOf: SideEffectLookup,
): string | undefined {
  if (!hasApprovalSteps(task) || status === 'pending' || status === 'active') return undefined;
  const step = workflowActiveStep(task, trace);
  if (!step || !Number.isInteger(index) || task.compiledSteps?.[Number(index)] !== step) {
    return 'Complete the current workflow step before advancing another step.';
  }
  const { humanApproval, toolName, allowedTools = [] } = step;
  if (status === 'skip' && !humanApproval) return undefined;
  if (status !== 'done') {
    return 'An explicit approval step cannot be skipped. Its action must be approved and completed.';
  }
  if (!humanApproval && !toolName && allowedTools.length === 0) return undefined;
  return hasActed(step, trace, sideEffectOf)
    ? undefined
    : 'Complete a successful action for the current workflow step before marking it done.';
}

/** Whether an action of the step has succeeded since the step before it was closed. */
function hasActed(
  step: CompiledTurnStep,
  trace: readonly AgentEvent[],
  sideEffectOf: SideEffectLookup,
): boolean {
  const sinceLastStep = trace.slice(trace.findLastIndex(closesStep) + 1);
  const called = new Set(sinceLastStep.flatMap((event) => (event.type === 'tool_call' ? event.id : [])));
  return sinceLastStep.some(
    (event) =>
      event.type === 'tool_result' &&
      event.outcome === 'ok' &&
      !(isRecord(event.output) && 'error' in event.output) &&
      called.has(event.id) &&
      stepUses(step, event.tool) &&
      (!step.humanApproval || isWrite(sideEffectOf(event.tool))),
  );
}
