import { isOneLine } from '#shared/emailAddresses.ts';

const ENCODED_WORD = /=\?([^?\s]+)\?([BQ])\?([^?\s]*)\?=/gi;
/** The space between two words only keeps their lines short. */
const BETWEEN_WORDS = /(=\?[^?\s]+\?[BQ]\?[^?\s]*\?=)\s+(?==\?[^?\s]+\?[BQ]\?)/gi;

/** The text of a header value whose words may be encoded. What cannot be decoded stays as written. */
export function decodeEncodedWords(value: string): string {
  return value
    .replace(BETWEEN_WORDS, '$1')
    .replace(ENCODED_WORD, (word: string, charset: string, encoding: string, text: string) => {
      try {
        const bytes = encoding.toUpperCase() === 'B' ? fromBase64(text) : fromQ(text);
        return new TextDecoder(charset.split('*')[0], { fatal: true }).decode(bytes);
      } catch {
        return word;
      }
    });
}

function fromBase64(text: string): Buffer {
  const digits = /^([A-Za-z\d+/]*)={0,2}$/.exec(text)?.[1];
  if (digits === undefined || digits.length % 4 === 1) throw new TypeError('Not base64');
  return Buffer.from(text, 'base64');
}

const fromQ = (text: string): Buffer =>
  Buffer.from(
    text
      .replaceAll('_', ' ')
      .replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))),
    'latin1',
  );

/** A header value as one encoded word in UTF-8. */
export const toEncodedWord = (text: string): string =>
  `=?UTF-8?B?${Buffer.from(text, 'utf8').toString('base64')}?=`;

/** A header value as it may be written. A line break in it would begin a header of the sender's choice. */
export function encodeHeader(value: string): string {
  if (!isOneLine(value)) throw new TypeError('A header of a message must be one line of text.');
  return /^\p{ASCII}*$/u.test(value) ? value : toEncodedWord(value);
}
