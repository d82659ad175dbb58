import { MAX_UNPACKED_BYTES, unpackArchive, UnreadableFileError } from '#main/files/index.ts';
import { inSlices } from '../inSlices.ts';
import { findSecret, type FoundSecret } from './findSecret.ts';

/** Where a line or a cell ends. Other tags may cut a key in two. */
const TEXT_END = /<\/(?:\w+:p|si|c|text|(?:dc|cp):\w+)>|<\w+:(?:br|tab)\b[^<>]*>/g;

/**
 * The first secret in a document's original file, which holds more than the document's text shows: what was deleted
 * since the import, comments, headers, notes, scripts. Of a PDF, the document's text is all that can be read.
 */
export async function scanFile(format: string, bytes: Buffer): Promise<FoundSecret | null> {
  if (format === 'pdf') return null;
  if (format === 'html') return findSecret(bytes.toString().replaceAll(/;base64,[A-Za-z\d+/=]*/g, ''));
  const parts = await unpackArchive(bytes, MAX_UNPACKED_BYTES).catch((error: unknown) => {
    if (error instanceof UnreadableFileError) return [];
    throw error;
  });
  const found = await inSlices(parts, ([path, part]) => {
    if (!/\.(?:xml|rels)$/i.test(path)) return null;
    const xml = new TextDecoder().decode(part);
    // The addresses of links stand in attributes.
    return findSecret(
      /\.rels$/i.test(path) ? xml : xml.replaceAll(TEXT_END, '\n').replaceAll(/<[^<>]*>/g, ''),
    );
  });
  return found.find(Boolean) ?? null;
}
