import { expect, test } from 'vitest';
import { deriveQueryClass } from './deriveQueryClass.ts';
import { RedundancyTracker } from './RedundancyTracker.ts';
import { normalizeErrorMessage, RepairTracker } from './RepairTracker.ts';

test.each([
  ["Error: Missing field 'name' in row 1234", "missing field '<str>' in row <num>"],
  ['ValidationError: "a b" is not a   date', '"<str>" is not a date'],
  [
    'No order 0af31bc9d2 at https://shop.example/x?y=1 in /var/data/a-b.csv',
    'no order <id> at <url> in <path>',
  ],
  ['Row 7 of abcdef1 failed', 'row 7 of abcdef1 failed'],
])('"%s" is the same failure as every "%s"', (message, shape) =>
  expect(normalizeErrorMessage(message)).toBe(shape),
);

test('a tool is given up once it fails the same way three times in a row', () => {
  const tracker = new RepairTracker();
  const fail = (message: string, tool = 'send', scope = 'turn') => {
    const { count, shouldBail } = tracker.recordFailure(scope, tool, message);
    return `${count}${shouldBail ? '!' : ''}`;
  };
  expect([
    fail('Row 10 is bad'),
    fail('Row 11 is bad'),
    fail('Offline', 'read'),
    fail('Row 12 is bad'),
  ]).toEqual(['1', '2', '1', '3!']);
  expect([fail('Row 13 is bad'), fail('Offline'), fail('Offline'), fail('Offline', 'send', 'other')]).toEqual(
    ['4!', '1', '2', '1'],
  );
  tracker.recordSuccess('turn', 'send');
  expect(fail('Offline')).toBe('1');
  tracker.clearScope('turn');
  expect(fail('Offline', 'read')).toBe('1');
});

test.each([
  [{ query: 'Road paving, ROAD bids!' }, 'bids paving road'],
  [{ q: ' ', keywords: 'the bids on paving of a road' }, 'bids paving road'],
  [{ query: 'straße 2024' }, '2024 straße'],
  [{ query: 'is it on' }, undefined],
  [{ path: '/bids' }, undefined],
  ['road bids', undefined],
])('%o searches for "%s"', (input, queryClass) => expect(deriveQueryClass('search', input)).toBe(queryClass));

test.each([
  [{ query: 'road bids' }, {}, '- - try_different_source - stop -'],
  [{ query: 'road paving bids ohio' }, {}, '- - narrow - stop -'],
  [{ query: 'road bids' }, { recommendAt: 1, stopAt: 2 }, '- try_different_source stop - - -'],
  [{ id: 7 }, {}, '- - - - - -'],
])('repeating %o (%o) is answered with "%s"', (input, options, suggestions) => {
  const tracker = new RedundancyTracker(options);
  const given = Array.from({ length: 6 }, () => tracker.record('search', input)?.suggestion ?? '-');
  expect(given.join(' ')).toBe(suggestions);
});
