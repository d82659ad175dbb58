/** The first slide of a deck as a picture: drawn when it is first asked for, and kept until the deck changes. */
import { mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { pageRenderer } from '#main/contracts/desktop.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  DEFAULT_SLIDE_HEIGHT,
  DEFAULT_SLIDE_WIDTH,
  fitScale,
  readSlideContent,
} from '#shared/slides/index.ts';
import { getArtifact, requireArtifact } from '../record/readArtifacts.ts';
import { embedSlidePictures } from './pictures.ts';
import { renderPresentationDocumentHtml } from './slidePages.ts';

const log = createLogger('documents');

/** A deck may claim any size. */
const MAX_SIDE = 4096;

const cacheDir = () => join(getAppConfig().userDataDir, 'slide-thumbnails');
/**
 * Encoding keeps characters such as a slash out of the file name.
 */
const prefixOf = (artifactId: string) => `${encodeURIComponent(artifactId)}-`;

function renderSlideThumbnailPng(content: string): Promise<Uint8Array> {
  const { presentation } = readSlideContent(content);
  // One slide is enough for the picture, so the pictures of the others are never embedded.
  const deck = { ...presentation, slides: presentation.slides.slice(0, 1) };
  embedSlidePictures(deck);
  // Raises a small side to the default and caps a large one: 9000 becomes 4096. Each side is
  // limited by itself, so the proportions may change; fitScale gets the final size.
  const side = (own: number, least: number) => Math.min(MAX_SIDE, Math.max(least, Math.round(own)));
  const size = {
    width: side(deck.width, DEFAULT_SLIDE_WIDTH),
    height: side(deck.height, DEFAULT_SLIDE_HEIGHT),
  };
  return pageRenderer.toPng(renderPresentationDocumentHtml(deck, { scale: fitScale(deck, size) }), size);
}

export async function getSlideThumbnail(id: string): Promise<{ thumbnailDataUrl: string; cached: boolean }> {
  const { type, content, lastModified } = requireArtifact(id);
  if (type !== 'slides') {
    throw new ServiceError('BAD_REQUEST', 'Thumbnails are only supported for slide artifacts');
  }
  // The digits of lastModified are part of the name, so a changed deck misses the old picture and
  // is drawn anew.
  const path = join(cacheDir(), `${prefixOf(id)}${lastModified.replaceAll(/\D/g, '')}.png`);
  // Any failure to read counts as not cached.
  const kept = await readFile(path).catch(() => null);
  const png =
    kept ??
    (await renderSlideThumbnailPng(content ?? '').catch((cause: unknown) => {
      const reason = cause instanceof Error ? cause.message : String(cause);
      throw new ServiceError('INTERNAL_SERVER_ERROR', `Failed to render slide thumbnail: ${reason}`, {
        cause,
      });
    }));
  // The deck may have been changed or deleted while it was drawn.
  if (!kept && getArtifact(id)?.lastModified === lastModified) {
    mkdirSync(cacheDir(), { recursive: true });
    // Written beside and then renamed, so a reader never meets half a picture under the final
    // name. From the check to the cleanup nothing is awaited, so no other call in this process
    // comes between.
    writeFileSync(`${path}.part`, png);
    renameSync(`${path}.part`, path);
    cleanupSlideThumbnailCache(id, path);
  }
  return {
    thumbnailDataUrl: `data:image/png;base64,${Buffer.from(png).toString('base64')}`,
    cached: Boolean(kept),
  };
}

/** Never fails. */
export function cleanupSlideThumbnailCache(artifactId: string, keepPath?: string): void {
  const prefix = prefixOf(artifactId);
  // Wraps each step by itself: one file that cannot be removed does not keep the others, and a
  // missing folder counts as empty.
  const attempt = <T>(work: () => T): T | undefined => {
    try {
      return work();
    } catch (err) {
      log.debug({ err }, 'Thumbnails were not cleared');
      return undefined;
    }
  };
  for (const name of attempt(() => readdirSync(cacheDir())) ?? []) {
    const path = join(cacheDir(), name);
    // Another document's id may begin like this one.
    const isOwn = name.startsWith(prefix) && /^\d+\.png/.test(name.slice(prefix.length));
    if (isOwn && path !== keepPath) attempt(() => rmSync(path));
  }
}
