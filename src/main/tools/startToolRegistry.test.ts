/*
 * Checks, on the shared registry, how long a tool's traces may be and which tools a read-only task
 * may use.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { toolTraceLimits } from '#main/contracts/models.ts';
import { isReadOnlyModeTool, startToolRegistry, toolRegistry, type ToolDefinition } from './index.ts';

/**
 * A fraction is cut down, 2.5 to 2. Zero and Infinity give no usable limit and fall back to 2000,
 * as does a tool that was never registered.
 */
const limits: Record<string, number> = { wide: 131_072, fraction: 2.5, zero: 0, endless: Infinity };
const definitions = Object.entries(limits).map(([name, maxTracePayloadChars]): ToolDefinition => ({
  name,
  description: '',
  inputSchema: {},
  execute: async () => null,
  maxTracePayloadChars,
}));
beforeAll(() => startToolRegistry(definitions));
// The registry outlives these tests, so the made-up tools are taken out again.
afterAll(() => definitions.forEach(({ name }) => toolRegistry.unregister(name)));

test.each([
  ['wide', 131_072],
  ['fraction', 2],
  ['zero', 2000],
  ['endless', 2000],
  ['missing', 2000],
])('traces keep of %s %i characters', (name, expected) => {
  expect(toolTraceLimits.getMaxTracePayloadCharsForTool(name)).toBe(expected);
});

test('a task that may change nothing reads, plans and asks', () => {
  // Starting a sub-agent counts as allowed, while running code and custom tools do not.
  const names = ['gmail_search', 'spawn_sub_agent', 'ask_user', 'run_code', 'custom_1'];
  expect(names.filter(isReadOnlyModeTool)).toEqual(['gmail_search', 'spawn_sub_agent', 'ask_user']);
});
