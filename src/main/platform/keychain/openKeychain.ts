import type { Keychain } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { KeychainError } from './keychainError.ts';
import { readMasterKey } from './readMasterKey.ts';
import { decryptText, encryptText } from './secretBox.ts';

const log = createLogger('keychain');

/** A missing keychain may just be starting. A locked one asks the owner each time, so it is left alone longer. */
const retryAfterMs = { missing: 60_000, locked: 10 * 60_000 };

export interface OpenKeychain extends Keychain {
  /**
   * Settles when the keychain answered, or after a moment in which it did not. It never fails: without
   * an answer encryption is not available, and becomes so when the keychain answers later.
   */
  readonly ready: Promise<void>;
  /** Ends the question that the owner may still have before them. */
  close(): void;
}

export function openKeychain({ patienceMs = 2_000 }: { patienceMs?: number } = {}): OpenKeychain {
  const closing = new AbortController();
  let key: Buffer | undefined;
  let refusal = new KeychainError('locked');
  let retryAt = 0;

  async function ask(): Promise<void> {
    retryAt = Infinity;
    try {
      key = await readMasterKey(closing.signal);
    } catch (error) {
      if (closing.signal.aborted) return;
      refusal = error instanceof KeychainError ? error : new KeychainError('locked', { cause: error });
      retryAt = Date.now() + (refusal.code === 'missing' ? retryAfterMs.missing : retryAfterMs.locked);
      log.warn({ err: refusal }, 'The keychain gave no key; secrets can be neither stored nor read');
    }
  }

  function currentKey(): Buffer | undefined {
    if (!key && !closing.signal.aborted && Date.now() >= retryAt) void ask();
    return key;
  }

  function requireKey(): Buffer {
    const current = currentKey();
    if (!current) throw refusal;
    return current;
  }

  const patience = Promise.withResolvers<void>();
  const timer = setTimeout(patience.resolve, patienceMs);
  return {
    ready: Promise.race([ask(), patience.promise]).finally(() => clearTimeout(timer)),
    isEncryptionAvailable: () => currentKey() !== undefined,
    encryptString: (text) => encryptText(requireKey(), text),
    decryptString: (encrypted) => decryptText(requireKey(), encrypted),
    close: () => closing.abort(),
  };
}
