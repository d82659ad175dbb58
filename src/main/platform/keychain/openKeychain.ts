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
   * Settles when the keychain has given the key or refused it, however long its owner takes to unlock it. It
   * never fails: after a refusal encryption is not available, and becomes so when the keychain answers later.
   */
  readonly ready: Promise<void>;
  /** Whether there is a keychain, but it has not given the key out. */
  isLocked(this: void): boolean;
  /** Ends the question that the owner may still have before them. */
  close(): void;
}

export function openKeychain(): OpenKeychain {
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
      retryAt = performance.now() + (refusal.code === 'locked' ? retryAfterMs.locked : retryAfterMs.missing);
      log.warn({ err: refusal }, 'The keychain gave no key; secrets can be neither stored nor read');
    }
  }

  function currentKey(): Buffer | undefined {
    if (!key && !closing.signal.aborted && performance.now() >= retryAt) void ask();
    return key;
  }

  function requireKey(): Buffer {
    const current = currentKey();
    if (!current) throw refusal;
    return current;
  }

  return {
    ready: ask(),
    isEncryptionAvailable: () => currentKey() !== undefined,
    isLocked: () => !currentKey() && refusal.code === 'locked',
    encryptString: (text) => encryptText(requireKey(), text),
    decryptString: (encrypted) => decryptText(requireKey(), encrypted),
    close: () => closing.abort(),
  };
}
