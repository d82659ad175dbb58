/*
 * Binds the to-do functions of the engine, and the chat lookups of the tools module, to typed
 * procedures. Apart from the subscription, the inputs name a workspace or are checked by a shared
 * schema. The subscription follows to-dos done in chats until its signal aborts; a caller without
 * a signal gets a fresh one that never does.
 */
import { z } from 'zod';
import {
  createTodo,
  deleteTodo,
  dispatchQuickNow,
  listTodos,
  queueItems,
  updateTodo,
} from '#main/engine/index.ts';
import { chatOfTodo, followDoneInChats } from '#main/tools/index.ts';
import {
  QuickDispatchSchema,
  TodoCreateSchema,
  todoStatusEnum,
  TodoUpdateSchema,
} from '#shared/schemas/todo.ts';
import { procedure, router } from './procedure.ts';

const inWorkspace = z.object({ workspaceId: z.string() });
/**
 * Left-out fields reach listTodos as undefined, which keeps accepted: false apart from accepted
 * not being given.
 */
const filter = inWorkspace.extend({
  status: todoStatusEnum.optional(),
  accepted: z.boolean().optional(),
  parentTaskId: z.string().optional(),
  includeSubtasks: z.boolean().optional(),
  assignedAgentId: z.string().optional(),
  assigneeType: z.enum(['human', 'agent']).optional(),
});

/** The owner's to-dos, also those that agents work on. */
export const todosRouter = router({
  list: procedure.input(filter).query(({ input }) => listTodos(input)),
  create: procedure.input(TodoCreateSchema).mutation(({ input }) => createTodo(input)),
  update: procedure.input(TodoUpdateSchema).mutation(({ input }) => {
    // A refusal has to come as an exception, because the reply is the same whatever updateTodo
    // returns.
    updateTodo(input);
    return { success: true };
  }),
  delete: procedure.input(inWorkspace.extend({ id: z.string() })).mutation(({ input }) => {
    deleteTodo(input.workspaceId, input.id);
    return { success: true };
  }),
  /** Where an agent was asked to do it, if one was. */
  chatOf: procedure
    .input(inWorkspace.extend({ id: z.string() }))
    .query(({ input }) => ({ sessionId: chatOfTodo(input.workspaceId, input.id) })),
  onDoneInChat: procedure.subscription(({ signal }) =>
    followDoneInChats(signal ?? new AbortController().signal),
  ),
  dispatchQuickNow: procedure.input(QuickDispatchSchema).mutation(({ input }) => dispatchQuickNow(input)),
  queueItems: procedure
    .input(inWorkspace.extend({ tab: z.string() }))
    .query(({ input }) => queueItems(input.workspaceId, input.tab)),
});
