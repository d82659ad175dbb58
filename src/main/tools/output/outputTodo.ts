import { z } from 'zod';
import { getDb, playbooks, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { assignmentRefusal } from '../permissions/agentLimits.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { TODO_PRIORITIES } from '../support/fieldValues.ts';
import { isAgentOf, isInWorkspace } from '../support/isInWorkspace.ts';
import { choice, optionalText, requiredText, textOrEmpty, texts } from '../support/parseInput.ts';
import { originOf, readPayload, type OutputOperation } from './outputKinds.ts';

const TodoPayload = z.object({
  title: requiredText,
  description: textOrEmpty,
  priority: choice(TODO_PRIORITIES, 'medium'),
  // The lists compare it as text.
  dueDate: optionalText.refine(
    (text) => text === null || (/^\d{4}-\d\d-\d\d/.test(text) && !Number.isNaN(Date.parse(text))),
    'must be a date such as 2026-03-31',
  ),
  parentTaskId: optionalText,
  assignedAgentId: optionalText,
  playbookId: optionalText,
  tags: texts.transform((tags) => JSON.stringify(tags)),
});

export const outputTodoImpl: OutputOperation = (payload, context) => {
  const { data, error } = readPayload(TodoPayload, payload);
  if (error !== undefined) return { error };
  const { workspaceId, task } = context;
  const { parentTaskId, assignedAgentId, playbookId } = data;
  // Below a task that does not exist, no list would ever show it.
  if (parentTaskId && !isInWorkspace(todos, workspaceId, parentTaskId)) {
    return { error: `parentTaskId: there is no task "${parentTaskId}" in this workspace` };
  }
  if (assignedAgentId && !isAgentOf(workspaceId, assignedAgentId)) {
    return { error: `assignedAgentId: there is no agent "${assignedAgentId}" in this workspace` };
  }
  if (playbookId && !isInWorkspace(playbooks, workspaceId, playbookId)) {
    return { error: `playbookId: there is no playbook "${playbookId}" in this workspace` };
  }
  const refusal = assignmentRefusal(task, data);
  if (refusal) return { error: refusal };
  const id = generateId();
  getDb()
    .insert(todos)
    .values({
      ...data,
      ...originOf(context),
      id,
      workspaceId,
      source: task.sessionId ? `conversation:${task.sessionId}` : 'agent',
      assigneeType: assignedAgentId ? 'agent' : 'human',
      createdAt: timestamp(),
    })
    .run();
  eventBus.emit({ type: 'todo.created', todoId: id });
  return announceEntity(context, { id, entityType: 'todo', name: data.title });
};
