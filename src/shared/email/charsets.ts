// The platform's own decoder garbles parts of windows-1252, Korean and Big5.
import { TextDecoder } from '@exodus/bytes/encoding.js';

/** Null for a charset that nobody knows, and for bytes that are no text in it. */
export function decodeStrictly(bytes: Uint8Array, charset: string): string | null {
  try {
    return new TextDecoder(charset, { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

const ESCAPE = 0x1b;

/**
 * The text of a part of a message. UTF-8 is tried first, because a part that was converted on its way still
 * names the charset that it was written in.
 */
export function decodeMailText(bytes: Uint8Array, declared = ''): string {
  // This Japanese charset has seven bits, so it would pass for UTF-8.
  const isShifted = /2022-?jp/i.test(declared) && bytes.includes(ESCAPE);
  const text = isShifted ? null : decodeStrictly(bytes, 'utf-8');
  if (text !== null) return text;
  try {
    return new TextDecoder(declared).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}
