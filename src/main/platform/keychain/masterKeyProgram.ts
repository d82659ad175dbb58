/**
 * A program of its own that reads the master key from the system's keychain, or makes one on the
 * first start, and prints it. While the system asks the owner to unlock the keychain, the call
 * cannot be aborted and would hold up the window, and even the end of the process that made it;
 * this process can simply be ended.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type * as Keyring from '@napi-rs/keyring';
import { KEY_BYTES } from './secretBox.ts';

/** The code is the keychain's own, or `unloadable` when what speaks with it cannot run on this computer. */
export type MasterKeyAnswer = { key: string } | { code: string; message: string };

const SERVICE = 'Tavrin';
const LOCK_WAIT_MS = 10 * 60_000;

let keyring: typeof Keyring;

/** Named, because the silent substitute on Linux forgets everything when the computer restarts. */
const entry = (name: string): Keyring.Entry =>
  new keyring.Entry(SERVICE, name, { linux: { store: 'secret-service' } });

function readKey(): Buffer | null {
  const stored = entry('master-key').getSecret();
  if (stored === null) return null;
  // Never overwritten: whatever it is, secrets may hang on it.
  if (stored.length !== KEY_BYTES) throw new Error('The keychain holds a master key of another form');
  return Buffer.from(stored);
}

/** The same for all processes of this user, whatever data folder each works on, as the key is. */
function lockFolder(): string {
  const folder = process.platform === 'linux' ? join(homedir(), '.cache', 'tavrin') : tmpdir();
  mkdirSync(folder, { recursive: true });
  return folder;
}

async function makeKey(): Promise<Buffer> {
  const { lockFile } = await import('../instance/index.ts');
  const unlock = lockFile(join(lockFolder(), 'master-key.lock'), LOCK_WAIT_MS);
  if (!unlock) throw new Error('Another process is still making the master key');
  try {
    // Some keychains list nothing while they are locked. Writing unlocks them and shows what is there.
    const probe = entry('unlock-probe');
    probe.setSecret(Buffer.from('1'));
    probe.deleteCredential();
    const existing = readKey();
    if (existing) return existing;
    entry('master-key').setSecret(randomBytes(KEY_BYTES));
    const kept = readKey();
    if (!kept) throw new Error('The keychain did not keep the master key');
    return kept;
  } finally {
    unlock();
  }
}

async function answer(): Promise<MasterKeyAnswer> {
  try {
    keyring = await import('@napi-rs/keyring');
  } catch (error) {
    return { code: 'unloadable', message: String(error) };
  }
  try {
    return { key: (readKey() ?? (await makeKey())).toString('base64') };
  } catch (error) {
    const failure = error as Error & { code?: string };
    return { code: failure.code ?? 'Unusable', message: failure.message };
  }
}

process.stdout.write(JSON.stringify(await answer()));
