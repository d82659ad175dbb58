/*
 * Checks the two cost functions, the thinking parameters and the catalog lookups against the real
 * catalog, so a change of price or model there can fail these tests. Only the logger is replaced,
 * to count warnings.
 */
import { expect, test, vi } from 'vitest';
import {
  cheapestSelectableModel,
  longContextMultipliers,
  MODEL_CATALOG,
  modelCacheMinChars,
  modelIds,
  pricesOutdatedSince,
  selectableChatModels,
  tokenPrice,
} from '#shared/schemas/modelCatalog.ts';
import { anthropicThinkingParams } from './anthropicThinkingParams.ts';
import { computeCost } from './computeCost.ts';
import { computeCost as computeReportCost } from './costReport.ts';

/**
 * Hoisted because vi.mock moves above the imports, and computeCost.ts creates its logger as soon
 * as it is loaded.
 */
const { warn } = vi.hoisted(() => ({ warn: vi.fn<(fields: object, message: string) => void>() }));
vi.mock('#main/log/index.ts', () => ({ createLogger: () => ({ warn }) }));

const M = 1_000_000;

// The long prompt rows straddle a limit of 272,000 input tokens. Up to it, gpt-6-sol costs 2
// dollars per million in and 10 out; one token more doubles the input rate and makes the output
// 15, for the whole call. A cached token counts towards the limit as well. Without a rate for
// cache writes, the plain input rate applies: 2.5 for the million written, plus 1.25 for the
// million read.
test.each([
  { what: 'cache rates', call: ['claude-sonnet-4-6', 1000, 500, 2000, 10_000], usd: 0.021 },
  { what: 'the longest plain prompt', call: ['gpt-6-sol', 272_000, M], usd: 0.544 + 10 },
  { what: 'one token more', call: ['gpt-6-sol', 272_001, M], usd: 1.088_004 + 15 },
  { what: 'one cached token more', call: ['gpt-6-sol', 272_000, 0, 0, 1], usd: 1.088_000_4 },
  { what: 'no rate for cache writes', call: ['gpt-4o', 0, 0, M, M], usd: 2.5 + 1.25 },
  { what: 'an unknown model', call: ['gpt-1', M, M], usd: 18 },
] as { what: string; call: Parameters<typeof computeCost>; usd: number }[])(
  'prices $what',
  ({ call, usd }) => {
    expect(computeCost(...call)).toBeCloseTo(usd, 9);
  },
);

test('an unknown model is warned about once, and costs less in reports on generation', () => {
  // The table above has already set off a warning for gpt-1. Models warned about are remembered
  // for as long as the module lives, so this test also needs a name that no earlier call has used.
  warn.mockClear();
  for (let call = 0; call < 3; call++) computeCost('gpt-2', 1, 1);
  expect(warn.mock.calls.map(([, message]) => message)).toEqual([
    expect.stringMatching(/^No catalog price for model — cost is a 3\.0\/15\.0 estimate\./),
  ]);
  // The report has an estimate of its own, 1 + 4 dollars against 3 + 15. It also ignores the long
  // prompt rates, so a million tokens each way on gpt-6-sol stay at 2 + 10.
  expect(computeReportCost('gpt-2', M, M)).toBe(5);
  expect(computeReportCost('gpt-6-sol', M, M)).toBe(12);
});

test('the catalog keeps what stored choices name', () => {
  expect(modelIds({ provider: 'google' })).toEqual([
    'gemini-3.8-flash',
    'gemini-3.1-pro-preview',
    'gemini-2.5-flash',
    'gemini-2.5-pro',
  ]);
  expect(modelIds({ provider: 'openai', byok: true })).toEqual([
    'gpt-4o',
    'gpt-4o-mini',
    'gpt-6-sol',
    'gpt-6-luna',
    'gpt-5.6-sol',
    'gpt-5.6-terra',
    'gpt-5.6-luna',
  ]);
  expect(modelIds({ managed: true, byok: false })).toEqual(['accounts/fireworks/models/glm-5p3']);
  expect(new Set(MODEL_CATALOG.map(({ id }) => id)).size).toBe(MODEL_CATALOG.length);
  expect(selectableChatModels().filter(({ price }) => !price)).toEqual([]);
});

test('lookups answer for models that the catalog lacks', () => {
  expect(cheapestSelectableModel('openai')?.id).toBe('gpt-6-luna');
  expect(cheapestSelectableModel('fireworks')).toBeUndefined();
  expect(modelCacheMinChars('gpt-1')).toBe(8192);
  expect(longContextMultipliers(undefined, M)).toEqual({ input: 1, output: 1 });
  expect(() => tokenPrice('whisper-1')).toThrow('model-catalog: no token price for "whisper-1"');
});

// An undefined type or effort means that the field is left out of the request. The budgets sit on
// both sides of the two thresholds, 4000 and 16,000.
test.each([
  ['claude-sonnet-5', null, 'disabled', 'low'],
  ['claude-sonnet-5', 3999, 'adaptive', 'low'],
  ['claude-sonnet-5', 4000, 'adaptive', 'medium'],
  ['claude-sonnet-5', 15_999, 'adaptive', 'medium'],
  ['claude-sonnet-5', 16_000, 'adaptive', 'high'],
  ['claude-sonnet-4-6', null, undefined, 'low'],
  ['claude-haiku-4-5', null, undefined, undefined],
  ['claude-haiku-4-5', 4000, 'enabled', undefined],
])('%s with a budget of %s thinks: %s, with effort %s', (model, budget, type, effort) => {
  const { thinking, output_config } = anthropicThinkingParams(model, budget);
  expect([thinking?.type, output_config?.effort]).toEqual([type, effort]);
});

test('prices are told to be old from the day after the first of them may have changed', () => {
  const ends = selectableChatModels().map(({ price }) => price?.holdsUntil ?? '');
  // Sorting as text puts dates written year first in order of time.
  const [first = ''] = ends.sort();
  expect(pricesOutdatedSince(first)).toBeNull();
  expect(pricesOutdatedSince('9999-01-01')).toBe(first);
});
