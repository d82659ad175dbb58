/*
 * Checks managed sources against a local HTTP server that plays the account service and records
 * each requested path. The second test is one sequence: every step relies on the cached status and
 * the clock left by the step before.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { USER } from '../account/accountService.fixture.ts';
import { storeTokens } from '../account/session.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { isPlatformManagedSource, managedSourceProblem, resolveManagedSource } from './managedSources.ts';
import {
  ensureManagedHigherGovConfigWarm as warm,
  refreshManagedHigherGovConfig,
} from './managedSwitches.ts';

useTestBridge();

const SOURCE = [RFP_APIS_MCP_ID, 'highergov.api'] as const;
const problem = () => managedSourceProblem(...SOURCE);

test('without an online service no source is managed', () => {
  vi.stubEnv('TAVRIN_MANAGED_HIGHERGOV', '1');
  expect([isPlatformManagedSource(...SOURCE), problem()]).toEqual([false, 'managed_disabled']);
});

test("a source follows the service's last answer, which is asked for sparingly", async () => {
  let answer = { status: 503, enabled: true as unknown };
  const asked: unknown[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    response.writeHead(answer.status).end(JSON.stringify(answer));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    vi.useRealTimers();
    server.close().closeAllConnections();
  });
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv('TAVRIN_AUTH_URL', base);
  const minutesLater = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);

  vi.stubEnv('TAVRIN_DISABLE_MANAGED_HIGHERGOV', '1');
  // The switch set to off decides alone, so no request goes out.
  await warm();
  expect([problem(), asked]).toEqual(['managed_disabled', []]);
  vi.stubEnv('TAVRIN_DISABLE_MANAGED_HIGHERGOV', '');
  await warm();
  // Falls within the 30 seconds after the failed try, so it sends nothing and one request is
  // recorded.
  await warm();
  expect([problem(), asked]).toEqual(['status_unreachable', ['/highergov/status']]);

  answer.status = 200;
  minutesLater(1);
  // Starts the retry, which the next call joins because no answer is cached yet. That makes two
  // requests in all, not three.
  void warm();
  await warm();
  expect([problem(), asked.length]).toEqual(['signed_out', 2]);
  storeTokens('token', 'refresh', USER);
  // A failed refresh keeps the earlier `enabled`, so the source still resolves.
  answer.status = 500;
  await refreshManagedHigherGovConfig();
  expect(resolveManagedSource(...SOURCE)).toMatchObject({ token: 'token', endpoint: `${base}/highergov` });

  // A success is needed here: after a failure, the later `warm` would wait for its request instead
  // of refreshing in the background.
  answer.status = 200;
  await refreshManagedHigherGovConfig();
  answer = { status: 200, enabled: 'true' };
  // Eleven minutes exceed the ten-minute lifetime, so the old answer holds until the new one
  // arrives. The string 'true' is not the boolean and counts as off.
  minutesLater(11);
  await warm();
  expect(problem()).toBeNull();
  await vi.waitFor(() => expect(problem()).toBe('managed_disabled'), 10_000);
});
