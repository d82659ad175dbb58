/*
 * Checks against a test database that the acts held back in a rehearsal come out in order, without
 * the run's own summary, and that a later call can name a document made by an earlier one.
 */
import { expect, test } from 'vitest';
import { getDb, runSteps } from '#main/db/index.ts';
import { addRun } from '#main/runtime/runtime.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { heldBackActs } from './heldBackActs.ts';

useTestDatabase();

test('the owner is shown what a run does in the world, not how it keeps its own record', () => {
  const held = (tool: string, wouldHaveExecutedWith: object) => ({
    type: 'tool_rehearsal_mock',
    tool,
    wouldHaveExecutedWith,
  });
  const todo = { kind: 'todo', payload: { title: 'Call Mara' } };
  // This name must come back under `known` for the mail, which refers to the document only by its
  // mock id.
  const list = { kind: 'artifact', payload: { name: 'Open invoices' } };
  // By the id that the rehearsal gave it.
  const mail = { to: 'books@a.org', attach: ['mock-artifact'] };
  addRun({ status: 'completed' });
  getDb()
    .insert(runSteps)
    .values({
      id: 'step',
      runId: 'run',
      name: 'Work',
      type: 'action',
      eventLog: [
        held('output', todo),
        held('output', list),
        held('mcp_c_gmail_send', mail),
        held('summarize_output', { result: 'All done', headline: 'Done' }),
      ] as never,
    })
    .run();
  // Three entries for four events: the array length must match, so a listed `summarize_output`
  // would fail here. Further fields within an entry are allowed.
  expect(heldBackActs('run')).toMatchObject([
    { toolName: 'output', args: todo },
    { toolName: 'output', args: list },
    { toolName: 'mcp_c_gmail_send', args: mail, known: { names: { 'mock-artifact': 'Open invoices' } } },
  ]);
});
