/** An export must carry its pictures with it: our own addresses mean nothing elsewhere. */
import { getDb } from '#main/db/index.ts';
import type { Presentation } from '#shared/slides/index.ts';
import { getAttachment, parseAttachmentUrl } from '../record/attachments.ts';

/** An attachment as a data URL; any other address as it is. */
export function embeddedPicture(url: string): string {
  const named = parseAttachmentUrl(url);
  const attachment = named && getAttachment(getDb(), named.artifactId, named.key);
  return attachment ? `data:${attachment.mimeType};base64,${attachment.bytes.toString('base64')}` : url;
}

export const pictureLeftOut = (name: string): string =>
  `The picture "${name.slice(0, 60)}" is not stored in the document and was left out. Paste it into the document to include it.`;

/** Changes the presentation in place, and answers the names of the pictures that are still elsewhere. */
export function embedSlidePictures({ slides }: Presentation): string[] {
  const missing: string[] = [];
  for (const { content } of slides.flatMap((slide) => slide.elements)) {
    if (content.kind !== 'image') continue;
    content.src = embeddedPicture(content.src);
    if (!content.src.startsWith('data:')) missing.push(content.originalName ?? content.src);
  }
  return missing;
}
