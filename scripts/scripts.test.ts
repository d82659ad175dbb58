import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ensureBrowser, findBrowsers } from './browser.js';
import { stateOf } from './builds.js';
import { startEarlyBrowser } from './earlyBrowser.js';
import { compare, isBroken, table } from './jobs/bench.js';
import { filesToRepeat, summarise } from './jobs/test.js';
import { openKeychain } from './keychain.js';
import { rememberBrowser } from '../src/main/platform/window/rememberedBrowser.js';
import { isInstalled } from './installPackages.js';
import { findOnPath } from './programs.js';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'tavrin-scripts-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const program = (name: string) => {
  const file = path.join(folder, name);
  writeFileSync(file, '');
  chmodSync(file, 0o755);
  return file;
};

test.each([
  ['nothing installed', undefined, false],
  ['all as locked, but for what other systems need', { a: '1.0.0' }, true],
  ['another version', { a: '1.0.1' }, false],
  ['a package missing', {}, false],
])('packages: %s', (_name, versions, expected) => {
  const lock = {
    packages: {
      '': {},
      'node_modules/a': { version: '1.0.0' },
      'node_modules/b': { version: '2.0.0', optional: true },
    },
  };
  const packages = Object.fromEntries(
    Object.entries(versions ?? {}).map(([name, version]) => [`node_modules/${name}`, { version }]),
  );
  const record = versions && JSON.stringify({ packages });
  expect(isInstalled(lock, record)).toBe(expected);
  // As a full disk leaves it.
  expect(isInstalled(lock, record?.slice(0, -1))).toBe(false);
});

test.each([
  '',
  '{"comm',
  'null',
  '{"command":"BROWSER"}',
  '{"command":"BROWSER","args":["PROFILE","\\u0000"]}',
])('a damaged note on the last start keeps nobody from starting: %s', (text) => {
  const profile = path.join(folder, 'window');
  mkdirSync(profile);
  const note = text.replace('BROWSER', program('chromium')).replace('PROFILE', `--user-data-dir=${profile}`);
  writeFileSync(path.join(profile, 'start.json'), note);
  expect(startEarlyBrowser(folder, program('chromium'))).toBeUndefined();
});

test.skipIf(process.platform !== 'linux')(
  'the window gets the first browser that works here, and keeps the one that has shown it',
  async () => {
    vi.stubEnv('TAVRIN_BROWSER', undefined);
    vi.stubEnv('PATH', `${folder}${path.delimiter}${process.env.PATH}`);
    vi.spyOn(console, 'log').mockReturnValue();
    const browser = (name: string, script: string) => {
      writeFileSync(program(name), `#!/bin/sh\n${script}`);
      return path.join(folder, name);
    };
    // As a snap does: it may not write to hidden folders.
    browser('google-chrome-stable', 'echo "Permission denied" >&2; exit 21');
    const needsNoSandbox = browser('google-chrome', 'case "$*" in *--no-sandbox*) echo works;; esac');
    const userDataDir = path.join(folder, 'data');
    const root = vi.spyOn(process, 'getuid' as never).mockReturnValue(1000 as never);
    const edge = browser('microsoft-edge', 'echo works');
    expect(await ensureBrowser(userDataDir)).toBe(edge);
    expect(readdirSync(path.join(userDataDir, 'browser'))).toEqual([]);
    browser('microsoft-edge', 'exit 1');
    for (const name of ['chrome', 'microsoft-edge-stable', 'msedge', 'chromium', 'chromium-browser'])
      browser(name, 'exit 1');
    expect(await ensureBrowser(userDataDir)).toBe(needsNoSandbox);

    rememberBrowser(userDataDir, edge);
    expect(await ensureBrowser(userDataDir)).toBe(edge);
    rmSync(edge);
    expect(await ensureBrowser(userDataDir)).toBe(needsNoSandbox);
    root.mockRestore();

    vi.stubEnv('TAVRIN_BROWSER', path.join(folder, 'gone'));
    await expect(ensureBrowser(userDataDir)).rejects.toThrow('TAVRIN_BROWSER names');
  },
);

test.each([
  ['darwin', {}, '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge'],
  ['win32', { PROGRAMFILES: 'C:\\Programs' }, 'C:\\Programs\\Google\\Chrome\\Application\\chrome.exe'],
])('a browser off PATH is found in its usual place on %s', (platform, env, expected) => {
  expect(findBrowsers(env, platform, (file: string) => file === expected)).toContain(expected);
});

test('the window is built again when a source changes or goes, whatever its time says, not for a test', () => {
  const file = (name: string) => path.join(folder, 'screens', name);
  mkdirSync(file(''));
  const write = (name: string, seconds: number) => {
    writeFileSync(file(name), '');
    utimesSync(file(name), seconds, seconds);
  };
  write('Home.tsx', 2_000);
  const first = stateOf(folder);
  write('Home.test.tsx', 3_000);
  expect(stateOf(folder)).toBe(first);
  // As unpacked from a download, over what was built from an older one.
  write('Home.tsx', 1_000);
  const unpacked = stateOf(folder);
  renameSync(file('Home.tsx'), file('Start.tsx'));
  const renamed = stateOf(folder);
  rmSync(file('Start.tsx'));
  expect(new Set([first, unpacked, renamed, stateOf(folder)]).size).toBe(4);
});

test('of builds that end at the same moment one stays whole, and no start fails', async () => {
  const script = `
    const { mkdirSync, writeFileSync } = await import('node:fs');
    const { replaceFolder } = await import(${JSON.stringify(path.resolve('scripts/builds.js'))});
    for (let build = 0; build < 20; build += 1) {
      const fresh = 'main-' + process.pid;
      mkdirSync(fresh);
      for (let file = 0; file < 50; file += 1) writeFileSync(fresh + '/' + file, '');
      await replaceFolder('main', fresh);
    }`;
  const start = () =>
    once(spawn(process.execPath, ['--input-type=module', '-e', script], { cwd: folder }), 'close');
  expect(await Promise.all([start(), start(), start()])).toEqual([
    [0, null],
    [0, null],
    [0, null],
  ]);
  expect(readdirSync(folder)).toEqual(['main']);
  expect(readdirSync(path.join(folder, 'main'))).toHaveLength(50);
});

test.each([
  [{ passed: 3, failed: 0, skipped: 0 }, 0, '3 passed, 0 failed', false],
  [{ passed: 3, failed: 1, skipped: 2 }, 1, '3 passed, 1 failed, 2 skipped', true],
  [{ passed: 3, failed: 0, skipped: 0 }, 1, '3 passed, 1 failed', true],
  [{ passed: 0, failed: 0, skipped: 0 }, 0, '0 passed, 0 failed', true],
  [undefined, 139, '0 passed, 1 failed', true],
])('the closing line for %o and exit code %i', (counts, code, line, failed) => {
  expect(summarise(counts, code)).toEqual({ line, failed });
});

const passed = { code: 0, counts: { failedFiles: [], failedOutside: 0 } };
test.each([
  ['nothing failed', [passed], []],
  ['by chance', [passed, { code: 1, counts: { failedFiles: ['a', 'b'], failedOutside: 0 } }], ['a', 'b']],
  ['too many for chance', [{ code: 1, counts: { failedFiles: ['a', 'b', 'c', 'd'], failedOutside: 0 } }], []],
  ['outside a test', [{ code: 1, counts: { failedFiles: ['a'], failedOutside: 1 } }], []],
  ['a bad end without a failed test', [{ code: 1, counts: passed.counts }], []],
  ['a run that crashed', [passed, { code: 139, counts: undefined }], []],
])('what a busy machine repeats: %s', (_name, results, files) => {
  expect(filesToRepeat(results)).toEqual(files);
});

test('a figure breaks its limit only beyond what chance explains', () => {
  const row = { name: 'start', value: 110, unit: 'ms', limit: 100 };
  expect([110, 125].map((value) => isBroken({ ...row, value }))).toEqual([false, true]);
  expect(table([row, { name: 'size', value: 1.2345, unit: 'MB' }])).toBe(
    'start   110 ms  limit 100 ms\nsize   1.23 MB',
  );
});

test('a figure that has got worse is named until it is mended', () => {
  const measured = (value: number) => [{ name: 'start', value, unit: 'ms' }];
  const first = compare(measured(100), {});
  const slow = compare(measured(150), first.figures);
  expect([first.worse, slow.worse]).toEqual([[], ['start: 150 ms, was 100']]);
  expect(compare(measured(150), slow.figures).worse).toEqual(slow.worse);
  expect(compare(measured(110), slow.figures)).toEqual({ worse: [], figures: { start: 110 } });
});

const hasKeychainTools = process.platform === 'linux' && Boolean(findOnPath('gnome-keyring-daemon'));

test.skipIf(!hasKeychainTools)('secrets of a machine without a keychain outlive its end', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  for (const name of ['DBUS_SESSION_BUS_ADDRESS', 'XDG_RUNTIME_DIR']) vi.stubEnv(name, undefined);
  const inKeychain = async (code: string) => {
    const { env, close } = await openKeychain(folder);
    const script = `const { Entry } = require('@napi-rs/keyring');
      const entry = new Entry('Tavrin', 'test', { linux: { store: 'secret-service' } });
      process.stdout.write(String(${code}));`;
    try {
      return execFileSync(process.execPath, ['-e', script], {
        env: { ...process.env, ...env },
        encoding: 'utf8',
      });
    } finally {
      await close();
    }
  };
  await inKeychain(`entry.setPassword('kept')`);
  expect(await inKeychain('entry.getPassword()')).toBe('kept');
  expect(statSync(path.join(folder, 'keychain/password')).mode & 0o777).toBe(0o600);
});

test.skipIf(!hasKeychainTools)('a killed start script leaves no keychain behind', async () => {
  const script = `
    const { startOwnKeychain } = await import(${JSON.stringify(path.resolve('scripts/keychain.js'))});
    const { env } = await startOwnKeychain(${JSON.stringify(folder)});
    console.log(env.DBUS_SESSION_BUS_ADDRESS);
    setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [address] = (await once(child.stdout, 'data')) as [Buffer];
  const askBus = () => {
    try {
      execFileSync(
        'dbus-send',
        ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/', 'org.freedesktop.DBus.GetId'],
        {
          env: { ...process.env, DBUS_SESSION_BUS_ADDRESS: address.toString().trim() },
          stdio: 'ignore',
        },
      );
      return 'runs';
    } catch {
      return 'gone';
    }
  };
  expect(askBus()).toBe('runs');
  child.kill('SIGKILL');
  await vi.waitFor(() => expect(askBus()).toBe('gone'), { timeout: 5000 });
  rmSync(path.dirname(/path=([^,]+)/.exec(address.toString())![1]!), { recursive: true });
});
