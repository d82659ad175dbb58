/*
 * Checks searchWeb by what it answers and by the requests that reach the services. The first two
 * tests search with a key of the owner's: one looks at the body that is sent, the other runs
 * through the ways a search can fail and expects a sentence each time. The last one takes the key
 * away and follows a search through the account, with local services that give their answers in a
 * fixed order.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { storeAuthCredential } from '#main/connections/account/session.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { startWebService } from '#tests/support/webService.ts';
import { isWebSearchAvailable, searchWeb } from './searchWeb.ts';

useTestDatabase();
const web = useWebStandIn();

test('the service is asked only what it accepts', async () => {
  expect(await searchWeb(' ')).toEqual({ error: 'Search query cannot be empty' });
  for (const maxResults of [0, 2.5, Number.NaN, 1000]) {
    expect(await searchWeb('signs', { maxResults, includeDomains: [] })).toHaveProperty('results');
  }
  // 0 is raised to 1, 2.5 is cut to 2, NaN falls back to 5 and 1000 is held at 20. The blank query
  // sent nothing, and the empty list of domains left no field behind.
  expect(web.search.requests).toEqual(
    [1, 2, 5, 20].map((count) => ({ query: 'signs', max_results: count, include_answer: false })),
  );
});

test.each<[string, () => unknown, RegExp]>([
  ['a wrong key', () => vi.stubEnv('TAVILY_API_KEY', 'tvly-old'), /^Tavily API key is invalid or expired/],
  ['a key of two lines', () => vi.stubEnv('TAVILY_API_KEY', 'tvly\nold'), /^Tavily API key is invalid/],
  ['no key', () => vi.stubEnv('TAVILY_API_KEY', ''), /^No Tavily API key configured/],
  ['a spent plan', () => web.search.failNext(432), /^Tavily rate limit or quota exceeded/],
  [
    'a broken service',
    () => web.search.failNext(500),
    /^Web search failed: HTTP 500: Internal Server Error$/,
  ],
  [
    'no network',
    () => vi.stubEnv('TAVILY_BASE_URL', 'http://127.0.0.1:1'),
    /^Web search failed: the network/,
  ],
])('%s is answered with a sentence', async (_, arrange, error) => {
  arrange();
  expect(await searchWeb('signs')).toMatchObject({ error: expect.stringMatching(error) as string });
});

test('without a key the account searches, while its service offers that and the owner is signed in', async () => {
  const found = {
    results: [{ url: 'https://a.example/', rawContent: 'All of it', publishedDate: '2026-01-02' }],
  };
  // Used up one by one by the three searches below; questions about the status do not touch them.
  const answers = [{ body: found }, { status: 429 }, { status: 500, body: 'down' }];
  const account = await startWebService(({ path }) =>
    path === '/tavily/status' ? { body: { enabled: true } } : answers.shift()!,
  );
  const switchedOff = await startWebService(() => ({ body: { enabled: false } }));
  onTestFinished(provide(keychain, testKeychain()));
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('TAVILY_API_KEY', '');
  vi.stubEnv('TAVRIN_PROXY_URL', account.url);
  expect(await isWebSearchAvailable()).toBe(false);
  // Shaped like a JWT, with only the expiry in its middle part: 2 ** 32 seconds, which is in the
  // year 2106.
  const accessToken = `e30.${Buffer.from(JSON.stringify({ exp: 2 ** 32 })).toString('base64url')}.x`;
  storeAuthCredential('accessToken', accessToken);
  expect(await isWebSearchAvailable()).toBe(true);

  expect(await searchWeb('signs', { maxResults: 1000 })).toEqual({
    results: [
      { title: '', url: 'https://a.example/', snippet: '', content: 'All of it', publishedAt: '2026-01-02' },
    ],
  });
  // Just one request came before the search, though availability had been asked twice. The 1000
  // was cut to 20 and then to 10.
  expect(account.requests.slice(1)).toEqual([
    {
      path: '/tavily/search',
      authorization: `Bearer ${accessToken}`,
      body: { query: 'signs', maxResults: 10 },
    },
  ]);
  expect(await searchWeb('signs')).toEqual({
    error: expect.stringContaining('unavailable right now') as string,
  });
  // The quotes belong to the JSON body, which is repeated as it came.
  expect(await searchWeb('signs')).toEqual({ error: 'Managed web search failed (HTTP 500): "down".' });

  // The answer must follow the service now named, not the one that said yes before.
  vi.stubEnv('TAVRIN_PROXY_URL', switchedOff.url);
  expect(await isWebSearchAvailable()).toBe(false);
});
