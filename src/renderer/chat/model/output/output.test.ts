/*
 * Checks how a tool's raw result becomes something an owner can read, from unwrapping to the
 * single table cell. Most cases run through tables of input and expected value, so a new rule
 * mostly needs one more row. The three small builders make content blocks and records whose values
 * hardly matter, which leaves the member names and their number to decide the outcome. The last
 * test builds a whole trace state and reads sources and citations from it.
 */
import { describe, expect, it } from 'vitest';
import { initialTraceState } from '../activity/activityState.ts';
import { extractCitationsFromTrace, extractSourceCitations } from './citations.ts';
import { extractStructuredResult, resolveDisplayableOutput } from './displayableOutput.ts';
import { extractSqlQuery, formatCellValue, formatSimpleInput, isNumericColumn } from './formatCellValue.ts';
import { extractSearchHits } from './searchHits.ts';
import { unwrapToolOutput } from './unwrapToolOutput.ts';

const block = (text: string) => ({ type: 'text', text });
/**
 * Every value is a number, so no member can pass for rows and only the count decides.
 */
const members = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`k${i}`, i]));
const rows = (...keys: string[][]) => keys.map((names) => Object.fromEntries(names.map((name) => [name, 1])));

describe('the best way to show a result', () => {
  // In "rows that differ late" half of the first row's two members is 1, which rows two to five
  // reach. The sixth shares none but is not looked at, since only five rows are tested. The cut
  // preview no longer parses as JSON and therefore counts as words, while "[1,2]" parses and is
  // left to the raw form.
  it.each<[string, unknown, unknown]>([
    ['JSON in a content block', [block('{"a":1}')], { kind: 'key-value', entries: [{ key: 'a', value: 1 }] }],
    ['words in a content block', [block(' Sent. ')], { kind: 'prose', text: 'Sent.' }],
    [
      'a preview that was cut',
      { __truncated: true, preview: '{"a": 1, …' },
      { kind: 'prose', text: '{"a": 1, …' },
    ],
    [
      'rows that differ late',
      rows(['a', 'b'], ['a'], ['b'], ['a'], ['a'], ['z']),
      { kind: 'table', rows: rows(['a', 'b'], ['a'], ['b'], ['a'], ['a'], ['z']) },
    ],
    [
      'rows under a member',
      { note: 'x', open_invoices: rows(['a'], ['a']) },
      { kind: 'table', title: 'Open invoices', rows: rows(['a'], ['a']) },
    ],
    [
      'hits before rows',
      { results: [{ title: 'A', url: 'u' }] },
      { kind: 'table', title: 'Results', rows: [{ '#': 1, Title: 'A', URL: 'u', Summary: '—' }] },
    ],
    ['a number', 4, null],
    ['a JSON text', '[1,2]', null],
    ['nothing', null, null],
  ])('%s', (_, result, expected) => expect(resolveDisplayableOutput(result)).toEqual(expected));

  it('lists up to 20 members', () => {
    expect(extractStructuredResult(members(20))?.kind).toBe('key-value');
    expect(extractStructuredResult(members(21))).toBeNull();
    // One shared member of three is under the half, 1.5, so the list is no table.
    expect(extractStructuredResult(rows(['a', 'b', 'c'], ['a']))).toBeNull();
  });

  it('takes the first of several content blocks', () => {
    // The first block wins and "note" is dropped; its JSON is a list of one, which is unwrapped
    // too. A longer list without blocks stays whole.
    expect(unwrapToolOutput([block('[{"a":1}]'), block('note')])).toEqual({ a: 1 });
    expect(unwrapToolOutput([1, 2])).toEqual([1, 2]);
  });
});

// A text hit keeps only the first line of its content. Entries that are not records are skipped,
// but a record without known members still counts; its undefined fields equal {} under toEqual.
it.each([
  [
    'Detailed Results:\n\nTitle: Price list\nURL: https://a.example/x\nContent: First line\nsecond line',
    [{ title: 'Price list', url: 'https://a.example/x', snippet: 'First line' }],
  ],
  ['title: A\ntitle: B', [{ title: 'A' }, { title: 'B' }]],
  ['No labels here', null],
  [{ results: [{ x: 1 }, 'skipped'] }, [{}]],
  [{ hits: null, results: [{ title: 'A', content: 'c' }] }, [{ title: 'A', snippet: 'c' }]],
])('reads search hits: %#', (result, hits) => expect(extractSearchHits(result)).toEqual(hits));

// "coffees" contains "fees" but not as a word of its own, so it is no money. Grouping needs a
// whole number of at least 1000. In the last case the opening {"a":" takes 6 characters, which
// leaves 94 of the 100.
it.each([
  [1234, 'visits', '1,234'],
  [1234, 'unitPrice', '$1,234.00'],
  [1234, 'coffees', '1,234'],
  [1234.5, 'visits', '1234.5'],
  [999.5, 'amount', '999.5'],
  [null, 'x', '—'],
  ['x'.repeat(201), 'x', `${'x'.repeat(200)}…`],
  [{ a: 'x'.repeat(200) }, 'x', `{"a":"${'x'.repeat(94)}…`],
])('writes a cell: %#', (value, key, text) => expect(formatCellValue(value, key)).toBe(text));

// Null passes as simple although its typeof is "object"; three members or a nested list do not.
it.each([
  [{ dueDate: null, paid: true }, 'Due Date: null, Paid: true'],
  [{ a: 1, b: 2, c: 3 }, null],
  [{ a: [1] }, null],
  [{}, null],
  ['text', null],
])('writes a small input in one line: %j', (input, line) => expect(formatSimpleInput(input)).toBe(line));

it('finds queries and columns of numbers', () => {
  expect([{ query: ' select 1 ' }, { query: ' ' }, { query: 1 }, ['query']].map(extractSqlQuery)).toEqual([
    'select 1',
    null,
    null,
    null,
  ]);
  // Only the first 10 of these 12 rows are sampled: 5 numbers are just half and fail, 6 pass.
  const column = (numbers: number) => Array.from({ length: 12 }, (_, i) => ({ a: i < numbers ? i : 'x' }));
  expect([5, 6].map((numbers) => isNumericColumn(column(numbers), 'a'))).toEqual([false, true]);
  expect(isNumericColumn([], 'a')).toBe(false);
});

it('gathers what an answer rests on, each document once', () => {
  const opened = {
    tool: 'get_entity',
    status: 'done' as const,
    result: { entityType: 'artifact', name: 'Prices' },
  };
  const task = { ...opened, result: { entityType: 'todo', name: 'Plan' } };
  const citation = { index: 1, metric: 'm', tool: 't' };
  const state = {
    ...initialTraceState,
    contextItems: [
      { kind: 'artifact', name: 'Prices', activation: 'smart' as const, score: 0.5 },
      { kind: 'memory', name: 'Fact', activation: 'smart' as const },
    ],
    toolCalls: [
      opened,
      task,
      { ...opened, result: { entityType: 'artifact', name: 'Plan' } },
      { ...opened, input: { forEditing: true }, result: { entityType: 'artifact', name: 'Letter' } },
      { tool: 'cite_sources', status: 'done' as const, result: { citations: [citation] } },
    ],
  };
  // Context items are added first, so "Prices" keeps its score although the agent opened it as
  // well. "Letter" was read for editing and is left out.
  expect(extractSourceCitations(state)).toEqual([
    { name: 'Prices', kind: 'artifact', activation: 'smart', score: 0.5 },
    { name: 'Plan', kind: 'artifact', activation: 'always' },
  ]);
  expect(extractCitationsFromTrace(state)).toEqual([citation]);
});
