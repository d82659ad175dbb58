/*
 * Puts a WebhookServer under real HTTP calls and checks the status, the recorded events and the
 * started runs. Setup leaves two hooks, a playbook, a running executor and a server in shared
 * variables, and `call` signs and sends to that server. The limits run on two clocks, so a test
 * fakes just the one it needs and leaves real the timers that the network needs.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, playbooks } from '#main/db/index.ts';
import type { DomainEvent } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { addPlaybook } from '../../preparation/preparation.fixture.ts';
import { readRun } from '../../runs.ts';
import { HookExecutor } from '../hooks/HookExecutor.ts';
import { addHook, recordEvents, recordStartedRuns } from '../triggers.fixture.ts';
import { newWebhookSecret, readWebhookSecret, signBody } from './webhookSecret.ts';
import { SIGNATURE_HEADER, WebhookServer } from './WebhookServer.ts';

useTestDatabase();

let server: WebhookServer;
let events: DomainEvent[];
/**
 * In plain text, as a caller holds it; the hook's row has the encrypted form.
 */
let secret: string;
let started: string[];

// The keychain comes first because making a secret already encrypts with it. Cleanups run in
// reverse, so the server stops before the executor.
beforeEach(async () => {
  onTestFinished(provide(keychain, testKeychain()));
  const webhookSecret = newWebhookSecret();
  secret = readWebhookSecret(webhookSecret);
  addHook({ id: 'hook', type: 'webhook', webhookSecret });
  // Has a secret too, so a 404 for it can't come from a missing one.
  addHook({ id: 'schedule', webhookSecret });
  events = recordEvents();
  addPlaybook();
  started = recordStartedRuns();
  const executor = new HookExecutor();
  onTestFinished(executor.start());
  server = new WebhookServer(0, executor);
  onTestFinished(await server.start());
});

async function call(
  body: string | Buffer<ArrayBuffer>,
  { key = secret, id = 'hook', method = 'POST' } = {},
): Promise<number> {
  // A string is signed as its UTF-8 bytes, which are what fetch sends. GET leaves the body out,
  // since fetch throws on one.
  const response = await fetch(server.addressOf(id)!.url, {
    method,
    headers: { [SIGNATURE_HEADER]: `sha256=${signBody(key, Buffer.from(body))}` },
    ...(method === 'POST' && { body }),
  });
  await response.text();
  return response.status;
}

it('announces a signed call with its body', async () => {
  expect(secret).toMatch(/^[0-9a-f]{64}$/);
  expect(await call('{"order": "№ 7"}')).toBe(202);
  expect(events).toEqual([{ type: 'webhook.received', hookId: 'hook', body: '{"order": "№ 7"}' }]);
});

it('refuses every other call and announces nothing', async () => {
  expect(await call('{}', { key: 'f'.repeat(64) })).toBe(401);
  expect(await call('{}', { id: 'schedule' })).toBe(404);
  // No valid percent escape: decoding it as it stands would throw.
  expect(await call('{}', { id: '%zz' })).toBe(404);
  expect(await call('', { method: 'GET' })).toBe(405);
  getDb().update(hooks).set({ active: false }).run();
  expect(await call('{}')).toBe(404);
  expect(events).toEqual([]);
});

it('takes a body of one mebibyte and no byte more', async () => {
  expect(await call('x'.repeat(1_048_576))).toBe(202);
  expect(await call('x'.repeat(1_048_577))).toBe(413);
  expect(events).toHaveLength(1);
});

it('takes ten calls of a hook a minute, whatever strangers send', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  // Twelve exceed the limit of ten, so the 202 that follows shows that badly signed calls use up
  // nothing.
  for (let i = 0; i < 12; i++) expect(await call('{}', { key: 'stranger' })).toBe(401);
  expect(await call('{}')).toBe(202);
  for (let i = 0; i < 9; i++) await call('{}');
  // A new body, so this 429 comes from the ten calls before it and not from a repetition.
  expect(await call('{"new": 1}')).toBe(429);
  vi.advanceTimersByTime(60_000);
  expect(await call('{"new": 1}')).toBe(202);
});

it('starts a run for each different body, and tells every caller for whom it starts none', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const inTurn = [await call('A'), await call('B'), await call('A'), await call('C')];
  expect(inTurn).toEqual([202, 202, 429, 202]);
  // Five runs fit while the clock stands still. A, B and C took three, the repeated A none, so two
  // of these four get through; which two is open, hence the sorting.
  const atOnce = await Promise.all(['D', 'E', 'F', 'G'].map((body) => call(body)));
  expect(atOnce.toSorted((a, b) => a - b)).toEqual([202, 202, 429, 429]);
  const accepted = ['A', 'B', 'C', ...['D', 'E', 'F', 'G'].filter((_body, index) => atOnce[index] === 202)];
  expect(started.map((id) => readRun(id)?.inputs.webhookBody)).toEqual(expect.arrayContaining(accepted));
  expect(started).toHaveLength(5);
  expect(events.filter(({ type }) => type === 'webhook.received')).toHaveLength(5);
});

it('tells bodies apart that are no UTF-8', async () => {
  // In Latin-1 "ü" is the byte FC and "ö" F6. Decoded as UTF-8 both become the same replacement
  // character, so only a comparison of bytes keeps them apart.
  const names = ['Müller', 'Möller', 'Müller'].map((name) => Buffer.from(name, 'latin1'));
  expect([await call(names[0]!), await call(names[1]!), await call(names[2]!)]).toEqual([202, 202, 429]);
});

it('takes calls after the clock was set back', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  for (const body of 'ABCDE') await call(body);
  // The five runs now lie an hour in the future and must not count against F.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await call('F')).toBe(202);
});

it('does not accept a call whose run cannot be prepared, and takes it when it comes again', async () => {
  getDb().delete(playbooks).run();
  // The failed attempt must not be remembered as a repetition, or the second A would be refused.
  expect(await call('A')).toBe(429);
  addPlaybook();
  expect(await call('A')).toBe(202);
  expect(started).toHaveLength(1);
});

it('takes another port and says so when its own is in use', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void other.close());
  await new Promise((resolve) => other.once('listening', resolve));
  const { port } = other.address() as AddressInfo;
  const second = new WebhookServer(port);
  onTestFinished(await second.start());
  const { url, notice } = second.addressOf('hook') ?? {};
  expect(url).not.toContain(`:${port}/`);
  expect(notice).toContain(`Another program uses port ${port}, so webhooks have the port`);
  // A plain GET: the 405 shows that the second server answers at this address.
  expect((await fetch(url!)).status).toBe(405);
});
