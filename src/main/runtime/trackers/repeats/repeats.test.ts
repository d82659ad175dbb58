/*
 * Pins down how repeats are recognised: by the shape of an error, by the words of a query and by
 * how often either comes back. The trackers are driven directly, without a turn, so a scope is
 * just a string here.
 */
import { expect, test } from 'vitest';
import { deriveQueryClass } from './deriveQueryClass.ts';
import { RedundancyTracker } from './RedundancyTracker.ts';
import { normalizeErrorMessage, RepairTracker } from './RepairTracker.ts';

// The last row shows the lower limits: a lone digit and a hex word of seven characters stay as
// they are.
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

test('a call is given up once it fails the same way three times in a row', () => {
  // One tracker serves the whole test, so each expectation builds on the counts left by those
  // before it.
  const tracker = new RepairTracker();
  const fail = (message: string, input: object = { id: 1 }, tool = 'read', scope = 'turn') => {
    const { count, shouldBail } = tracker.recordFailure(scope, tool, message, input);
    return `${count}${shouldBail ? '!' : ''}`;
  };
  // Other items of a list are other calls, however alike their failures are.
  expect([fail('No 10'), fail('No 11', { id: 2 }), fail('No 12', { id: 3 }), fail('No 13')]).toEqual([
    '1',
    '1',
    '1',
    '2',
  ]);
  // "No 14" is the third after "No 10" and "No 13", while "Offline" has another key and starts
  // again at 1.
  expect([fail('No 14'), fail('Offline'), fail('No 15', { id: 1 }, 'send')]).toEqual(['3!', '1', '1']);
  expect(fail('Offline', { id: 1 }, 'read', 'other')).toBe('1');
  tracker.recordSuccess('turn', 'read');
  // Success forgets only "read"; "send" goes on from 1 to 2.
  expect([fail('Offline'), fail('No 16', { id: 1 }, 'send')]).toEqual(['1', '2']);
  tracker.clearScope('turn');
  expect(fail('No 17', { id: 1 }, 'send')).toBe('1');
});

// Words are sorted and single, so word order doesn't matter; a blank `q` gives way to `keywords`.
test.each([
  [{ query: 'Road paving, ROAD bids!' }, 'bids paving road'],
  [{ q: ' ', keywords: 'the bids on paving of a road' }, 'bids paving road'],
  [{ query: 'straße 2024' }, '2024 straße'],
  [{ query: 'is it on' }, undefined],
  [{ path: '/bids' }, undefined],
  ['road bids', undefined],
])('%o searches for "%s"', (input, queryClass) => expect(deriveQueryClass('search', input)).toBe(queryClass));

// Each suggestion comes once, at the third and fifth call by default; a limit of 1 answers the
// second call.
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

// All 25 calls share the class "bids", but their inputs differ by page.
test('the pages of one long list are searches of their own', () => {
  const tracker = new RedundancyTracker();
  const pages = Array.from({ length: 25 }, (_, page) => tracker.record('search', { query: 'bids', page }));
  expect(pages.filter(Boolean)).toEqual([]);
});
