/*
 * Creates a to-do once its payload fits, the things it points to exist in the workspace, and the
 * task may assign it. A workflow can mark what a to-do is about; that mark becomes part of the
 * stored source, by which a later run finds the earlier to-do and answers with it instead of
 * adding another. Otherwise a row is inserted, an event sent and the to-do announced.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { getDb, playbooks, timestamp, todos } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { assignmentRefusal } from '../permissions/agentLimits.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { TODO_PRIORITIES } from '../support/fieldValues.ts';
import { isAgentOf, isInWorkspace } from '../support/isInWorkspace.ts';
import { choice, optionalText, requiredText, textOrEmpty, texts } from '../support/parseInput.ts';
import { originOf, readPayload, type OutputOperation } from './outputKinds.ts';

/**
 * A due date must begin with the year-month-day pattern and also parse: "2026-03-31" passes, "31
 * March 2026" fails the pattern, and "2026-13-01" fails the parsing. A time after the date is
 * allowed. Tags are turned into JSON text here, so they are stored as one string.
 */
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
  /** The id of what a workflow makes it for. There is one to-do for each, however often the workflow runs. */
  about: optionalText,
});

/**
 * Taken from the schema's shape, so a field added there appears here too.
 */
export const TODO_FIELDS: readonly string[] = Object.keys(TodoPayload.shape);

const refuse = (error: string) => ({ refusal: { error }, data: undefined });

/** The to-do that a payload describes, or the answer when there can be none. */
function readTodo(payload: ToolInput, context: ToolExecutionContext) {
  const { data, error } = readPayload(TodoPayload, payload);
  if (error !== undefined) return refuse(error);
  const { workspaceId, task } = context;
  const { parentTaskId, assignedAgentId, playbookId } = data;
  // Below a task that does not exist, no list would ever show it.
  if (parentTaskId && !isInWorkspace(todos, workspaceId, parentTaskId)) {
    return refuse(`parentTaskId: there is no task "${parentTaskId}" in this workspace`);
  }
  if (assignedAgentId && !isAgentOf(workspaceId, assignedAgentId)) {
    return refuse(`assignedAgentId: there is no agent "${assignedAgentId}" in this workspace`);
  }
  if (playbookId && !isInWorkspace(playbooks, workspaceId, playbookId)) {
    return refuse(`playbookId: there is no playbook "${playbookId}" in this workspace`);
  }
  // Asked last, when the agent and playbook named in the data are known to exist.
  const refusal = assignmentRefusal(task, data);
  return refusal ? refuse(refusal) : { data, refusal: undefined };
}

/**
 * The workspace is part of the search, so an equal source in another workspace does not count as
 * the same to-do.
 */
const findBySource = (workspaceId: string, source: string) =>
  getDb()
    .select({ id: todos.id, name: todos.title })
    .from(todos)
    .where(and(eq(todos.workspaceId, workspaceId), eq(todos.source, source)))
    .get();

/** Undefined for a to-do that would be made. */
export const refuseTodo: OutputOperation = (payload, context) => readTodo(payload, context).refusal;

export const outputTodoImpl: OutputOperation = (payload, context) => {
  const { data, refusal } = readTodo(payload, context);
  if (refusal) return refusal;
  const { workspaceId, task } = context;
  // The mark is taken out because it goes into the row only as part of the source.
  const { about, ...todo } = data;
  // Playbook p1 with the mark "inv-7" gives "workflow:p1:inv-7". Without a playbook the mark has
  // no effect, and each call makes a new to-do.
  const key = task.playbookId && about ? `workflow:${task.playbookId}:${about}` : undefined;
  const twin = key && findBySource(workspaceId, key);
  // Returns before the insert and the event, so listeners don't hear of a creation that did not
  // happen. The existing to-do keeps its fields, whatever the new payload says.
  if (twin) return { ...twin, entityType: 'todo', message: 'It was made before, so there is no second one.' };
  const id = generateId();
  // Without a workflow key the source names the chat session, or "agent" if there is none.
  getDb()
    .insert(todos)
    .values({
      ...todo,
      ...originOf(context),
      id,
      workspaceId,
      source: key ?? (task.sessionId ? `conversation:${task.sessionId}` : 'agent'),
      assigneeType: todo.assignedAgentId ? 'agent' : 'human',
      createdAt: timestamp(),
    })
    .run();
  eventBus.emit({ type: 'todo.created', todoId: id });
  return announceEntity(context, { id, entityType: 'todo', name: todo.title });
};
