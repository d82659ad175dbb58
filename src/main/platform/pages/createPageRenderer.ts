import { setTimeout as sleep } from 'node:timers/promises';
import type { PageRenderer } from '#main/contracts/desktop.ts';
import type { HiddenPage } from '../window/index.ts';

/** A hidden page did not become a file, or not in time. The message is written for the owner. */
export class PageRenderError extends Error {
  override readonly name = 'PageRenderError';

  constructor(cause: unknown) {
    super('This document could not be drawn. Try again, or make it shorter.', { cause });
  }
}

/** Each page costs as much memory as a browser tab; thumbnails are asked for by the dozen. */
const MOST_PAGES = 2;

export function createPageRenderer(
  openHiddenPage: () => Promise<HiddenPage>,
  { timeoutMs = 60_000 }: { timeoutMs?: number } = {},
): PageRenderer {
  let openPages = 0;
  const waiting: Array<() => void> = [];

  async function withPage<T>(html: string, work: (page: HiddenPage) => Promise<T>): Promise<T> {
    if (openPages < MOST_PAGES) openPages += 1;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      const page = await openHiddenPage();
      const finished = new AbortController();
      try {
        // A report full of photos takes longer: a second more for each megabyte.
        const limitMs = timeoutMs + html.length / 1000;
        const tooLate = sleep(limitMs, undefined, { signal: finished.signal }).then(() => {
          throw new Error(`Not drawn within ${limitMs} ms`);
        });
        return await Promise.race([page.setHtml(html).then(() => work(page)), tooLate]);
      } catch (error) {
        throw new PageRenderError(error);
      } finally {
        finished.abort();
        await page.close();
      }
    } finally {
      // The place goes straight to the next in line.
      const next = waiting.shift();
      if (next) next();
      else openPages -= 1;
    }
  }

  return {
    toPdf: (html, options) => withPage(html, (page) => page.pdf(options)),
    toPng: (html, options) => withPage(html, (page) => page.png(options)),
  };
}
