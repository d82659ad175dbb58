/*
 * Encrypts with a random key and checks that decryption returns the text for that key alone,
 * refusing changed or shortened bytes with one message.
 */
import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { decryptText, encryptText, KEY_BYTES } from './secretBox.ts';

const key = randomBytes(KEY_BYTES);

test('equal texts are encrypted differently', () => {
  expect(encryptText(key, 'same')).not.toEqual(encryptText(key, 'same'));
  expect(decryptText(key, encryptText(key, ''))).toBe('');
});

test('another key or any changed byte is refused', () => {
  const secret = encryptText(key, 'secret');
  expect(() => decryptText(randomBytes(KEY_BYTES), secret)).toThrow(/Enter it again/);
  // Covers format, nonce, tag and encrypted text alike, since the loop runs over the whole buffer.
  for (let index = 0; index < secret.length; index += 1) {
    const changed = Buffer.from(secret);
    changed[index]! ^= 1;
    expect(() => decryptText(key, changed), `byte ${index}`).toThrow(/Enter it again/);
  }
  // Ten bytes are fewer than the header's 29.
  expect(() => decryptText(key, secret.subarray(0, 10))).toThrow(/Enter it again/);
});
