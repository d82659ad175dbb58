import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { keychain } from '#main/contracts/desktop.ts';

const SECRET_BYTES = 32;

/** A new secret as its hook stores it. Fails with a sentence for the owner when no keychain answers. */
export const newWebhookSecret = (): string =>
  keychain.encryptString(randomBytes(SECRET_BYTES).toString('hex')).toString('base64');

export const readWebhookSecret = (stored: string): string =>
  keychain.decryptString(Buffer.from(stored, 'base64'));

/** In hexadecimal, as a caller writes it. */
export const signBody = (secret: string, body: Buffer): string =>
  createHmac('sha256', secret).update(body).digest('hex');

export function isSignedBy(secret: string, body: Buffer, signature: string): boolean {
  const expected = Buffer.from(signBody(secret, body));
  const given = Buffer.from(signature.toLowerCase());
  return given.length === expected.length && timingSafeEqual(given, expected);
}
