import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { claimInstance } from '#main/platform/index.ts';
import { diskTroubleSentence } from './diskTrouble.js';
import { findNode } from './findNode.js';
import { networkSettings } from './networkSettings.js';
import { npm } from './npm.js';
import { inProject } from './project.js';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'tavrin-set-up-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Runs a module that may import the project's scripts. */
const runModule = (code: string) =>
  spawn(process.execPath, ['--input-type=module', '-e', code], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
const script = (name: string) => JSON.stringify(path.resolve('scripts', name));

test.each([
  ['the locked version', ['24.18.1', '^24'], '18.0.0', '24.18.1'],
  ['none published: the own, which is new enough', ['^24'], '26.1.0', 'own'],
  ['none published, the own too old: the nearest', ['^24'], '22.0.0', '^24'],
  ['one that does not run on these libraries: the own', ['24.18.1 broken'], '24.2.0', 'own'],
  ['one that does not run, the own too old', ['24.18.1 broken', '^24'], '20.0.0', /Install Node.js 24/],
  ['nothing at all', [], '20.0.0', /Install Node.js 24/],
])('the Node that Tavrin runs on: %s', async (_case, published, ownVersion, expected) => {
  const found = findNode(
    '24.18.1',
    async (version: string) => published.find((name) => name.startsWith(version)),
    { versions: { node: ownVersion }, execPath: 'own' } as unknown as typeof process,
    (program: string) => !program.endsWith('broken'),
  );
  if (expected instanceof RegExp) await expect(found).rejects.toThrow(expected);
  else expect(await found).toBe(expected);
});

test.each([
  ['npm error code ENOTFOUND', 'Check the connection to the internet'],
  ['npm ERR! code ECONNRESET', 'Check the connection to the internet'],
  ['npm error code SELF_SIGNED_CERT_IN_CHAIN', 'Set NODE_EXTRA_CA_CERTS'],
  ['npm error code E407', 'http://name:password@host:port'],
  ['npm error code EBUSY', 'Another program holds files'],
  ['npm error code ENOSPC', 'Make room on the disk'],
  ['npm error code EUSAGE', 'what went wrong stands above'],
])('after "%s" the remedy is the right one', async (complaint, remedy) => {
  const fake = path.join(folder, 'npm-cli.cjs');
  writeFileSync(fake, `console.error(${JSON.stringify(complaint)}); process.exitCode = 1;`);
  vi.stubEnv('npm_execpath', fake);
  await expect(npm(['ci'], folder)).rejects.toThrow(remedy);
});

test.skipIf(process.platform === 'win32').each([
  ['interrupted', 'SIGINT', 'Stopped.'],
  ['killed', 'SIGKILL', ''],
] as const)('a set-up that is %s leaves no npm at work', async (_how, signal, sentence) => {
  const fake = path.join(folder, 'npm-cli.cjs');
  // As npm does: it takes the signal only as a wish.
  writeFileSync(
    fake,
    `process.on('SIGINT', () => {}); setInterval(() => {}, 1000);
    require('node:fs').writeFileSync('pid', String(process.pid));`,
  );
  vi.stubEnv('npm_execpath', fake);
  const start = runModule(`
    const { npm } = await import(${script('npm.js')});
    await npm(['ci'], process.cwd()).catch((error) => console.log(error.message));`);
  const said = text(start.stdout);
  const pid = () => Number(readFileSync(path.join(folder, 'pid'), 'utf8'));
  await vi.waitFor(() => expect(pid()).toBeGreaterThan(0), { timeout: 20_000 });
  start.kill(signal);
  expect(await said).toContain(sentence);
  await vi.waitFor(() => expect(() => process.kill(pid(), 0)).toThrow('ESRCH'));
});

test('npm does not go on where the disk is full, which it takes for success', async () => {
  const fake = path.join(folder, 'npm-cli.cjs');
  writeFileSync(fake, 'setInterval(() => {}, 1000);');
  vi.stubEnv('npm_execpath', fake);
  const requireRoom = () => {
    throw new Error('Make room');
  };
  await expect(npm(['ci'], folder, process.execPath, requireRoom)).rejects.toThrow('Make room');
});

test('two set-ups at once take turns, also after one that was killed', async () => {
  const lock = path.join(folder, 'lock');
  const code = (work: string) => `
    const { takingTurns } = await import(${script('takingTurns.js')});
    const { appendFileSync } = await import('node:fs');
    await takingTurns(${JSON.stringify(lock)}, async () => { ${work} });`;
  const killed = runModule(code('await new Promise(() => setInterval(() => {}, 1000));'));
  await vi.waitFor(() => expect(existsSync(lock)).toBe(true), { timeout: 20_000 });
  const pause = 'await new Promise((resolve) => setTimeout(resolve, 300));';
  const others = [1, 2, 3].map(() =>
    runModule(code(`appendFileSync('log', 'in '); ${pause} appendFileSync('log', 'out ');`)),
  );
  const ended = others.map((other) => once(other, 'close'));
  killed.kill('SIGKILL');
  await Promise.all(ended);
  expect(readFileSync(path.join(folder, 'log'), 'utf8')).toBe('in out '.repeat(3));
  expect(existsSync(lock)).toBe(false);
});

test("Node's own requests go by the company's proxy, those to Tavrin's own servers do not", async () => {
  const logins: unknown[] = [];
  const listen = async (answer: string) => {
    const server = createServer((_request, response) => response.end(answer));
    // A tunnel that ends here.
    server.on('connect', (request, socket) => {
      logins.push(request.headers['proxy-authorization']);
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      server.emit('connection', socket);
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void server.close());
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  };
  const [proxy, own] = [await listen('proxy'), await listen('own')];
  const code = `for (const url of ['http://outside.invalid/', ${JSON.stringify(own)}])
    console.log(await (await fetch(url)).text());`;
  // As other programs take it.
  const login = String.raw`FIRMA\mira:50% p@ss`;
  const system = { http_proxy: proxy.replace('http://', `${login}@`), no_proxy: 'inside.invalid' };
  const child = spawn(process.execPath, ['--input-type=module', '-e', code], {
    env: { ...process.env, ...system, ...networkSettings(system) },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  expect(await text(child.stdout)).toBe('proxy\nown\n');
  expect(logins).toEqual([`Basic ${Buffer.from(login).toString('base64')}`]);
  expect(networkSettings(system).no_proxy).toContain('inside.invalid,');
  expect(networkSettings({})).not.toHaveProperty('NODE_USE_ENV_PROXY');
  // Where the company has set npm up and nothing else.
  expect(networkSettings({ npm_config_proxy: proxy, npm_config_cafile: '/company.pem' })).toMatchObject({
    HTTPS_PROXY: proxy,
    NODE_EXTRA_CA_CERTS: '/company.pem',
  });
  expect(() => networkSettings({ https_proxy: 'http://mira:secret@the proxy' })).toThrow(
    /no address: the proxy\./,
  );
});

test('another folder for the data is named only where it would help', () => {
  const sentence = (place: string) => diskTroubleSentence({ code: 'EACCES', path: place });
  expect(sentence(inProject('.cache'))).not.toContain('TAVRIN_USER_DATA');
  expect(sentence(path.join(os.homedir(), 'Tavrin'))).toContain('TAVRIN_USER_DATA');
});

test('a running Tavrin is told that a newer one is here', async () => {
  const tell = async () => {
    const [code] = (await once(spawn(process.execPath, ['scripts/handOver.js', folder]), 'close')) as [
      number,
    ];
    return code;
  };
  expect(await tell()).toBe(1);
  const instance = await claimInstance({ folder, args: [] });
  onTestFinished(() => instance?.release());
  const started = vi.fn();
  instance?.onSecondStart(started);
  expect(await tell()).toBe(0);
  expect(started).toHaveBeenCalledWith([]);
});
