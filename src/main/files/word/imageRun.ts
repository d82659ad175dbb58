import { ImageRun } from 'docx';
import { readPicture } from '../office/readPicture.ts';
import { sanitizeDocxText } from '../office/xmlText.ts';

/** Pixels. A larger picture is scaled down to fit, in its own proportions. */
const MAX_WIDTH = 400;
const MAX_HEIGHT = 300;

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
