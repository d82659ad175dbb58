/*
 * Runs the renderer with pages of a real browser and with a made-up page that never loads.
 * Counters around opening and closing show the limit on open pages and that places are given back.
 */
import { afterAll, expect, test } from 'vitest';
import { createHiddenPages } from '../window/hiddenPages.ts';
import { createPageRenderer, PageRenderError } from './createPageRenderer.ts';

const pages = createHiddenPages({ browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium' });
afterAll(() => pages.stop());

test('documents become PDF pages and images of the size asked for, many at once', async () => {
  let open = 0;
  let most = 0;
  const renderer = createPageRenderer(async () => {
    // Counted before the page opens, so pages still opening add to the peak.
    open += 1;
    most = Math.max(most, open);
    const page = await pages.openHiddenPage();
    return {
      ...page,
      async close() {
        open -= 1;
        await page.close();
      },
    };
  });
  // Not awaited yet: with the PDF below, six jobs compete for two places and four wait in line.
  const images = Array.from({ length: 5 }, () =>
    renderer.toPng('<body style="background: teal">', { width: 40, height: 30, scale: 2 }),
  );
  const pdf = Buffer.from(await renderer.toPdf('<p>one</p><p style="break-before: page">two</p>'));
  // The word boundary leaves out /Type /Pages, the page tree.
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(2);
  for (const image of await Promise.all(images)) {
    const png = Buffer.from(image);
    // A PNG has its width and height at bytes 16 and 20: 40 by 30 at scale 2 gives 80 by 60.
    expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([80, 60]);
  }
  expect({ open, most }).toEqual({ open: 0, most: 2 });
});

test('a page that never finishes is closed and gives its place free', async () => {
  let closed = 0;
  const renderer = createPageRenderer(
    async () => ({
      setHtml: () => new Promise(() => {}),
      pdf: () => Promise.reject(new Error('not reached')),
      png: () => Promise.reject(new Error('not reached')),
      close: async () => void (closed += 1),
    }),
    { timeoutMs: 20 },
  );
  // Six jobs in two places: the last four start only because timeouts free the places.
  const results = await Promise.allSettled(Array.from({ length: 6 }, () => renderer.toPdf('')));
  expect(
    results.every((result) => result.status === 'rejected' && result.reason instanceof PageRenderError),
  ).toBe(true);
  expect(closed).toBe(6);
});

test('a browser that gives up in the middle is no riddle for the owner, and the next document gets another', async () => {
  const renderer = createPageRenderer(async () => {
    const page = await pages.openHiddenPage();
    return { ...page, pdf: () => pages.stop().then(() => page.pdf()) };
  });
  await expect(renderer.toPdf('<p>one</p>')).rejects.toBeInstanceOf(PageRenderError);
  expect(await renderer.toPng('<p>two</p>', { width: 40, height: 30 })).toBeTruthy();
});
