import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLocalAccountService } from './host.ts';

vi.mock('node:child_process', { spy: true });

let dataDir: string;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'account-service-'));
});

afterEach(() => {
  rmSync(dataDir, { recursive: true });
});

async function isUp(baseUrl: string): Promise<boolean> {
  return fetch(`${baseUrl}/finance/status`).then(
    (response) => response.ok,
    () => false,
  );
}

test('one service serves every caller until it is stopped', async () => {
  const service = createLocalAccountService({ dataDir });
  const [first, second] = await Promise.all([service.baseUrl(), service.baseUrl()]);
  expect(first).toBe(second);
  expect(await isUp(first)).toBe(true);
  expect(await (await fetch(await service.documentUrl('privacy'))).text()).toContain(
    'What leaves this computer',
  );

  await service.stop();
  expect(await isUp(first)).toBe(false);
  await expect(service.baseUrl()).rejects.toThrow('closing');
});

test('a service that dies comes back at the same address, so that an open sign-in goes on', async () => {
  const service = createLocalAccountService({ dataDir });
  const address = await service.baseUrl();
  const child = () => vi.mocked(spawn).mock.results.at(-1)!.value as ChildProcess;

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  child().kill('SIGKILL');
  await vi.waitFor(async () => expect(await isUp(address)).toBe(true), 5000);
  vi.useRealTimers();

  const exit = once(child(), 'exit');
  child().kill('SIGKILL');
  await exit;
  expect(await service.baseUrl()).toBe(address);
  expect(await isUp(address)).toBe(true);
  await service.stop();
});

test('a program that cannot run fails the call, not the application', async () => {
  const service = createLocalAccountService({ dataDir, nodePath: join(dataDir, 'missing') });
  await expect(service.baseUrl()).rejects.toThrow('Restart Tavrin and try again.');
  await service.stop();
});

/** An application of its own, so that both it and its service can be killed. */
async function startApplication() {
  const host = new URL('host.ts', import.meta.url).href;
  const script = `
    import { createLocalAccountService } from '${host}';
    const service = createLocalAccountService({ dataDir: process.argv[1] });
    process.stdin.on('data', async () => console.log(await service.baseUrl()));`;
  const application = spawn(process.execPath, ['--input-type=module-typescript', '-e', script, dataDir], {
    env: { ...process.env, LOG_LEVEL: 'silent' },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const lines = createInterface({ input: application.stdout });
  return {
    application,
    async baseUrl(): Promise<string> {
      application.stdin.write('\n');
      const [line] = (await once(lines, 'line')) as [string];
      return line;
    },
  };
}

test('the service ends with an application that is killed', async () => {
  const { application, baseUrl } = await startApplication();
  const address = await baseUrl();
  expect(await isUp(address)).toBe(true);
  application.kill('SIGKILL');
  await vi.waitFor(async () => expect(await isUp(address)).toBe(false), 5000);
});
