/** Word, Excel and PowerPoint files are zip archives of XML parts. All of them are opened here, in memory. */
import { unzipSync, zipSync } from 'fflate';
import { MAX_PACKAGE_PARTS, MAX_UNPACKED_BYTES, MB } from '../limits.ts';
import { Refusal } from '../refusals.ts';

export type OfficePackage = Map<string, Uint8Array>;

/** The container of Office files with a password, and of those from before 2007. */
const COMPOUND_FILE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const CLIMBING_NAME = /^[/\\]|^[a-z]:|(?:^|[/\\])\.\.(?:[/\\]|$)/i;
const ENTITY_DECLARATIONS = [Buffer.from('<!ENTITY'), Buffer.from('<!ENTITY', 'utf16le')];

/** Text of this size never shrinks so far: it repeats itself to fill the reader's memory. */
const REPETITIVE = { bytes: 20 * MB, ratio: 200 };

const isXmlPart = (name: string) => /\.(?:xml|rels)$/i.test(name);

/** Fails with a `Refusal`. No part grows beyond the size that the archive declares for it. */
export function openPackage(
  bytes: Buffer,
  isWanted: (name: string) => boolean = () => true,
  maxUnpackedBytes = MAX_UNPACKED_BYTES,
): OfficePackage {
  if (bytes.subarray(0, COMPOUND_FILE.length).equals(COMPOUND_FILE)) throw new Refusal('locked');
  let partCount = 0;
  let unpackedBytes = 0;
  const entries = unzipSync(bytes, {
    filter({ name, size, originalSize }) {
      if (CLIMBING_NAME.test(name)) throw new Refusal('unsafe');
      unpackedBytes += Math.max(size, originalSize);
      if (++partCount > MAX_PACKAGE_PARTS || unpackedBytes > maxUnpackedBytes) throw new Refusal('too_large');
      const isRepetitive = originalSize > REPETITIVE.bytes && originalSize > size * REPETITIVE.ratio;
      if (isRepetitive && isXmlPart(name)) throw new Refusal('unsafe');
      return !name.endsWith('/') && isWanted(name);
    },
  });
  const parts = new Map(Object.entries(entries));
  for (const [name, part] of parts) {
    if (isXmlPart(name) && declaresEntities(part)) throw new Refusal('unsafe');
  }
  return parts;
}

/** No Office program writes them; they serve to read other files or to blow a text up. */
function declaresEntities(part: Uint8Array): boolean {
  const text = Buffer.from(part.buffer, part.byteOffset, part.byteLength);
  return ENTITY_DECLARATIONS.some((declaration) => text.includes(declaration));
}

export const packPackage = (parts: OfficePackage): Uint8Array => zipSync(Object.fromEntries(parts));

/** Word puts these around text: a field of a mail merge, a property, words that run the other way. */
const WORD_WRAPPERS = /<\/?w:(?:fldSimple|dir|bdo)(?=[\s/>])[^<>]*>/g;
/** An emoji, written as its number. */
const HIGH_CHARACTER = /&#(?:x([\da-f]{5,6})|(\d{5,7}));/gi;

/** The library that reads Word files leaves out what it does not know, with all the text in it. */
const withoutWrappers = (xml: string) => xml.replaceAll(WORD_WRAPPERS, '');

/** The library that reads workbooks cuts the number in half. */
const withPlainEmoji = (xml: string) =>
  xml.replaceAll(HIGH_CHARACTER, (found, hex?: string, decimal?: string) => {
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
    return code > 0xffff && code <= 0x10ffff ? String.fromCodePoint(code) : found;
  });

const REPAIRS: [part: RegExp, sign: string, repair: (xml: string) => string][] = [
  [/^word\/.+\.xml$/i, '<w:', withoutWrappers],
  [/^xl\/.+\.xml$/i, '&#', withPlainEmoji],
];

function repaired(name: string, part: Uint8Array): Uint8Array {
  const [, sign = '', repair] = REPAIRS.find(([parts]) => parts.test(name)) ?? [];
  // A large sheet is better left as bytes.
  if (!repair || !Buffer.from(part.buffer, part.byteOffset, part.byteLength).includes(sign)) return part;
  return new TextEncoder().encode(repair(new TextDecoder().decode(part)));
}

/** For a library that unpacks by itself: an uncompressed archive of the XML that has passed the checks. */
export function checkedArchive(
  bytes: Buffer,
  isAlsoWanted?: (name: string) => boolean,
  /** Adds what the library does not work out. */
  complete = (parts: OfficePackage) => parts,
): Buffer {
  const parts = openPackage(bytes, (name) => isXmlPart(name) || isAlsoWanted?.(name) === true);
  const sound = new Map(Array.from(parts, ([name, part]) => [name, repaired(name, part)]));
  const archive = zipSync(Object.fromEntries(complete(sound)), { level: 0 });
  return Buffer.from(archive.buffer, archive.byteOffset, archive.byteLength);
}

export function partText(parts: OfficePackage, name: string): string | undefined {
  const part = parts.get(name);
  return part && new TextDecoder().decode(part);
}
