/*
 * Takes `orgFetch` through four situations in one test: signed out, refused twice, stopped by
 * `assertCurrent`, and unable to connect. The order matters, because the later steps use the
 * session stored after the first.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { tokenExpiringIn, useAccountService, USER } from './accountService.fixture.ts';
import { orgFetch } from './orgFetch.ts';
import { storeTokens } from './session.ts';

useTestDatabase();
const service = useAccountService();
beforeEach(() => void provide(keychain, testKeychain()));

test('a request is repeated once with a new token, and not sent when nobody is signed in', async () => {
  expect(await orgFetch('/arm', { method: 'POST', body: {} })).toBeNull();
  // An hour left is well beyond the 90-second margin, so only the 401 can set off the refresh.
  const [old, renewed] = [tokenExpiringIn(3600, 'old'), tokenExpiringIn(3600, 'new')];
  storeTokens(old, 'refresh', USER);
  // The refresh succeeds but the organization refuses both tokens, so the second 401 must come
  // back instead of leading to a third attempt.
  service.answer = ({ path }) =>
    path === '/auth/refresh'
      ? { body: { accessToken: renewed, refreshToken: 'next' } }
      : { status: 401, body: { error: 'Sign in again.' } };
  const refused = await orgFetch('/arm', { method: 'POST', body: { a: 1 } });
  expect(refused?.status).toBe(401);
  const sent = service.requests.filter(({ path }) => path === '/v1/org/arm');
  expect(sent.map(({ authorization }) => authorization)).toEqual([`Bearer ${old}`, `Bearer ${renewed}`]);

  // Thrown by the first check, ahead of the `try`, so the message arrives unwrapped.
  const assertCurrent = () => {
    throw new Error('Another account');
  };
  await expect(orgFetch('/arm', { assertCurrent })).rejects.toThrow('Another account');
  // `fetch` rejects for this port, which leads to the `ServiceError`; the stored token needs no
  // refresh first.
  vi.stubEnv('TAVRIN_AUTH_URL', 'http://127.0.0.1:1');
  await expect(orgFetch('/arm')).rejects.toThrow("Can't reach Tavrin.");
});
