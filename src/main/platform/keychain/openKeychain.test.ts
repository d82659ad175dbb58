/*
 * Checks that secrets stay readable across processes, sessions and keychain states. Each test has
 * its own home folder and starts a private message bus with a keychain on it; its address goes
 * into the environment, which the key-reading child process inherits. Sessions and opened
 * keychains are collected in two arrays, so that the cleanup reaches them after a failed test as
 * well.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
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
  // With neither a display nor a runtime folder, no unlock prompt can appear on the developer's
  // screen.
  vi.stubEnv('DISPLAY', undefined);
});

afterEach(async () => {
  // Closing comes first: it kills a child that may still be waiting for an answer from the bus
  // that ends next.
  for (const keychain of keychains.splice(0)) keychain.close();
  await endSessions();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function startSession(program: string) {
  // The program's output goes to stderr, so the bus address is the first thing on stdout. `read`
  // then keeps the shell, and with it the session, alive until its input is closed.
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
    // Listening begins before the input is closed, so the exit cannot be missed.
    const ended = once(session, 'exit');
    session.stdin?.end();
    await ended;
  }
}

async function open(): Promise<OpenKeychain> {
  const keychain = openKeychain();
  keychains.push(keychain);
  // `ready` also settles after a refusal, so this returns a keychain without a key too.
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
  expect([locked.isEncryptionAvailable(), locked.isLocked()]).toEqual([false, true]);
  expect(() => locked.encryptString('x')).toThrow(/is locked or refused Tavrin/);
  await endSessions();

  await startSession(unlockedKeychain);
  // The home folder stayed the same through all three sessions, so the keychain finds its stored
  // key again.
  expect((await open()).decryptString(secret)).toBe('Grüße, 秘密');
});

test('a keychain that is silent for longer than one question lasts is waited for', async () => {
  // In the foreground it is this shell's child, which can hold it still.
  await startSession(`printf password | gnome-keyring-daemon --foreground --unlock --components=secrets >&2 &
    echo $! > "$HOME/pid"
    until dbus-send --session --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.ListNames |
      grep -q org.freedesktop.secrets; do sleep 0.05; done`);
  const secret = (await open()).encryptString('kept');
  const daemon = Number(readFileSync(join(home, 'pid'), 'utf8'));
  // A stopped process keeps its place on the bus but answers nothing, unlike one that has ended.
  process.kill(daemon, 'SIGSTOP');
  const opening = open();
  // Longer than the two seconds after which a question is given up, so at least one goes
  // unanswered and `readMasterKey` has to ask again.
  await sleep(4_000);
  process.kill(daemon, 'SIGCONT');
  expect((await opening).decryptString(secret)).toBe('kept');
});

test('processes that make the key at the same moment end with one key', async () => {
  await startSession(unlockedKeychain);
  // Each call starts a process of its own, and the new keychain holds no key yet. The file lock
  // lets one process make it; the others read again once they hold the lock and take what they
  // find. With differing keys, decrypting below would throw.
  const [first, ...others] = await Promise.all([open(), open(), open(), open()]);
  const secret = first!.encryptString('shared');
  expect(others.map((keychain) => keychain.decryptString(secret))).toEqual(['shared', 'shared', 'shared']);
});

test('without a keychain nothing is stored, and one that comes later is used', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  const keychain = await open();
  expect([keychain.isEncryptionAvailable(), keychain.isLocked()]).toEqual([false, false]);
  expect(() => keychain.encryptString('x')).toThrow(/install GNOME Keyring or KWallet/);

  await startSession(unlockedKeychain);
  // A missing keychain is asked again after 60,000 ms at the earliest; 61,000 ms ahead is just
  // past that.
  const later = performance.now() + 61_000;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  // The first poll starts the question and still gets false. Later polls start no second one while
  // it runs, and see true once the key has arrived.
  await vi.waitUntil(() => keychain.isEncryptionAvailable(), { timeout: 10_000 });
  vi.restoreAllMocks();
  expect(keychain.decryptString(keychain.encryptString('x'))).toBe('x');
});

test('what speaks with the keychain and cannot be loaded is no locked keychain', async () => {
  // A binding of the owner's own choice, as the package allows.
  vi.stubEnv('NAPI_RS_NATIVE_LIBRARY_PATH', join(home, 'missing.node'));
  const keychain = await open();
  // Not locked, although there is no key: the child reports `unloadable`, which keeps its own
  // message instead of telling the owner to unlock something.
  expect([keychain.isEncryptionAvailable(), keychain.isLocked()]).toEqual([false, false]);
  expect(() => keychain.encryptString('x')).toThrow(/cannot run on this computer/);
});
