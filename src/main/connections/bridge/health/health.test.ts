import { eq } from 'drizzle-orm';
import { afterEach, expect, test, vi } from 'vitest';
import { connectionHealthWatcher } from '#main/contracts/authoringHealth.ts';
import { provide } from '#main/contracts/service.ts';
import { connectionLogs, connections, getDb, timestamp } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { storeConnectionCredential, TOKENS_KEY } from '../../vault/connectionCredentials.ts';
import { localServer, serverPrograms, useTestBridge } from '../bridge.fixture.ts';
import { getConnectionCallStats, pruneConnectionLogs } from '../callLog.ts';
import { addConnection } from '../connectionRows.fixture.ts';
import { CALL_LOG_RETENTION_MS, RESTORE_AT_ONCE, SERVICE_PROBE_INTERVAL_MS } from '../limits.ts';
import { isServiceFailure, recordServiceFailure } from './serviceDegradation.ts';

const t = useTestBridge();
const unreachable: ConnectionConfig = { transport: 'http', url: 'http://127.0.0.1:9/mcp', headers: {} };
const builtin = (integrationId: string): ConnectionConfig => ({ transport: 'builtin', integrationId });

const row = (id: string) => getDb().select().from(connections).where(eq(connections.id, id)).get();

afterEach(() => vi.useRealTimers());

test('what was connected comes back after a start, a few at a time; a failure says why', async () => {
  const config = builtin('memory');
  vi.stubEnv('TAVRIN_USER_DATA', t.folder);
  for (let i = 0; i < 8; i++) addConnection(`c${i}`, config, { status: 'connected' });
  addConnection('off', config);
  addConnection('revoked', config, { status: 'connected', revoked: 1 });
  addConnection('unknown', builtin('gone'), { status: 'connected' });
  let most = 0;
  const begin = t.state.connectPromises.set.bind(t.state.connectPromises);
  t.state.connectPromises.set = (id, attempt) => {
    begin(id, attempt);
    most = Math.max(most, t.state.connectPromises.size);
    return t.state.connectPromises;
  };

  addConnection('changed', builtin('gone'), { status: 'connected' });
  const restored = t.bridge.restoreConnections();
  // Both still wait for their turn.
  getDb().delete(connections).where(eq(connections.id, 'c6')).run();
  getDb().update(connections).set({ config }).where(eq(connections.id, 'changed')).run();
  await restored;
  expect(most).toBe(RESTORE_AT_ONCE);
  const up = ['c0', 'c1', 'c2', 'c3', 'c4', 'c5', 'c7', 'changed'];
  expect([...t.state.clients.keys()].toSorted()).toEqual(up);
  expect(row('c7')).toMatchObject({ status: 'connected', toolCount: 9 });
  expect(row('off')?.status).toBe('disconnected');
  expect(row('unknown')).toMatchObject({ status: 'error', lastErrorCode: 'unknown_integration' });
});

test('quitting ends a restore without marking anything as failed', async () => {
  for (const id of ['a', 'b'])
    addConnection(id, localServer([serverPrograms.memory]), { status: 'connected' });
  const restored = t.bridge.restoreConnections();
  await vi.waitUntil(() => t.state.connectingIds.size > 0);
  await t.bridge.disconnectAll();
  await restored;
  expect([row('a')?.status, row('b')?.status]).toEqual(['connected', 'connected']);
  expect(t.state.clients.size).toBe(0);
});

test('orphans are tried less and less often, but not what only the owner can start', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  addConnection('http', unreachable, { status: 'error' });
  addConnection('new program', localServer([serverPrograms.memory]), { status: 'error' });
  addConnection('mail', builtin('google-workspace'), { status: 'error' });
  addConnection('left', { transport: 'remote', url: 'http://127.0.0.1:9/' }, { status: 'needs_reauth' });

  await t.bridge.runOrphanRecovery();
  expect(row('mail')?.status).toBe('needs_reauth');
  expect([...t.state.lastReconnectAttempt.keys()]).toEqual(['http']);

  const failures = () => t.state.failureCounts.get('http');
  vi.setSystemTime(Date.now() + 59_000);
  await t.bridge.runOrphanRecovery();
  expect(failures()).toBe(1);
  vi.setSystemTime(Date.now() + 1000);
  await t.bridge.runOrphanRecovery();
  expect(failures()).toBe(2);

  // After a month without a network it is still tried.
  t.state.failureCounts.set('http', 4000);
  vi.setSystemTime(Date.now() + 86_400_000);
  await t.bridge.runOrphanRecovery();
  expect(failures()).toBe(4001);

  t.state.failureCounts.clear();
  t.state.lastReconnectAttempt.clear();
  getDb()
    .update(connections)
    .set({ config: builtin('memory') })
    .where(eq(connections.id, 'http'))
    .run();
  vi.stubEnv('TAVRIN_USER_DATA', t.folder);
  await t.bridge.runOrphanRecovery();
  expect(row('http')).toMatchObject({ status: 'connected', toolCount: 9, lastErrorCode: null });
});

test('a local program that the owner has let run comes back after a start without a network', async () => {
  const config = localServer([serverPrograms.memory]);
  addConnection('c', config);
  await t.bridge.connect('c', config);
  await t.bridge.disconnect('c');
  t.bridge.setConnectionError('c', new Error('getaddrinfo ENOTFOUND registry'));
  await t.bridge.runOrphanRecovery();
  expect(row('c')?.status).toBe('connected');
});

test('what its owner connected again is brought back when it fails later', async () => {
  vi.stubEnv('TAVRIN_USER_DATA', t.folder);
  addConnection('c', builtin('memory'), { status: 'error' });
  t.state.failureCounts.set('c', Infinity);
  await t.bridge.connect('c', builtin('memory'));
  await t.bridge.disconnect('c');
  t.bridge.setConnectionError('c', new Error('connect ECONNREFUSED'));
  await t.bridge.runOrphanRecovery();
  expect(row('c')?.status).toBe('connected');
});

test('a service that keeps failing is withheld until a harmless call succeeds', async () => {
  const config = localServer([serverPrograms.filesystem, t.folder]);
  addConnection('f', config, { status: 'connected' });
  await t.bridge.connect('f', config);
  for (let i = 0; i < 3; i++) recordServiceFailure(t.state, 'f', new Error('fetch failed'));
  expect(t.bridge.isServiceDegraded('f')).toBe(true);
  expect(row('f')).toMatchObject({ status: 'connected', lastErrorMessage: 'fetch failed' });

  t.state.lastServiceProbe.set('f', Date.now());
  await t.bridge.probeServiceAvailability();
  expect(t.bridge.isServiceDegraded('f')).toBe(true);
  t.state.lastServiceProbe.set('f', Date.now() - SERVICE_PROBE_INTERVAL_MS);
  await t.bridge.probeServiceAvailability();
  expect(t.bridge.isServiceDegraded('f')).toBe(false);
  expect(row('f')?.lastErrorMessage).toBeNull();
  expect(getConnectionCallStats('f').totalCalls).toBe(0);
});

test('a service that no harmless call can reach is asked again by the next real one', async () => {
  vi.stubEnv('TAVRIN_USER_DATA', t.folder);
  addConnection('m', builtin('memory'), { status: 'connected' });
  await t.bridge.connect('m', builtin('memory'));
  for (const tool of t.state.toolCache.get('m') ?? []) tool.annotations = {};
  for (let i = 0; i < 3; i++) recordServiceFailure(t.state, 'm', new Error('fetch failed'));
  await t.bridge.probeServiceAvailability();
  expect(t.bridge.isServiceDegraded('m')).toBe(true);
  t.state.lastServiceProbe.set('m', Date.now() - SERVICE_PROBE_INTERVAL_MS);
  await t.bridge.probeServiceAvailability();
  expect([t.bridge.isServiceDegraded('m'), t.bridge.isServiceAway('m')]).toEqual([false, false]);
});

test.each([
  [new Error('MCP error -32001: Request timed out'), true],
  ['Upstream answered with status 503', true],
  ['Gateway Timeout', true],
  ['TimeoutError: waiting for the button "Pay": timeout 5000 ms exceeded', false],
  ['No invoice 500 found', false],
])('%s tells of a service that is away: %s', (failure, isAway) => {
  expect(isServiceFailure(failure)).toBe(isAway);
});

test('a failed connect is recorded, and authoring sessions hear of it once', () => {
  const notifyConnectionHealthFlip = vi.fn(async () => {});
  const takeBack = provide(connectionHealthWatcher, { notifyConnectionHealthFlip });
  addConnection('c', unreachable, { status: 'connected' });
  t.bridge.setConnectionError('c', new Error('connect ECONNREFUSED'));
  t.bridge.setConnectionError('c', new Error('x'), 'Enter a new key.', 'auth_expired');
  takeBack();
  expect(notifyConnectionHealthFlip.mock.calls).toEqual([[{ connectionId: 'c', healthy: false }]]);
  expect(row('c')).toMatchObject({
    status: 'error',
    lastErrorCode: 'auth_expired',
    lastErrorMessage: 'Enter a new key.',
  });
});

test.each([
  { name: 'a time-out', command: 'silent', attempts: 3 },
  { name: 'a missing command', command: 'missing', attempts: 1 },
])('$name is tried $attempts times', async ({ command, attempts }) => {
  addConnection('c', unreachable);
  const config = command === 'missing' ? { ...localServer([]), command: 'no-such-program' } : unreachable;
  const connect = vi.spyOn(t.state.connectPromises, 'set');
  const result = await t.bridge.retryConnect('c', config, {
    maxAttempts: 3,
    interactive: false,
    backoffMs: 1,
  });
  expect(result).toMatchObject({ restored: false, lastError: expect.any(Error) });
  expect(connect).toHaveBeenCalledTimes(attempts);
});

test.each([
  { expiresInMin: 2, delay: 30_000 },
  { expiresInMin: 60, delay: 55 * 60_000 },
])('a token that expires in $expiresInMin minutes is renewed after $delay ms', ({ expiresInMin, delay }) => {
  vi.useFakeTimers();
  const timer = vi.spyOn(globalThis, 'setTimeout');
  const expiry = Date.now() + expiresInMin * 60_000;
  storeConnectionCredential('c', TOKENS_KEY, JSON.stringify({ access_token: 'a', expires_at: expiry }));
  t.bridge.scheduleTokenRefresh('c');
  expect(timer).toHaveBeenLastCalledWith(expect.any(Function), delay);
  t.bridge.clearTokenRefresh('c');
  expect(vi.getTimerCount()).toBe(0);
});

test('old calls are dropped from the log', async () => {
  addConnection('c', unreachable);
  const now = Date.now();
  for (const [id, at] of [
    ['old', now - CALL_LOG_RETENTION_MS - 1000],
    ['new', now],
  ] as const) {
    getDb()
      .insert(connectionLogs)
      .values({ id, connectionId: 'c', timestamp: timestamp(at) })
      .run();
  }
  await pruneConnectionLogs(now);
  expect(getDb().select({ id: connectionLogs.id }).from(connectionLogs).all()).toEqual([{ id: 'new' }]);
});
