import { spawn } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { KeychainError } from './keychainError.ts';
import type { MasterKeyAnswer } from './masterKeyProgram.ts';

const program = fileURLToPath(new URL('masterKeyProgram.ts', import.meta.url));

/** The key that encrypts every secret, made on the first start. May wait for the owner to unlock the keychain. */
export async function readMasterKey(signal: AbortSignal): Promise<Buffer> {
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
  const answer = JSON.parse(output) as MasterKeyAnswer;
  if ('key' in answer) return Buffer.from(answer.key, 'base64');
  throw new KeychainError(answer.code === 'PlatformFailure' ? 'missing' : 'locked', {
    cause: new Error(`${answer.code}: ${answer.message}`),
  });
}
