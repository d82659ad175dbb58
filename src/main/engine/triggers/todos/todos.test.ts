/*
 * Tests the to-do procedures through the router against a test database: creating and listing,
 * status changes, deleting and the tabs of the queue. The readiness rule is checked directly, one
 * row of a table at a time. Small helpers add to-dos and pick out titles, while fixtures record
 * the events and store runs. Within a test the steps build on each other, so their order matters.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, timestamp, todos } from '#main/db/index.ts';
import { appRouter } from '#main/router/index.ts';
import type { TodoCreate } from '#shared/schemas/todo.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from '../../engine.fixture.ts';
import { readRun } from '../../runs.ts';
import { addHook, recordEvents } from '../triggers.fixture.ts';
import { readinessOf } from './queueItems.ts';

useTestDatabase();

const workspaceId = 'w';
const procedures = appRouter.createCaller({}).todos;
const add = (title: string, fields: Partial<TodoCreate> = {}) =>
  procedures.create({ workspaceId, title, ...fields });
const titles = (rows: { title: string }[]) => rows.map(({ title }) => title);

it('adds to-dos at the end of the list and shows them with the run that worked on them last', async () => {
  const events = recordEvents();
  const first = await add('First');
  expect(first).toMatchObject({
    sortOrder: 1,
    status: 'pending',
    priority: 'medium',
    assigneeType: 'human',
    accepted: true,
    tags: '[]',
    suggestionContext: null,
  });
  expect(events).toEqual([{ type: 'todo.created', todoId: first.id }]);
  await add('Second', { tags: ['x'], suggestionContext: { item: 1 }, quickTaskSkillIds: [] });
  const last = await add('Third', { accepted: false });
  await add('Part', { parentTaskId: first.id, assigneeType: 'agent', assignedAgentId: 'ann' });
  // Has a list of its own in the other workspace, so it doesn't raise the numbers counted here.
  await add('Elsewhere', { workspaceId: 'other' });
  storeQueuedRun({ taskId: first.id, startTime: '2026-03-01T09:00:00.000Z', status: 'failed' });
  // Later by startTime than the failed run, which is what makes it the latest.
  const newest = storeQueuedRun({ taskId: first.id, startTime: '2026-03-02T09:00:00.000Z' });

  // Part is missing because it has a parent, Elsewhere because of its workspace. The empty skill
  // list of Second was given to the insert, while Third shows null for a list never given.
  expect(await procedures.list({ workspaceId })).toMatchObject([
    { title: 'First', latestRunId: newest, latestRunStatus: 'queued' },
    { title: 'Second', latestRunId: null, tags: '["x"]', suggestionContext: '{"item":1}' },
    { title: 'Third', quickTaskSkillIds: null },
  ]);
  expect(titles(await procedures.list({ workspaceId, accepted: false }))).toEqual(['Third']);
  expect(titles(await procedures.list({ workspaceId, parentTaskId: first.id }))).toEqual(['Part']);
  // Part is a subtask, so without includeSubtasks this would come back empty.
  const agents = await procedures.list({ workspaceId, includeSubtasks: true, assigneeType: 'agent' });
  expect(titles(agents)).toEqual(['Part']);

  await procedures.delete({ workspaceId, id: last.id });
  // First, Second and Part hold 1, 2 and 4 once Third is gone, so the next number is 4 + 1.
  expect((await add('Next')).sortOrder).toBe(5);
});

it('follows the status of a to-do with its time and its events', async () => {
  const { id } = await add('Call', { dueDate: '2026-03-02', quickTaskSkillIds: ['s'] });
  // Starts listening after the to-do was added, so its creation isn't among the events.
  const events = recordEvents();
  const update = async (fields: Omit<Parameters<typeof procedures.update>[0], 'id'>) => {
    await procedures.update({ id, ...fields });
    // splice empties the recorder, so each call reports only the events it caused itself.
    return {
      todo: getDb().select().from(todos).get(),
      types: events.splice(0).map(({ type }) => type),
    };
  };
  // No fields means no write and no event.
  expect((await update({})).types).toEqual([]);
  expect(await update({ status: 'done' })).toMatchObject({
    todo: { completedAt: expect.any(String) },
    types: ['todo.completed', 'todo.updated'],
  });
  // Reopening clears the completion time, and the title that wasn't sent stays.
  expect(await update({ status: 'pending', dueDate: null, quickTaskSkillIds: [] })).toMatchObject({
    todo: { completedAt: null, dueDate: null, quickTaskSkillIds: null, title: 'Call' },
    types: ['todo.updated'],
  });
  // Cancelling sets the time as well, but doesn't count as completed.
  expect(await update({ status: 'cancelled' })).toMatchObject({
    todo: { completedAt: expect.any(String) },
    types: ['todo.updated'],
  });
  expect((await update({ status: 'awaiting_review' })).types).toEqual([
    'todo.awaiting_review',
    'todo.updated',
  ]);
});

it('deletes a to-do with all below it, and keeps the runs', async () => {
  const reload = vi.fn<() => void>();
  // provide returns the function that undoes it, which runs when the test is over.
  onTestFinished(provide(scheduler, { reload }));
  const parent = await add('Parent');
  const child = await add('Child', { parentTaskId: parent.id });
  const grandchild = await add('Grandchild', { parentTaskId: child.id });
  // Has no WHERE, so it changes all three rows at once.
  const write = (fields: Partial<typeof todos.$inferInsert>) => getDb().update(todos).set(fields).run();
  write({ status: 'awaiting_review' });
  await expect(procedures.delete({ workspaceId, id: parent.id })).rejects.toThrow('in flight');
  // The workspace is checked before the status, so the answer is "not found" although the to-do is
  // in flight.
  await expect(procedures.delete({ workspaceId: 'other', id: parent.id })).rejects.toThrow(
    `Task ${parent.id} not found`,
  );

  const hook = addHook();
  // All three now share one hook, which can be deleted only once.
  write({ status: 'pending', recurrenceHookId: hook.id });
  // Closes a circle: parent, child, grandchild and back to parent. Deleting has to end all the
  // same.
  await procedures.update({ id: parent.id, parentTaskId: grandchild.id });
  // A child in progress doesn't stop the delete, since only the status of the named to-do counts.
  await procedures.update({ id: child.id, status: 'in_progress' });
  const runId = storeQueuedRun({ taskId: grandchild.id });
  await procedures.delete({ workspaceId, id: parent.id });
  expect([...getDb().select().from(todos).all(), ...getDb().select().from(hooks).all()]).toEqual([]);
  expect(readRun(runId)?.taskId).toBeNull();
  // Once for the whole delete, not once for each to-do.
  expect(reload).toHaveBeenCalledOnce();
});

it('sorts to-dos into the tabs of the work queue', async () => {
  const tab = async (name: string) =>
    (await procedures.queueItems({ workspaceId, tab: name })).map(({ todo }) => todo.title);
  await add('Now');
  await add('Earlier', { scheduledAt: timestamp(Date.now() - 1000) });
  // One day ahead, so it must not turn up on the inbox tab.
  await add('Tomorrow', { scheduledAt: timestamp(Date.now() + 86_400_000) });
  // The title is the status, so the expected lists below read as statuses.
  for (const status of ['in_progress', 'awaiting_review', 'done', 'cancelled'] as const) {
    await procedures.update({ id: (await add(status)).id, status });
  }
  expect(await tab('inbox')).toEqual(['Now', 'Earlier']);
  expect(await tab('active')).toEqual(['in_progress', 'awaiting_review']);
  // The name has no case of its own in queueItems; it falls to the default.
  expect(await tab('finished')).toEqual(['done', 'cancelled']);
});

// Quick tasks come first, then playbook to-dos. The last row shows that a human assignee outweighs
// a playbook and an agent that are both set.
it.each([
  [{ kind: 'quick', assignedAgentId: 'ann', quickPrompt: 'Call' }, 'ready'],
  [{ kind: 'quick', assignedAgentId: 'ann', quickPrompt: '   ' }, 'needs-config'],
  [{ kind: 'quick', quickPrompt: 'Call' }, 'unassigned'],
  [{ assigneeType: 'agent', playbookId: 'p' }, 'ready'],
  [{ assigneeType: 'agent', assignedAgentId: 'ann' }, 'needs-config'],
  [{ assigneeType: 'agent' }, 'unassigned'],
  [{ playbookId: 'p', assignedAgentId: 'ann' }, 'unassigned'],
] as const)('%o is %s', (fields, readiness) => {
  // Spread before the fields of the row, so each case names only what differs from a human's to-do
  // with nothing chosen.
  const blank = { kind: 'playbook', assigneeType: 'human', assignedAgentId: null } as const;
  expect(readinessOf({ ...blank, playbookId: null, quickPrompt: null, ...fields })).toBe(readiness);
});
