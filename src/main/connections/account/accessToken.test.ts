/*
 * Exercises token renewal and the stored session together, with a loopback account service, a test
 * keychain and a recorder in place of the audit trail. A typical test stores a token pair, sets
 * `service.answer`, calls a refresh function and then looks at the tokens, requests or events that
 * result. The answer is not reset between tests, so a test that reaches the service has to set its
 * own.
 */
import { beforeEach, expect, test } from 'vitest';
import { type AuditEvent, getSqlite } from '#main/db/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { replaceAuditTrail } from '#tests/support/replaceAuditTrail.ts';
import { tokenExpiringIn, useAccountService, USER } from './accountService.fixture.ts';
import { ensureFreshAccessToken, refreshAccessToken } from './accessToken.ts';
import { getAuthCredential, getSignInStatus, signOut, storeTokens } from './session.ts';

useTestDatabase();
const service = useAccountService();
const events: AuditEvent[] = [];

beforeEach(() => {
  // Emptied in place, because the tests and `record` hold on to this one array.
  events.length = 0;
  const record = (_workspaceId: string, event: AuditEvent) => {
    events.push(event);
    return null;
  };
  const takeBack = [
    provide(keychain, testKeychain()),
    replaceAuditTrail({ auditStrict: record, auditLenient: record }),
  ];
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => takeBack.forEach((undo) => undo());
});

const renewed = { accessToken: tokenExpiringIn(900, 'renewed'), refreshToken: 'r2' };

test('a token is renewed only when it is about to expire or does not say', async () => {
  service.answer = () => ({ body: renewed });
  // The default margin is 90 seconds, so 300 seconds left is enough, while a margin of 600 forces
  // a renewal. In the loop, 60 seconds is too short and the second text has no payload to read an
  // expiry from. That makes three requests in all.
  const fresh = tokenExpiringIn(300);
  storeTokens(fresh, 'r1', USER);
  expect(await ensureFreshAccessToken()).toBe(fresh);
  expect(await ensureFreshAccessToken(600)).toBe(renewed.accessToken);
  for (const stale of [tokenExpiringIn(60), 'no token at all']) {
    storeTokens(stale, 'r1', USER);
    expect(await ensureFreshAccessToken()).toBe(renewed.accessToken);
  }
  expect(service.requests).toHaveLength(3);
  expect(service.requests[0]).toMatchObject({ path: '/auth/refresh', body: { refreshToken: 'r1' } });
  expect(getAuthCredential('refreshToken')).toBe('r2');
});

test('callers at the same time share one refresh', async () => {
  service.answer = () => ({ body: renewed });
  storeTokens('old', 'r1', USER);
  // The first call records its refresh before it returns its promise, so the other nine find the
  // same generation in flight and get that promise.
  const tokens = await Promise.all(Array.from({ length: 10 }, () => refreshAccessToken()));
  expect(new Set(tokens)).toEqual(new Set([renewed.accessToken]));
  expect(service.requests).toHaveLength(1);
});

test.each([
  { name: 'a failing service', answer: { status: 500 } },
  { name: 'an unreadable answer', answer: { body: 'not json' } },
])('$name keeps the session', async ({ answer }) => {
  // Status 500 ends in the branch that keeps the session, while the unreadable body arrives with
  // status 200 and fails in parsing. Either way the refresh gives null, and
  // `ensureFreshAccessToken` falls back to the stored `old`.
  service.answer = () => answer;
  storeTokens('old', 'r1', USER);
  expect(await refreshAccessToken()).toBeNull();
  expect(await ensureFreshAccessToken()).toBe('old');
  expect(getSignInStatus().tier).toBe('registered');
});

test('an owner whose data cannot be read is not taken for one who has signed out', () => {
  storeTokens('old', 'r1', USER);
  // With the table renamed, the query itself fails. That error has to reach the caller instead of
  // turning into an anonymous status.
  getSqlite().exec('ALTER TABLE credentials RENAME TO out_of_reach');
  expect(getSignInStatus).toThrow('credentials');
});

test('a rejected refresh token signs out, and the log says so', async () => {
  // The stored refresh token is still the one that was sent, so the 401 counts against the session
  // itself and not against a race with a newer token.
  service.answer = () => ({ status: 401 });
  storeTokens('old', 'r1', USER);
  expect(await ensureFreshAccessToken()).toBeNull();
  expect(getSignInStatus()).toMatchObject({ tier: 'anonymous', user: null });
  expect(events.map(({ action }) => action)).toEqual(['auth.login', 'auth.session_expired']);
  expect(events[1]?.reason).toBe('Refresh token rejected by the auth service (HTTP 401)');
});

test.each([
  {
    name: 'another owner signed in',
    meanwhile: () => storeTokens('hers', 'r-hers', { ...USER, id: 'u2' }),
    left: ['hers', 'r-hers'],
  },
  { name: 'the owner signed out', meanwhile: () => signOut(), left: [null, null] },
])('a refresh that ends after $name changes nothing', async ({ meanwhile, left }) => {
  storeTokens('old', 'r1', USER);
  // `meanwhile` runs inside the service's handler, after the request has left and before its
  // answer arrives. A success must not overwrite the new state, and a 401 must not sign out
  // whoever is there now. The session is stored anew after each round, since `meanwhile` has
  // replaced or ended it.
  for (const answer of [{ body: renewed }, { status: 401 }]) {
    service.answer = () => {
      meanwhile();
      return answer;
    };
    expect(await ensureFreshAccessToken()).toBeNull();
    expect([getAuthCredential('accessToken'), getAuthCredential('refreshToken')]).toEqual(left);
    storeTokens('old', 'r1', USER);
  }
});

test('a sign-in that cannot be stored whole is not stored at all', () => {
  const working = testKeychain();
  const encryptString = (text: string) => {
    // Fails only for text that holds the email address, so a token encrypted on its own would
    // still succeed. That would expose a sign-in written piece by piece.
    if (text.includes(USER.email)) throw new Error('The keychain was locked.');
    return working.encryptString(text);
  };
  const takeBack = provide(keychain, { ...working, encryptString });
  expect(() => storeTokens('new', 'r1', USER)).toThrow('The keychain was locked.');
  takeBack();
  // Reading goes through the same instance that did the encrypting, so null means that no token
  // was stored.
  provide(keychain, working);
  expect(getAuthCredential('accessToken')).toBeNull();
  expect(events).toEqual([]);
});
