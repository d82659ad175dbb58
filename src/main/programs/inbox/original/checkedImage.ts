/** What an image is and how large it unpacks, by its own bytes. Nothing is decoded. */
import {
  EMAIL_IMAGE_LIMITS,
  EMAIL_IMAGE_MAX_FRAMES,
  EMAIL_IMAGE_MAX_PIXELS,
  EMAIL_IMAGE_MAX_SIDE,
} from './limits.ts';

type ImageType = `image/${'png' | 'jpeg' | 'gif' | 'webp' | 'bmp'}`;

/**
 * `bytes` is the buffer that was passed in, not a copy, and `mimeType` comes from its signature.
 */
export interface CheckedImage {
  mimeType: ImageType;
  bytes: Buffer<ArrayBuffer>;
  /** Of all its frames. */
  pixels: number;
}

/**
 * `frames` is set by `gifSize` alone; without it `checkedImage` counts one.
 */
interface Size {
  width: number;
  height: number;
  frames?: number;
}

/**
 * Null means an unknown type, an unreadable size or a limit passed; a value equal to its limit is
 * accepted. The side and the single frame are judged before the total, so a GIF of 2 by 2 with 3
 * frames counts 12 pixels, but one huge frame fails by itself.
 */
export function checkedImage(bytes: Buffer<ArrayBuffer>): CheckedImage | null {
  const mimeType = sniffImage(bytes);
  const size = mimeType && imageDimensions(bytes, mimeType);
  if (!mimeType || !size) return null;
  const { width, height, frames = 1 } = size;
  if (Math.max(width, height) > EMAIL_IMAGE_MAX_SIDE || width * height > EMAIL_IMAGE_MAX_PIXELS) return null;
  const pixels = width * height * frames;
  return pixels > EMAIL_IMAGE_LIMITS.totalPixels ? null : { mimeType, bytes, pixels };
}

/**
 * Latin-1 turns each byte into one character, so marks above 0x7f compare correctly. A buffer that
 * is too short gives a shorter string and thus false.
 */
const has = (bytes: Buffer, at: number, mark: string) =>
  bytes.toString('latin1', at, at + mark.length) === mark;

function sniffImage(bytes: Buffer): ImageType | null {
  if (has(bytes, 0, '\x89PNG\r\n\x1a\n')) return 'image/png';
  if (has(bytes, 0, '\xff\xd8\xff')) return 'image/jpeg';
  if (has(bytes, 0, 'GIF87a') || has(bytes, 0, 'GIF89a')) return 'image/gif';
  // RIFF also holds other formats, such as WAV, so the name at byte 8 decides.
  if (has(bytes, 0, 'RIFF') && has(bytes, 8, 'WEBP')) return 'image/webp';
  return has(bytes, 0, 'BM') ? 'image/bmp' : null;
}

function imageDimensions(bytes: Buffer, mimeType: ImageType): Size | null {
  const size = {
    'image/png': pngSize,
    'image/jpeg': jpegSize,
    'image/gif': gifSize,
    'image/webp': webpSize,
    'image/bmp': bmpSize,
  }[mimeType](bytes);
  return size && size.width > 0 && size.height > 0 ? size : null;
}

function pngSize(bytes: Buffer): Size | null {
  // IHDR has to be the first chunk: 8 bytes of signature and 4 of length precede its name, and the
  // two sizes end at byte 24.
  if (bytes.length < 24 || !has(bytes, 12, 'IHDR')) return null;
  return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
}

function bmpSize(bytes: Buffer): Size | null {
  if (bytes.length < 26) return null;
  // A negative height means that the rows run from the top.
  return { width: Math.abs(bytes.readInt32LE(18)), height: Math.abs(bytes.readInt32LE(22)) };
}

function webpSize(bytes: Buffer): Size | null {
  if (bytes.length < 30) return null;
  // The extended form stores each side less one in three bytes, so 29 means 30.
  if (has(bytes, 12, 'VP8X'))
    return { width: 1 + bytes.readUIntLE(24, 3), height: 1 + bytes.readUIntLE(27, 3) };
  if (has(bytes, 12, 'VP8L')) {
    // Two 14-bit sides, each less one, are packed into these 32 bits: 30 by 20 is 29 + 19 * 16384
    // = 311325.
    const bits = bytes.readUInt32LE(21);
    return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >>> 14) & 0x3fff) };
  }
  if (!has(bytes, 12, 'VP8 ')) return null;
  // The upper two bits of each field are a scaling hint, not part of the size.
  return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
}

/**
 * C4, C8 and CC lie in the range of the frame markers but do not start a frame.
 */
const startsFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;
const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

/**
 * Hops from marker to marker behind the two opening bytes. A segment's length includes its own two
 * bytes but not the marker, hence the 2 that is added. Each step moves forward, so the loop ends
 * even on damaged input.
 */
function jpegSize(bytes: Buffer): Size | null {
  for (let at = 2; at + 9 < bytes.length;) {
    const marker = bytes[at + 1] ?? 0;
    // FF 00 is no marker. A decoder reads on behind it, and would find another frame than a jump from here does.
    if (bytes[at] !== 0xff || marker === 0) return null;
    if (startsFrame(marker)) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    if (marker === 0xff) at += 1;
    else at += hasNoLength(marker) ? 2 : 2 + bytes.readUInt16BE(at + 2);
  }
  return null;
}

/** The length of the colour table that a packed byte announces. */
const gifTable = (packed = 0) => (packed & 0x80 ? 3 * 2 ** ((packed & 7) + 1) : 0);

/**
 * Each block is a length byte and that many bytes, and a zero ends the row. On a cut file the
 * result can lie beyond the end, which the loop in `gifSize` checks.
 */
function afterSubBlocks(bytes: Buffer, start: number): number {
  let at = start;
  for (let length = bytes[at]; length; length = bytes[at]) at += length + 1;
  return at + 1;
}

function gifSize(bytes: Buffer): Size | null {
  if (bytes.length < 13) return null;
  let width = bytes.readUInt16LE(6);
  let height = bytes.readUInt16LE(8);
  let frames = 0;
  for (let at = 13 + gifTable(bytes[10]); at < bytes.length && bytes[at] !== 0x3b;) {
    if (bytes[at] === 0x21) {
      at = afterSubBlocks(bytes, at + 2);
      continue;
    }
    if (bytes[at] !== 0x2c || at + 10 > bytes.length || ++frames > EMAIL_IMAGE_MAX_FRAMES) return null;
    // A frame that reaches beyond the screen widens it.
    width = Math.max(width, bytes.readUInt16LE(at + 1) + bytes.readUInt16LE(at + 5));
    height = Math.max(height, bytes.readUInt16LE(at + 3) + bytes.readUInt16LE(at + 7));
    // Skips the descriptor of 10 bytes, the frame's own colour table and the one byte of code size
    // ahead of the data.
    at = afterSubBlocks(bytes, at + 10 + gifTable(bytes[at + 9]) + 1);
  }
  return frames > 0 ? { width, height, frames } : null;
}
