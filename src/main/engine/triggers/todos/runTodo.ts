/*
 * Turns a to-do into a run. The to-do is read and checked, then prepared as a quick task or as a
 * playbook run, linked to the run, and only then handed to the engine. Both ways share the trigger
 * fields that startedBy derives from the hook. A quick dispatch skips all this, because there is
 * no to-do to read or link.
 */
import { executionEngine } from '#main/contracts/engine.ts';
import { holdOutsideText, markWork } from '#main/lib/index.ts';
import { parseRecord } from '#shared/parseJson.ts';
import type { QuickDispatch } from '#shared/schemas/todo.ts';
import { readTodo, type TodoRow } from './todoChanges.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import { prepareRun } from '../../preparation/prepareRun.ts';
import { approvalPolicyFor } from '../../presence.ts';
import { deriveDispatchTriggerKind } from '../../recovery/deriveDispatchTriggerKind.ts';
import { writeRun } from '../../runs.ts';
import { dispatchAdHocQuickRun, prepareAdHocQuickRun } from '../../specialRuns/adHocQuickRun.ts';
import type { HookRow } from '../hooks/hookRows.ts';
import { readinessOf } from './queueItems.ts';

/** Starts a run that works on a to-do. One that is over is left alone: false. */
export async function runTodo(todoId: string, hook: HookRow, isAskedFor: boolean): Promise<boolean> {
  // Looked up in the hook's own workspace, so a hook can't start a to-do of another one.
  const todo = readTodo(hook.workspaceId, todoId);
  if (!todo) throw new Error('The to-do that should be worked on no longer exists.');
  if (todo.status === 'done' || todo.status === 'cancelled') return false;
  // Past this check a quick task has an agent and a prompt that isn't blank, and the others have a
  // playbook. The fallbacks in the two prepare functions therefore don't come into play.
  if (readinessOf(todo) !== 'ready') {
    throw new Error(`Nobody can work on "${todo.title}" yet. Choose an agent and what it should do.`);
  }
  const start = startedBy(hook, isAskedFor);
  const { runId } =
    todo.kind === 'quick' ? prepareQuickTask(todo, start) : await preparePlaybook(todo, start);
  // The link and the mark are both written before startRun, so they are in place when the engine
  // begins.
  writeRun(runId, { taskId: todo.id });
  if (holdOutsideText([todo.id])) markWork(todo.workspaceId, runId);
  executionEngine.startRun(runId);
  return true;
}

function startedBy({ id, type }: HookRow, isAskedFor: boolean) {
  const triggerKind = deriveDispatchTriggerKind({ hookType: type });
  // A run the owner asked for is interactive whatever type the hook has; otherwise the kind of
  // trigger decides.
  const approvalPolicy = isAskedFor ? 'interactive' : approvalPolicyFor(triggerKind);
  return { triggeredBy: id, triggerKind, approvalPolicy } as const;
}

type Start = ReturnType<typeof startedBy>;

const prepareQuickTask = (todo: TodoRow, start: Start) =>
  prepareAdHocQuickRun({
    workspaceId: todo.workspaceId,
    prompt: todo.quickPrompt ?? '',
    agentId: todo.assignedAgentId ?? DEFAULT_ASSISTANT_AGENT_ID,
    taskTitle: todo.title,
    inputs: { notifyOnBrief: todo.notifyOnBrief },
    taskConfig: taskConfigOf(todo),
    ...start,
  });

/**
 * skillIds is left out altogether when the to-do has none stored, rather than passed as null.
 */
const taskConfigOf = (todo: TodoRow): TaskConfig => ({
  kind: 'quick',
  outputDestination: todo.outputDestination,
  silenceWhenUnchanged: todo.silenceWhenUnchanged,
  autoApprovedToolNames: todo.quickTaskAutoApprovedToolNames,
  readOnly: todo.quickTaskReadOnly,
  ...(todo.quickTaskSkillIds && { skillIds: todo.quickTaskSkillIds }),
});

const preparePlaybook = (todo: TodoRow, start: Start) =>
  prepareRun({
    workspaceId: todo.workspaceId,
    playbookId: todo.playbookId ?? '',
    agentId: todo.assignedAgentId ?? undefined,
    mode: 'unattended',
    ...start,
    taskTitle: todo.title,
    inputs: parseRecord(todo.playbookInputs),
  });

/** Runs a task once, at the owner's word, and keeps no to-do of it. */
export function dispatchQuickNow({
  title,
  outputDestination,
  quickTaskSkillIds: skillIds,
  ...task
}: QuickDispatch): { runId: string } {
  const taskConfig: TaskConfig = { kind: 'quick', outputDestination, skillIds };
  return dispatchAdHocQuickRun({ ...task, taskTitle: title, taskConfig, triggerKind: 'manual' });
}
