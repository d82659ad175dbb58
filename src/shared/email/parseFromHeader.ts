/*
 * Splits a From header into an address part and a name part, then checks the first and decodes the
 * second. The split comes before encoded words are decoded, so a bracket or an @ inside an encoded
 * name cannot pass for the address.
 */
import { isEmailAddress } from '../emailAddresses.ts';
import { decodeEncodedWords } from './encodedWords.ts';

export interface Sender {
  /** In lower case. */
  address: string | null;
  name: string | null;
}

/** Senders write what they like, and the patterns below take long over a long value. */
const MAX_HEADER = 2000;

/** Who sent a message, by its From header. */
export function parseFromHeader(value: string | null | undefined): Sender {
  // The cut comes first, so that the patterns in split see at most 2000 characters.
  const text = (value ?? '')
    .slice(0, MAX_HEADER)
    .replace(/[\r\n]+/g, ' ')
    .trim();
  const [written, name] = split(text);
  const address = isEmailAddress(written) ? written.toLowerCase() : null;
  const plainName = unquote(decodeEncodedWords(name));
  return { address, name: plainName && plainName.toLowerCase() !== address ? plainName : null };
}

function split(text: string): [address: string, name: string] {
  const opening = text.lastIndexOf('<');
  // The last opening bracket counts, and its closing one must end the text.
  if (text.endsWith('>') && opening !== -1 && text.indexOf('>', opening) === text.length - 1) {
    return [text.slice(opening + 1, -1).trim(), text.slice(0, opening)];
  }
  const comment = /^(\S*@\S*)\s*\(([^()]*)\)$/.exec(text);
  if (comment) return [comment[1] ?? '', comment[2] ?? ''];
  return isEmailAddress(text) ? [text, ''] : ['', text];
}

function unquote(name: string): string {
  const trimmed = name.trim();
  // Runs on decoded text, which may hold line breaks, hence the s flag.
  const quoted = /^"(.*)"$/s.exec(trimmed)?.[1];
  return quoted === undefined ? trimmed : quoted.replace(/\\(.)/gs, '$1').trim();
}
