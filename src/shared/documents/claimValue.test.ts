import { expect, test } from 'vitest';
import type { ComputedValuePayload } from '../schemas/sourcedClaim.ts';
import { computeDelta, formatValue } from './claimValue.ts';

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

test.each([
  [110, 100, false, { pct: 0.1, dir: 'up', good: false }],
  [-50, -100, undefined, { pct: 0.5, dir: 'up', good: true }],
  [100, 100, true, { pct: 0, dir: 'flat', good: true }],
  [5, 0, true, undefined],
])('the trend of %d against %d', (lastValue, priorValue, higherIsBetter, trend) => {
  expect(computeDelta(claim({ lastValue, priorValue, comparison: { higherIsBetter } }))).toEqual(trend);
});
