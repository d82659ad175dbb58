/*
 * Checks the tools that reshape records through `call`, as an agent would reach them, and
 * `repairNearJson` directly, with a strict `JSON.parse` as the judge of its output.
 */
import { expect, test } from 'vitest';
import { call } from './records.fixture.ts';
import { repairNearJson } from './repairNearJson.ts';

test.each([
  ['merge_records', 'late'],
  ['merge_records_v2', 'early'],
])('%s reads its sources by slot and keeps the %s record of a key', async (tool, kept) => {
  const input = {
    source10: [{ id: 0, v: 'late' }, { id: '0' }],
    source2: [{ id: '' }, { id: 0, v: 'early' }, ['list']],
    source3: { id: 5 },
  };
  // Slot 2 precedes slot 10, so the order is numeric, and `source3` is not counted because it is
  // no list. Number 0 and text "0" are different keys. Five records less one duplicate leave four,
  // those without a usable key last.
  expect(await call(tool, { ...input, dedupBy: 'id' })).toEqual({
    results: [{ id: 0, v: kept }, { id: '0' }, { id: '' }, ['list']],
    sourceCount: 2,
    totalCount: 5,
    dedupedCount: 1,
  });
  expect((await call(tool, input)).results).toEqual([...input.source2, ...input.source10]);
});

test.each<[unknown, unknown, boolean]>([
  ['null', null, true],
  ['See ```sh\nls\n``` and ```JSON\n{"a":1}\n``` or {b}', { a: 1 }, true],
  ['Take [1, 2] of {these}', [1, 2], true],
  ['Found {"ids": [1]} today', { ids: [1] }, true],
  ['} nothing {', '} nothing {', false],
  [[{ type: 'text', text: '[3]' }], [3], true],
  [[{ type: 'text', text: 'Done' }], 'Done', false],
  [[{ text: 4 }], [{ text: 4 }], false],
  [{ text: '[3]' }, { text: '[3]' }, false],
])('normalize_json reads %j', async (source, value, parsed) => {
  expect(await call('normalize_json', { source })).toEqual({ value, parsed });
});

// The quote after `no` stays inside its string, because the comma behind it leads to `twice`,
// which starts no JSON value.
test.each<[string, unknown]>([
  ['{“a”: “the "b" one”, "c": [1, 2, ], }', { a: 'the "b" one', c: [1, 2] }],
  ['{"a": "one\ntwo\u0001, ]"}', { a: 'one\ntwo\u0001, ]' }],
  ['["He said "no", twice", "“kept” \\"", 3]', ['He said "no", twice', '“kept” "', 3]],
])('%j is repaired', (text, value) => {
  expect(JSON.parse(repairNearJson(text))).toEqual(value);
});
