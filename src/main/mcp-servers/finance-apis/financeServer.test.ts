import { afterAll, beforeAll, expect, test } from 'vitest';
import { startFinnhubStandIn } from '#tests/support/standIns/finnhubStandIn.ts';
import { startProgram, type Program } from '../common/serverProgram.fixture.ts';

let finnhub: Awaited<ReturnType<typeof startFinnhubStandIn>>;
let server: Program;

beforeAll(async () => {
  finnhub = await startFinnhubStandIn();
  server = await startProgram('finance-apis', finnhub.env);
});
afterAll(async () => {
  await server.client.close();
  finnhub.stop();
});

const withKey = (apiKey: string) => ({ sources: [{ id: 'finance.api', credentials: { apiKey } }] });
async function read(tool: string, input: object): Promise<unknown> {
  // The input is spread last, so a test can replace the default `sources`.
  const { text, isError } = await server.call(tool, { ...withKey('good-key'), ...input });
  if (isError) throw new Error(text);
  return JSON.parse(text);
}

test('a quote has its price, also for a fund without a profile', async () => {
  expect(await read('get_stock_quote', { symbol: ' aapl' })).toMatchObject({
    current: 200,
    previousClose: 198,
    name: 'Apple Inc',
    currency: 'USD',
  });
  // `sources: undefined` overwrites the default, so the key is found in the flat `credentials`,
  // the second place where the server looks.
  const flat = { sources: undefined, sourceId: 'finance.api', credentials: { apiKey: 'good-key' } };
  expect(await read('get_stock_quote', { symbol: 'VOO', ...flat })).toMatchObject({
    current: 520,
    name: null,
  });
});

test('ratings are those of the newest period, and a refused price target is asked for once', async () => {
  for (const symbol of ['AAPL', 'MSFT']) {
    expect(await read('get_analyst_ratings', { symbol })).toMatchObject({
      analystCount: 40,
      consensus: 'Buy',
      targetMean: null,
    });
  }
  // Two symbols give one request because the first refusal is remembered for the key. The count
  // covers the requests of earlier tests too.
  expect(finnhub.requests.filter(({ path }) => path === '/stock/price-target')).toHaveLength(1);
  expect(await read('get_analyst_ratings', { symbol: 'VOO' })).toMatchObject({ consensus: 'none' });
});

test('news is cut at the hour asked for, though the service knows only days', async () => {
  // 29.9 hours ago falls on an earlier UTC day. The service is told that day, and the hour is
  // applied by the server afterwards.
  const from = new Date(Date.now() - 29.9 * 3_600_000).toISOString();
  expect(await read('get_company_news', { symbol: 'AAPL', from })).toMatchObject({
    articles: [{ id: '20002' }],
  });
});

test.each([
  ['no key', { symbol: 'AAPL' }, undefined, 'Add your Finnhub API key in Settings > Credentials.'],
  ['a wrong key', { symbol: 'AAPL', ...withKey('wrong-key') }, undefined, 'does not accept the API key'],
  ['a key with a line break', { symbol: 'AAPL', ...withKey('odd-\nkey') }, undefined, 'could not be reached'],
  ['an unknown ticker', { symbol: 'NOPE', ...withKey('good-key') }, undefined, 'no price for NOPE'],
  ['a listing abroad', { symbol: 'SAP.DE', ...withKey('good-key') }, undefined, 'US listings only'],
  ['an outage', { symbol: 'AAPL', ...withKey('good-key') }, { status: 503, body: '<html>' }, 'HTTP 503'],
  ['too many calls', { symbol: 'AAPL', ...withKey('good-key') }, { status: 429 }, 'Try again in a minute'],
  [
    'a page in place of data',
    { symbol: 'AAPL', ...withKey('good-key') },
    { body: '<html>' },
    'not understood',
  ],
])('%s is an error that shows no key, never a price', async (_, input, failure, sentence) => {
  if (failure) finnhub.failNext(failure);
  const { text, isError } = await server.call('get_stock_quote', input);
  expect({ text, isError }).toEqual({ text: expect.stringContaining(sentence), isError: true });
  // The prefix is enough to look for, so the odd key is noticed even if a message broke off at its
  // line break.
  expect(text).not.toMatch(/(good|wrong|odd)-/);
});
