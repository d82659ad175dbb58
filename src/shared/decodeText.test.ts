/*
 * Encodes one text in four ways and expects the identical string back, so a byte order mark must
 * not survive decoding.
 */
import { expect, test } from 'vitest';
import { decodeText } from './decodeText.ts';

const TEXT = 'Café, 5 €';
const wide = Buffer.from(`\uFEFF${TEXT}`, 'utf16le');

test.each([
  ['UTF-8', Buffer.from(`\uFEFF${TEXT}`)],
  ['UTF-16', wide],
  ['UTF-16 with the high byte first', Buffer.from(wide).swap16()],
  ['the code page of Windows', Buffer.from('Caf\xe9, 5 \x80', 'latin1')],
])('reads a text file in %s', (_encoding, bytes) => {
  expect(decodeText(bytes)).toBe(TEXT);
});
