import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openKeychain, type OpenKeychain } from './openKeychain.ts';

/** These run a real keychain on a message bus of their own: the packages dbus and gnome-keyring must be installed. */
const unlockedKeychain = 'printf password | gnome-keyring-daemon --unlock --components=secrets';
const lockedKeychain = 'gnome-keyring-daemon --start --components=secrets';

let home: string;
const sessions: ChildProcess[] = [];
const keychains: OpenKeychain[] = [];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tavrin-keychain-test-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_DATA_HOME', undefined);
  vi.stubEnv('XDG_RUNTIME_DIR', undefined);
  vi.stubEnv('DISPLAY', undefined);
});

afterEach(async () => {
  for (const keychain of keychains.splice(0)) keychain.close();
  await endSessions();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function startSession(program: string) {
  const script = `${program} >&2; echo "$DBUS_SESSION_BUS_ADDRESS"; read -r end`;
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  sessions.push(session);
  const [address] = (await once(session.stdout, 'data')) as [Buffer];
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address.toString().trim());
}

async function endSessions() {
  for (const session of sessions.splice(0)) {
    const ended = once(session, 'exit');
    session.stdin?.end();
    await ended;
  }
}

async function open(): Promise<OpenKeychain> {
  const keychain = openKeychain({ patienceMs: 15_000 });
  keychains.push(keychain);
  await keychain.ready;
  return keychain;
}

test('a secret outlives the process, the session and a locked keychain', async () => {
  await startSession(unlockedKeychain);
  const secret = (await open()).encryptString('Grüße, 秘密');
  expect(secret.includes('Gr')).toBe(false);
  expect((await open()).decryptString(secret)).toBe('Grüße, 秘密');
  await endSessions();

  // A locked keychain must never be taken for an empty one: a new key would lose every secret.
  await startSession(lockedKeychain);
  const locked = await open();
  expect(locked.isEncryptionAvailable()).toBe(false);
  expect(() => locked.encryptString('x')).toThrow(/is locked or refused Tavrin/);
  await endSessions();

  await startSession(unlockedKeychain);
  expect((await open()).decryptString(secret)).toBe('Grüße, 秘密');
});

test('processes that make the key at the same moment end with one key', async () => {
  await startSession(unlockedKeychain);
  const [first, ...others] = await Promise.all([open(), open(), open(), open()]);
  const secret = first!.encryptString('shared');
  expect(others.map((keychain) => keychain.decryptString(secret))).toEqual(['shared', 'shared', 'shared']);
});

test('without a keychain nothing is stored, and one that comes later is used', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  const keychain = await open();
  expect(keychain.isEncryptionAvailable()).toBe(false);
  expect(() => keychain.encryptString('x')).toThrow(/install GNOME Keyring or KWallet/);

  await startSession(unlockedKeychain);
  const later = Date.now() + 61_000;
  vi.spyOn(Date, 'now').mockReturnValue(later);
  await vi.waitUntil(() => keychain.isEncryptionAvailable(), { timeout: 10_000 });
  vi.restoreAllMocks();
  expect(keychain.decryptString(keychain.encryptString('x'))).toBe('x');
});
