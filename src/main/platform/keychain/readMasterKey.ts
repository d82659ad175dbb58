import { spawn } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { KeychainError } from './keychainError.ts';
import type { MasterKeyAnswer } from './masterKeyProgram.ts';

const program = fileURLToPath(new URL('masterKeyProgram.ts', import.meta.url));

/** On Linux every question is given up after two seconds, which a keychain that is just starting can need. */
const NO_REPLY = /Did not receive a reply/i;
const PATIENCE_MS = 10 * 60_000;
const PAUSE_MS = 250;

/** The key that encrypts every secret, made on the first start. May wait for the owner to unlock the keychain. */
export async function readMasterKey(signal: AbortSignal): Promise<Buffer> {
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    const answer = await askKeychain(signal);
    if ('key' in answer) return Buffer.from(answer.key, 'base64');
    if (answer.code === 'unloadable') {
      throw new KeychainError('unloadable', { cause: new Error(answer.message) });
    }
    const isSilent = NO_REPLY.test(answer.message);
    if (!isSilent || performance.now() > deadline) {
      throw new KeychainError(answer.code === 'PlatformFailure' && !isSilent ? 'missing' : 'locked', {
        cause: new Error(`${answer.code}: ${answer.message}`),
      });
    }
    await sleep(PAUSE_MS, undefined, { signal });
  }
}

async function askKeychain(signal: AbortSignal): Promise<MasterKeyAnswer> {
  // The cache's own folder stands below the one to name here. With it the program starts twice as fast.
  const cache = getCompileCacheDir();
  const child = spawn(process.execPath, [program], {
    env: { ...process.env, ...(cache && { NODE_COMPILE_CACHE: dirname(cache) }) },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    signal,
    killSignal: 'SIGKILL',
  });
  const failed = new Promise<never>((_resolve, reject) => child.once('error', reject));
  const [output, complaint] = await Promise.race([
    failed,
    Promise.all([text(child.stdout), text(child.stderr)]),
  ]);
  if (!output) throw new Error(`Reading the keychain failed: ${complaint.trim()}`);
  return JSON.parse(output) as MasterKeyAnswer;
}
