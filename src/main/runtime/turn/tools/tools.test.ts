/*
 * Checks what a model gets to read after a tool call, and how its arguments are read before one.
 * The truncation tests build answers over the limit and parse or match what is left; the others
 * compare coerced arguments and the message for a call that is given up. Sizes are measured
 * against MAX_TOOL_RESULT_CHARS, so the long samples have to stay above it.
 */
import { expect, test } from 'vitest';
import { MAX_TOOL_RESULT_CHARS } from '../../limits.ts';
import { bailErrorMessage } from './bailErrorMessage.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';
import { smartTruncateToolResult, truncateJsonArray } from './smartTruncateToolResult.ts';

/**
 * One record with a one-digit id is 26 characters of JSON, and 1000 of them make a list of 30,781.
 */
const records = (count: number) => Array.from({ length: count }, (_, id) => ({ id, name: `Record ${id}` }));

test('a long list ends between two records and says how many there were', () => {
  const cut = JSON.parse(smartTruncateToolResult(JSON.stringify(records(1000)))) as unknown[];
  expect(cut.at(-1)).toEqual({ _truncated: true, _totalItems: 1000 });
  // The last element is the marker, so one fewer than the length are records.
  expect(cut.slice(0, -1)).toEqual(records(cut.length - 1));
  // As many records as the cut list has elements is one more than it shows. That one more must
  // overflow the budget, which is the limit less 60 characters kept for the marker; otherwise the
  // cut came too early.
  const oneMore = JSON.stringify(records(cut.length)).length;
  expect(oneMore).toBeGreaterThan(MAX_TOOL_RESULT_CHARS - 60);

  // In an object the marker's keys stand beside its own, and the shorter list stays whole.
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
  // Without a line end to stop at, the cut falls exactly on the limit and the note comes on top of
  // it.
  expect(smartTruncateToolResult(`${exact}x`)).toBe(exact + note);
  expect(smartTruncateToolResult(`${exact}x`, { preserveFull: true })).toBe(`${exact}x`);
  // A text inside JSON is not cut below 500 characters, which is still over 100, so the JSON
  // itself is cut as text. The 4 extra characters are its brackets and quotes.
  expect(truncateJsonArray([exact], 100)).toBe(
    `${JSON.stringify([exact]).slice(0, 100)}... [truncated, original was ${exact.length + 4} chars]`,
  );
});

test('of an answer only its longest part is shortened, wherever it stands, and the model is told how to read on', () => {
  // Keeps the arguments of every readOn call, to compare what was left out with what was shown.
  const rests: [string, number?][] = [];
  const readOn = (...rest: [string, number?]) => {
    rests.push(rest);
    return 'Read on with x.';
  };
  const cut = (answer: unknown) =>
    smartTruncateToolResult(typeof answer === 'string' ? answer : JSON.stringify(answer), { readOn });

  const books = { sum: 7, QueryResponse: { Invoice: records(1000), Memo: records(3) }, next: null };
  const { QueryResponse, ...beside } = JSON.parse(cut(books)) as typeof books;
  const shown = QueryResponse.Invoice.length;
  expect(QueryResponse).toEqual({ Invoice: records(shown), Memo: records(3) });
  // The note names the innermost key, Invoice, though the markers stand at the top of the answer.
  expect(beside).toEqual({
    sum: 7,
    next: null,
    _truncated: true,
    _totalItems: 1000,
    _rest: `Invoice: the first ${shown} of 1000. Read on with x.`,
  });
  expect(rests).toEqual([
    [
      records(1000)
        .slice(shown)
        .map((one) => JSON.stringify(one))
        .join('\n'),
      shown,
    ],
  ]);

  // Each line is 18 characters but 21 in JSON, where quotes and line ends are escaped, so cutting
  // by plain length would leave it too long.
  const page = `${'A line of "text".\n'.repeat(60)}\n`.repeat(30);
  const [, ...others] = records(4);
  // Takes two passes: the first element alone is over the budget, so the list is cut to that one,
  // and then its page is shortened.
  const answer = JSON.parse(cut({ pages: [{ page, id: 'p' }, ...others], total: 4 })) as object;
  expect(answer).toMatchObject({ pages: [{ id: 'p' }], total: 4, _totalItems: 4 });
  const text = cut(page);
  expect(text).toMatch(/"text"\.\n\.\.\. \[truncated, original was 32430 chars\] Read on with x\.$/);
  // What is shown and what is handed to readOn must cover the page between them; the note
  // outweighs the trimmed line ends.
  expect(text.length + rests.at(-1)![0].length).toBeGreaterThan(page.length);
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

// An expected null means that the input stays as it is and no coercion is reported. When both
// spellings of a name are given, neither is renamed.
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
    { filter: '{"a":1}', tags: '["x"]', any: '[1]', dryRun: 'true', rank: '5' },
    { filter: { a: 1 }, tags: ['x'], any: [1], dryRun: true, rank: 5 },
  ],
  [{ filter: '[1]', tags: '{}', any: 'null', dryRun: 'True', rank: '1e3', maxResults: '1e3' }, null],
  [{ unknown: '{"a":1}' }, null],
])('the arguments %j become %j', (input, expected) => {
  const { value, coercions } = coerceToolArgs(input, schema);
  expect(value).toEqual(expected ?? input);
  if (!expected) expect(coercions).toEqual([]);
});

test('a call that is given up says what to do instead', () => {
  const failed = { toolName: 'search', attempts: 3, lastError: 'no route' };
  const opening =
    "This call of 'search' has failed 3 times in a row and is not made again with the same arguments; with others the tool still works. Last error: no route.";
  expect(bailErrorMessage({ ...failed, bailGuidance: ' Ask the owner. ' })).toBe(`${opening} Ask the owner.`);
  // Blank guidance counts as none, and a call without a declared effect then gets the same advice
  // as an external read.
  expect(bailErrorMessage({ ...failed, bailGuidance: ' ' })).toBe(
    bailErrorMessage({ ...failed, sideEffects: 'external_read' }),
  );
  expect(bailErrorMessage({ ...failed, sideEffects: 'internal_read' })).not.toBe(bailErrorMessage(failed));
});
