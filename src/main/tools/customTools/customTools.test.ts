/*
 * Checks the life of custom tools against a test database: running them by their dispatch name,
 * switching them off after repeated faults, running a loose snippet, and having a model propose a
 * new tool. Calls go through customDispatch, as an agent's would, and the outcome is read from the
 * stored row.
 */
import { expect, test } from 'vitest';
import { customTools, getDb, llmUsage } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { runCode } from '../code/runCode.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { customDispatch, customToolRegistry } from './CustomToolRegistry.ts';
import { generateCustomTool } from './generateCustomTool.ts';
import { createCustomTool, updateCustomTool } from './storedTools.ts';

useTestDatabase();
const { models } = useModelStandIns();

/**
 * The default code doubles net, and with a truthy fail it reads the undeclared x, which gives a
 * ReferenceError.
 */
const addTool = (code = 'return args.fail ? x : args.net * 2', workspaceId = 'w') =>
  createCustomTool(workspaceId, { name: 'Add Tax', description: 'Adds tax', inputSchema: {}, code }).id;
const call = (id: string, input: Record<string, unknown> = {}) =>
  customDispatch.execute(input, { ...toolContext(), toolCallName: `custom_${id}` });
const stored = () => getDb().select().from(customTools).get();

test('a tool works for its workspace only', async () => {
  const id = addTool();
  const foreign = addTool('return 2', 'other');
  expect(customToolRegistry.getToolsForWorkspace('w')).toEqual([
    { name: `custom_${id}`, description: 'Adds tax', inputSchema: {} },
  ]);
  expect(await call(id, { net: 5 })).toBe(10);
  await expect(call(foreign)).rejects.toThrow(`Custom tool not found: ${foreign}`);
});

test('three faults in a row switch a tool off, and a success between them starts the count anew', async () => {
  const id = addTool();
  // Each fault needs its own number, because a repeat of the last failing call with the same input
  // is not counted.
  const fail = (fault: number) => expect(call(id, { fail: fault })).rejects.toThrow(`'x' is not defined`);
  await fail(1);
  await fail(2);
  await call(id);
  expect(stored()).toMatchObject({ status: 'active', usageCount: 1, failureCount: 0, lastError: null });
  // Also when they run at the same time.
  await Promise.all([fail(3), fail(4), fail(5)]);
  // All three calls read the tool as active before any of them ended, so none is turned away as
  // disabled. The database then counts 1, 2, 3, and the third switches the tool off.
  expect(stored()).toMatchObject({
    status: 'disabled',
    failureCount: 3,
    lastError: `ReferenceError: 'x' is not defined`,
  });
  await expect(call(id)).rejects.toThrow('Custom tool is disabled: Add Tax');
  expect(customToolRegistry.getToolsForWorkspace('w')).toEqual([]);
  updateCustomTool('w', id, { status: 'active' });
  expect(stored()).toMatchObject({ status: 'active', failureCount: 0 });
});

test('a tool that turns calls away, or fails at the same one again, stays on', async () => {
  // A negative net throws a plain Error, which counts as a refusal. Without net the comparison is
  // false and toFixed fails with a TypeError, which counts once, as the next three calls are
  // identical.
  const id = addTool(`if (args.net < 0) throw new Error('net must be positive'); return args.net.toFixed(2)`);
  for (const net of [-1, -2, -3, -4]) await expect(call(id, { net })).rejects.toThrow('must be positive');
  for (let again = 0; again < 4; again++) await expect(call(id)).rejects.toThrow('TypeError');
  expect(stored()).toMatchObject({ status: 'active', failureCount: 1 });
});

test('a snippet answers its result or what went wrong', async () => {
  const run = (code: string) => runCode.execute({ code, args: { net: 5 } }, toolContext());
  expect(await run('return args.net + 1')).toMatchObject({ output: 6 });
  expect(await run('return x')).toMatchObject({ error: `ReferenceError: 'x' is not defined` });
});

/**
 * Runs the generator to its end, so the usage is recorded by the time the events are looked at.
 */
const generate = (intent: string) => Array.fromAsync(generateCustomTool({ intent, workspaceId: 'w' }));

test('a model turns a description into a tool for review, and its use is counted once', async () => {
  const proposal = {
    name: 'Add Sales Tax',
    description: 'Adds the tax to a net price',
    inputSchema: { type: 'object', properties: { net: { type: 'number', description: 'Net price' } } },
    code: 'return args.net * 1.19;',
    sampleArgs: { net: 100 },
  };
  // Sent in two pieces, the first of 50 characters. The events are then 0 characters, 50
  // characters, the full length and the finished tool.
  models.reply(JSON.stringify(proposal).slice(0, 50), JSON.stringify(proposal).slice(50));
  const events = await generate('Add 19 percent tax to a price');
  expect(events.at(-1)).toEqual({ type: 'ready', tool: proposal });
  expect(events[1]).toEqual({ type: 'generating', characters: 50 });
  expect(getDb().select().from(llmUsage).all()).toMatchObject([
    { usageType: 'custom_tool_generate', workspaceId: 'w', runId: null, sessionId: null },
  ]);

  models.reply('I cannot do that.');
  expect((await generate('Make me rich')).at(-1)).toMatchObject({ type: 'error' });
  // Neither the finished proposal nor the failed one may leave a stored tool.
  expect(getDb().select().from(customTools).all()).toEqual([]);
});
