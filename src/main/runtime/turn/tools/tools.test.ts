import { expect, test } from 'vitest';
import { MAX_TOOL_RESULT_CHARS } from '../../limits.ts';
import { bailErrorMessage } from './bailErrorMessage.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';
import { smartTruncateToolResult, truncateJsonArray } from './smartTruncateToolResult.ts';

const records = (count: number) => Array.from({ length: count }, (_, id) => ({ id, name: `Record ${id}` }));

test('a long list ends between two records and says how many there were', () => {
  const cut = JSON.parse(smartTruncateToolResult(JSON.stringify(records(1000)))) as unknown[];
  expect(cut.at(-1)).toEqual({ _truncated: true, _totalItems: 1000 });
  expect(cut.slice(0, -1)).toEqual(records(cut.length - 1));
  const oneMore = JSON.stringify(records(cut.length)).length;
  expect(oneMore).toBeGreaterThan(MAX_TOOL_RESULT_CHARS - 60);

  const { small, long, _totalItems } = JSON.parse(
    smartTruncateToolResult(JSON.stringify({ small: records(2), long: records(1000) })),
  ) as Record<string, unknown>;
  expect([small, _totalItems]).toEqual([records(2), 1000]);
  expect((long as unknown[]).length).toBeGreaterThan(300);
});

test('other results are cut as text', () => {
  const exact = 'x'.repeat(MAX_TOOL_RESULT_CHARS);
  expect(smartTruncateToolResult(exact)).toBe(exact);
  const note = `... [truncated, original was ${exact.length + 1} chars]`;
  expect(smartTruncateToolResult(`${exact}x`)).toBe(exact + note);
  expect(smartTruncateToolResult(`${exact}x`, { preserveFull: true })).toBe(`${exact}x`);
  expect(truncateJsonArray([exact], 100)).toBe(
    `${JSON.stringify([exact]).slice(0, 100)}... [truncated, original was ${exact.length + 4} chars]`,
  );
  const object = JSON.stringify({ text: exact });
  expect(smartTruncateToolResult(object)).toContain(`original was ${object.length} chars`);
});

const schema = {
  properties: {
    maxResults: { type: 'number' },
    start_date: { type: 'string' },
    filter: { type: ['null', 'object'] },
    tags: { type: 'array' },
    dryRun: { type: 'boolean' },
    rank: { type: 'integer' },
    any: {},
  },
};

test.each([
  [
    { max_results: ' 5 ', startDate: 'today' },
    { maxResults: 5, start_date: 'today' },
  ],
  [
    { max_results: 1, maxResults: 2 },
    { max_results: 1, maxResults: 2 },
  ],
  [
    { filter: '{"a":1}', tags: '["x"]', any: '[1]', dryRun: 'true' },
    { filter: { a: 1 }, tags: ['x'], any: [1], dryRun: true },
  ],
  [{ filter: '[1]', tags: '{}', any: 'null', dryRun: 'True', rank: '5', maxResults: '1e3' }, null],
  [{ unknown: '{"a":1}' }, null],
])('the arguments %j become %j', (input, expected) => {
  const { value, coercions } = coerceToolArgs(input, schema);
  expect(value).toEqual(expected ?? input);
  if (!expected) expect(coercions).toEqual([]);
});

test('a tool that is given up says what to do instead', () => {
  const failed = { toolName: 'search', attempts: 3, lastError: 'no route' };
  const opening =
    "Tool 'search' was disabled for this run after 3 consecutive failures with the same shape. Last error: no route.";
  expect(bailErrorMessage({ ...failed, bailGuidance: ' Ask the owner. ' })).toBe(`${opening} Ask the owner.`);
  expect(bailErrorMessage({ ...failed, bailGuidance: ' ' })).toBe(
    bailErrorMessage({ ...failed, sideEffects: 'external_read' }),
  );
  expect(bailErrorMessage({ ...failed, sideEffects: 'internal_read' })).not.toBe(bailErrorMessage(failed));
});
