import { isOneLine } from '../emailAddresses.ts';
import { decodeStrictly } from './charsets.ts';

const ENCODED_WORD = /=\?([^?\s]+)\?([BQ])\?([^?\s]*)\?=/gi;
/** The space between two words only keeps their lines short. */
const BETWEEN_WORDS = /(=\?[^?\s]+\?[BQ]\?[^?\s]*\?=)\s+(?==\?[^?\s]+\?[BQ]\?)/gi;

/** The text of a header value whose words may be encoded. What cannot be decoded stays as written. */
export function decodeEncodedWords(value: string): string {
  return value
    .replace(BETWEEN_WORDS, '$1')
    .replace(ENCODED_WORD, (word: string, charset: string, encoding: string, text: string) => {
      const binary = encoding.toUpperCase() === 'B' ? fromBase64(text) : fromQ(text);
      if (binary === null) return word;
      const bytes = Uint8Array.from(binary, (byte) => byte.charCodeAt(0));
      return decodeStrictly(bytes, charset.split('*')[0] ?? '') ?? word;
    });
}

function fromBase64(text: string): string | null {
  const digits = /^([A-Za-z\d+/]*)={0,2}$/.exec(text)?.[1];
  return digits === undefined || digits.length % 4 === 1 ? null : atob(digits);
}

const fromQ = (text: string): string =>
  text
    .replaceAll('_', ' ')
    .replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

/** A header value as one encoded word in UTF-8. */
export function toEncodedWord(text: string): string {
  const binary = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join('');
  return `=?UTF-8?B?${btoa(binary)}?=`;
}

/** A header value as it may be written. A line break in it would begin a header of the sender's choice. */
export function encodeHeader(value: string): string {
  if (!isOneLine(value)) throw new TypeError('A header of a message must be one line of text.');
  return /^\p{ASCII}*$/u.test(value) ? value : toEncodedWord(value);
}
