/*
 * Builds Office archives in memory from a map of part names to contents, and reads single parts
 * back out. Text and bytes can be mixed, as both become buffers before they are zipped.
 */
import { strFromU8, unzipSync, zipSync } from 'fflate';

export const zipOf = (parts: Record<string, string | Uint8Array>): Buffer =>
  Buffer.from(
    zipSync(Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, Buffer.from(part)]))),
  );

/**
 * A missing part reads as an empty string, so it looks the same as an empty one.
 */
export const partOf = (file: Uint8Array, name: string): string =>
  strFromU8(unzipSync(file)[name] ?? new Uint8Array());

/** The smallest Word file around the XML of a body. */
export const wordFile = (body: string, more: Record<string, string | Uint8Array> = {}): Buffer =>
  zipOf({
    'word/document.xml': `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
    ...more,
  });

/** A red picture of 800 by 200 pixels. */
export const WIDE_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAyAAAADIAQMAAAAqQRdZAAAAA1BMVEXMIiJNHVU6AAAAKklEQVR42u3BMQEAAADCoPVPbQlPoAAAAAAAAAAAAAAAAAAAAAAAAADgZ07oAAHDBjF+AAAAAElFTkSuQmCC';
