/*
 * Checks how much of a stored tool input can be read back, whole or cut short, and how the end of
 * one JSON value is found.
 */
import { expect, test } from 'vitest';
import { jsonValueEnd, normalizeToolUseInput } from './recoverShortenedInput.ts';

const note = (missing: string) => ({
  _historyNote: `Shortened for history: ${missing} not shown. The original call had them.`,
});
const marker = '... [truncated, 5000 chars total]';

// A number that touches the cut, like `12` here, is dropped, since digits may be missing. The
// `__proto__` row uses `JSON.parse` because a literal would set the prototype.
test.each([
  [{ a: 1 }, { a: 1 }],
  ['{"a":1}', { a: 1 }],
  [[1], {}],
  ['[1]', {}],
  ['text', {}],
  [7, {}],
  [null, {}],
  [
    `{"to":"ann@example.com","list":[1,{"x":"}"}],"body":"Dear Ann, ${marker}`,
    { to: 'ann@example.com', list: [1, { x: '}' }], ...note('"body" and any later fields are') },
  ],
  [`{"a":true,"count":12${marker}`, { a: true, ...note('"count" and any later fields are') }],
  [`{"a":true,"na${marker}`, { a: true, ...note('later fields are') }],
  [`{"a":true,"name"${marker}`, { a: true, ...note('"name" and any later fields are') }],
  [`{"a":true,${marker}`, { a: true, ...note('later fields are') }],
  [
    `{"__proto__":{"x":1},"b":"${marker}`,
    Object.assign(JSON.parse('{"__proto__":{"x":1}}'), note('"b" and any later fields are')),
  ],
])('%j is read as far as it goes', (stored, input) => {
  expect(normalizeToolUseInput(stored)).toEqual(input);
});

// The end is the index after the value: `12,` gives 2, but `12` gives -1 without a delimiter.
test.each([
  ['"a\\"b",1', 6],
  ['"open', -1],
  ['{"a":["}"]},1', 11],
  ['[1,2', -1],
  ['12,', 2],
  ['12', -1],
])('the value at the start of %s ends at %i', (text, end) => {
  expect(jsonValueEnd(text, 0)).toBe(end);
});
