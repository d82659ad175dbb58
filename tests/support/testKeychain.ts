import { randomBytes } from 'node:crypto';
import type { Keychain } from '#main/contracts/desktop.ts';
import { decryptText, encryptText, KEY_BYTES, KeychainError } from '#main/platform/keychain/index.ts';

/** The product's encryption with a key in memory. `isAvailable: false` acts like a computer without a keychain. */
export function testKeychain({ isAvailable = true, key = randomBytes(KEY_BYTES) } = {}): Keychain {
  const requireKey = (): Buffer => {
    if (!isAvailable) throw new KeychainError('missing');
    return key;
  };
  return {
    isEncryptionAvailable: () => isAvailable,
    encryptString: (text) => encryptText(requireKey(), text),
    decryptString: (encrypted) => decryptText(requireKey(), encrypted),
  };
}
