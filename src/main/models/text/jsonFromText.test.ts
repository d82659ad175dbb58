/*
 * Pins how JSON is read out of a model's answer, whether it comes whole, between prose, in a code
 * fence or cut off, when only list elements known to be complete are kept.
 */
import { expect, test } from 'vitest';
import { closeTruncatedJson, extractJsonBlock, modelJsonText, parseJsonLenient } from './jsonFromText.ts';

// The text [[1],[2 is cut after [1] and closed with one ], so the 2 is lost. An object cut off
// outside a list has no such place to cut and gives null.
test.each([
  { text: '{"a":1}', value: { a: 1 } },
  { text: 'Here it is: {"a":"}"} I hope it helps {', value: { a: '}' } },
  { text: 'Sure!\n```json\n{"a":["x\\"]"]}\n```', value: { a: ['x"]'] } },
  {
    text: '{"total":3,"list":[{"n":1},{"n":2},{"n":',
    value: { total: 3, list: [{ n: 1 }, { n: 2 }] },
    cut: true,
  },
  { text: 'List: [1, 2, 3', value: [1, 2], cut: true },
  { text: '[[1],[2', value: [[1]], cut: true },
  { text: '{"list":["a, b", "c', value: { list: ['a, b'] }, cut: true },
  { text: '{"a":1,"b":"half', value: null },
  { text: 'I cannot do that.', value: null },
  { text: '', value: null },
])('reads $text', ({ text, value, cut = false }) => {
  expect(parseJsonLenient(text)).toEqual({ value, salvaged: cut });
});

test('a text without brackets holds no JSON', () => {
  expect([extractJsonBlock('12'), closeTruncatedJson('12')]).toEqual([null, null]);
});

test.each([
  ['```json\n{"a":1}\n```', '{"a":1}'],
  [' ```\n[1]```\n', '[1]'],
  ['{"a":1}', '{"a":1}'],
  ['Text\n```\ncode\n```', 'Text\n```\ncode\n```'],
])('takes the fence off %j', (answer, text) => {
  expect(modelJsonText(answer)).toBe(text);
});
