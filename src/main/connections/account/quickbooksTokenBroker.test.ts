/*
 * Sends real HTTP requests to a running broker and checks its answers, with a fake account service
 * behind the token proxy. The fake keeps what it receives in service.requests and answers through
 * service.answer, so a test can tell whether a request got past the broker. A broker that a test
 * started is stopped afterwards. The last test calls the token proxy directly, without a broker.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { tokenExpiringIn, useAccountService, USER } from './accountService.fixture.ts';
import { quickbooksBroker, stopQuickbooksTokenBroker } from './quickbooksTokenBroker.ts';
import { storeTokens } from './session.ts';
import { callTokenProxy } from './tokenProxy.ts';

useTestDatabase();
const service = useAccountService();
beforeEach(() => void provide(keychain, testKeychain()));
afterEach(stopQuickbooksTokenBroker);

test('the QuickBooks server has its token renewed, and nobody else has anything', async () => {
  const { url, token } = await quickbooksBroker.ensureQuickbooksTokenBroker();
  expect(await quickbooksBroker.ensureQuickbooksTokenBroker()).toEqual({ url, token });
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/qbo\/refresh$/);
  expect(token).toMatch(/^[0-9a-f]{64}$/);
  const call = async (body: string, { method = 'POST', secret = token, path = '' } = {}) => {
    const headers = { 'X-Tavrin-Broker-Token': secret };
    const response = await fetch(url + path, { method, headers, ...(method === 'POST' && { body }) });
    return [response.status, await response.text()];
  };
  const good = '{"refresh_token":"r","provider":"google"}';

  expect(await call('', { method: 'GET' })).toEqual([404, '{"error":"not found"}']);
  // An x is no hex digit, so the secret surely differs, while its length stays 64 and the
  // comparison goes on to the bytes.
  expect(await call(good, { secret: token.replace(/^./, 'x') })).toEqual([403, '{"error":"forbidden"}']);
  expect(await call('r')).toEqual([400, '{"error":"invalid json"}']);
  // 20,000 characters exceed the 16,384 bytes that are read.
  expect((await call(JSON.stringify({ refresh_token: 'r'.repeat(20_000) })))[0]).toBe(400);
  expect(await call('{}')).toEqual([400, '{"error":"refresh_token required"}']);
  expect(await call(good)).toEqual([401, '{"error":"not signed in to Tavrin"}']);
  // Signing in is the last hurdle: until here nothing has reached the account service.
  expect(service.requests).toEqual([]);

  const accessToken = tokenExpiringIn(3600);
  storeTokens(accessToken, 'session', USER);
  service.answer = () => ({ status: 410, body: '{"error": "gone"}' });
  // The query is cut off before the path is compared. The caller's provider, google, is replaced
  // by quickbooks, and the service's status and text come back unchanged.
  expect(await call(good, { path: '?x=1' })).toEqual([410, '{"error": "gone"}']);
  expect(service.requests).toEqual([
    {
      path: '/refresh',
      body: { provider: 'quickbooks', refresh_token: 'r' },
      authorization: `Bearer ${accessToken}`,
    },
  ]);
  // Nothing is expected to listen on port 1, so the fetch rejects and the broker turns that into a
  // 502.
  vi.stubEnv('TAVRIN_AUTH_PROXY_URL', 'http://127.0.0.1:1');
  expect(await call(good)).toEqual([502, '{"error":"broker error"}']);
});

test('an account token that the service no longer takes is renewed, and the request repeated', async () => {
  const [old, renewed] = [tokenExpiringIn(3600, 'old'), tokenExpiringIn(3600, 'new')];
  storeTokens(old, 'session', USER);
  // The old token gets a 401 although it has not expired, so the renewal is prompted by the answer
  // and not by the expiry time.
  service.answer = ({ path, authorization }) => {
    if (path === '/auth/refresh') return { body: { accessToken: renewed, refreshToken: 'next' } };
    return authorization === `Bearer ${renewed}` ? { body: { access_token: 'qb' } } : { status: 401 };
  };
  const answer = await callTokenProxy('/refresh', { provider: 'quickbooks', refresh_token: 'r' });
  expect(await answer?.json()).toEqual({ access_token: 'qb' });
});
