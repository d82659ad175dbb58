/*
 * Checks how a sourced claim's value reads as text, as a trend and as table columns. The cases lay
 * their payload over a base claim with an empty snapshot, so a null value ends as the dash. The
 * expected texts need US English as the default locale, since the formatter is given none.
 */
import { expect, test } from 'vitest';
import type { ComputedValuePayload } from '../schemas/sourcedClaim.ts';
import { computeDelta, formatTable, formatValue } from './claimValue.ts';

const claim = (payload: Partial<ComputedValuePayload>) => ({
  textSnapshot: '',
  computedValuePayload: { sourceType: 'duckdb', sourceId: 'orders', ...payload },
});

test.each([
  [1234.5, { kind: 'currency', currency: 'EUR' }, '€1,235'],
  [1234.5, { kind: 'currency', precision: 2 }, '$1,234.50'],
  [1234.5, { kind: 'currency', currency: 'euros' }, '1,235 euros'],
  [0.253, { kind: 'percent' }, '25.3%'],
  ['n/a', { kind: 'number' }, 'n/a'],
  [0, { kind: 'number' }, '0'],
  [null, { kind: 'number' }, '—'],
])('%s as %o reads %s', (lastValue, format, text) => {
  expect(formatValue(claim({ lastValue, format }))).toBe(text);
});

// The change is divided by the absolute prior value, so -50 against -100 gives 50 / 100 = 0.5, up.
// A prior of 0 gives no trend.
test.each([
  [110, 100, false, { pct: 0.1, dir: 'up', good: false }],
  [-50, -100, undefined, { pct: 0.5, dir: 'up', good: true }],
  [100, 100, true, { pct: 0, dir: 'flat', good: true }],
  [5, 0, true, undefined],
])('the trend of %d against %d', (lastValue, priorValue, higherIsBetter, trend) => {
  expect(computeDelta(claim({ lastValue, priorValue, comparison: { higherIsBetter } }))).toEqual(trend);
});

const sales = [
  { year: 2025, total: 4293, average: 12.5 },
  { year: 2026, total: 99250, average: 13 },
];
// Expected texts go column by column. The 12.5 gives its whole column two decimals, so 13 reads
// $13.00, while total has no fractions and keeps none. Without named columns, the format applies
// only when a single column holds numbers.
test.each<[object[], ComputedValuePayload['format'], string[][]]>([
  [
    sales,
    { kind: 'currency', columns: ['total', 'average'] },
    [
      ['2025', '2026'],
      ['$4,293', '$99,250'],
      ['$12.50', '$13.00'],
    ],
  ],
  [
    sales,
    { kind: 'currency' },
    [
      ['2025', '2026'],
      ['4293', '99250'],
      ['12.5', '13'],
    ],
  ],
  [
    [
      { name: 'Ann', total: 4293 },
      { name: null, total: null },
    ],
    { kind: 'currency' },
    [
      ['Ann', '—'],
      ['$4,293', '—'],
    ],
  ],
  [[], { kind: 'currency' }, []],
])('of the table %j, %o is for the columns that hold such numbers', (lastValue, format, texts) => {
  const payload = claim({ lastValue, format }).computedValuePayload;
  expect(formatTable(payload).map((column) => column.texts)).toEqual(texts);
});
