/*
 * Turns text into one self-contained buffer with AES-256-GCM and back. Decryption cuts the parts
 * out at the offsets encryption wrote them to, so both depend on the sizes below, and a change to
 * these makes stored values unreadable.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { KeychainError } from './keychainError.ts';

/** Stored values are: format, nonce, authentication tag, encrypted text. */
const FORMAT = Buffer.from([1]);
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/**
 * 1 + 12 + 16 = 29, which is also the whole length of an encrypted empty text.
 */
const HEADER_BYTES = FORMAT.length + NONCE_BYTES + TAG_BYTES;
const CIPHER = 'aes-256-gcm';

export const KEY_BYTES = 32;

export function encryptText(key: Uint8Array, text: string): Buffer {
  // GCM must not see a nonce twice under one key.
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES }).setAAD(FORMAT);
  const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([FORMAT, nonce, cipher.getAuthTag(), encrypted]);
}

export function decryptText(key: Uint8Array, stored: Buffer): string {
  if (stored.length < HEADER_BYTES || stored[0] !== FORMAT[0]) throw new KeychainError('undecryptable');
  const nonce = stored.subarray(FORMAT.length, FORMAT.length + NONCE_BYTES);
  const tag = stored.subarray(FORMAT.length + NONCE_BYTES, HEADER_BYTES);
  const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES })
    .setAAD(FORMAT)
    .setAuthTag(tag);
  try {
    // final() throws if the tag does not match, before any text is returned.
    return Buffer.concat([decipher.update(stored.subarray(HEADER_BYTES)), decipher.final()]).toString('utf8');
  } catch (error) {
    throw new KeychainError('undecryptable', { cause: error });
  }
}
