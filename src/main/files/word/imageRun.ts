import { ImageRun } from 'docx';
import { sanitizeDocxText } from '../office/xmlText.ts';

/** Pixels. A larger picture is scaled down to fit, in its own proportions. */
const MAX_WIDTH = 400;
const MAX_HEIGHT = 300;

interface Picture {
  type: 'png' | 'jpg' | 'gif' | 'bmp';
  width: number;
  height: number;
}

/** Only a picture that the text itself holds is embedded: nothing is fetched. */
export function tryCreateImageRun(source: string, alt: string, warnings: string[]): ImageRun | undefined {
  if (!source) return undefined;
  if (!source.startsWith('data:')) {
    warnings.push(`Skipped non-data-URI image: ${alt || source.slice(0, 60)}`);
    return undefined;
  }
  const prefix = /^data:image\/[\w.+-]+;base64,/.exec(source)?.[0];
  if (!prefix) return undefined;
  try {
    const data = Buffer.from(source.slice(prefix.length), 'base64');
    const { type, width, height } = readPicture(data);
    if (width <= 0 || height <= 0) throw new Error('The picture has no size.');
    const scale = Math.min(1, MAX_WIDTH / width, MAX_HEIGHT / height);
    return new ImageRun({
      type,
      data,
      transformation: { width: width * scale, height: height * scale },
      altText: { name: 'Picture', description: sanitizeDocxText(alt) },
    });
  } catch {
    warnings.push(`Failed to embed image: ${alt || 'unknown'}`);
    return undefined;
  }
}

/** Goes by the bytes, not by what the address calls them. Fails on a kind that Word may not show. */
function readPicture(data: Buffer): Picture {
  const begins = (signature: string) => data.toString('latin1', 0, signature.length) === signature;
  if (begins('\x89PNG')) return { type: 'png', width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
  if (begins('GIF8')) return { type: 'gif', width: data.readUInt16LE(6), height: data.readUInt16LE(8) };
  // Rows that are stored from the top have a negative height.
  if (begins('BM'))
    return { type: 'bmp', width: data.readInt32LE(18), height: Math.abs(data.readInt32LE(22)) };
  if (begins('\xFF\xD8')) return readJpeg(data);
  throw new Error('This kind of picture cannot be embedded.');
}

/** The size stands in the frame header, behind any number of other segments. Fails at the end of the data. */
function readJpeg(data: Buffer): Picture {
  for (let at = 2; ;) {
    const marker = data.readUInt8(at + 1);
    const isFrameHeader = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrameHeader)
      return { type: 'jpg', width: data.readUInt16BE(at + 7), height: data.readUInt16BE(at + 5) };
    at += marker === 0xff ? 1 : 2 + data.readUInt16BE(at + 2);
  }
}
