/*
 * Builds a deck of 20 slides with a picture on each and times its export to PDF and PowerPoint,
 * then times a Word export of one larger picture. The PDF is drawn in a hidden browser page, so
 * the pages are opened for the whole run and stopped at its end. The exports are awaited one after
 * another and do not compete for time.
 */
import { randomBytes } from 'node:crypto';
import { createPptxExporter } from '#main/documents/export/pptxExporter.ts';
import { renderPresentationPdfHtml, slidePaper } from '#main/documents/export/slidePages.ts';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { WIDE_PNG } from '#main/files/office/office.fixture.ts';
import { createPageRenderer } from '#main/platform/index.ts';
import { createHiddenPages } from '#main/platform/window/hiddenPages.ts';
import { createElement, marpToPresentation } from '#shared/slides/index.ts';
import type { Figure } from './measuring.ts';

/** As heavy to carry as a photo, though quicker to draw. */
const picture = (bytes: number) =>
  `data:image/png;base64,${Buffer.concat([Buffer.from(WIDE_PNG, 'base64'), randomBytes(bytes)]).toString('base64')}`;

/** Exports with far more pictures than would fit into an address. */
export async function run(): Promise<Figure[]> {
  const deck = marpToPresentation(
    Array.from({ length: 20 }, (_, at) => `# Slide ${at}\n- A point`).join('\n\n---\n'),
  );
  // One picture of 1,000,000 random bytes for each of 20 slides gives the 20 MB of the figure's
  // name. In base64 they grow by a third, to about 27 million characters.
  for (const slide of deck.slides) {
    slide.elements.push(createElement(deck, { content: { kind: 'image', src: picture(1_000_000) } }));
  }
  const pages = createHiddenPages({ browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium' });
  // Runs the work once, without a warm-up, so the figure includes whatever a first export has to
  // load.
  const timed = async (name: string, limit: number, work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    return { name: `exports: ${name}`, value: performance.now() - start, unit: 'ms', limit };
  };
  try {
    const { toPdf } = createPageRenderer(pages.openHiddenPage);
    return [
      await timed('PDF of 20 slides with 20 MB of pictures', 10_000, () =>
        toPdf(renderPresentationPdfHtml(deck), { format: slidePaper(deck) }),
      ),
      await timed('the same as PowerPoint', 5_000, () => createPptxExporter().exportPresentation(deck)),
      await timed('Word file with a picture of 8 MB', 5_000, () =>
        exportMarkdownToDocx(`![](${picture(8_000_000)})`, ''),
      ),
    ];
  } finally {
    // Runs after a failed export too, so that no browser outlives the benchmark.
    await pages.stop();
  }
}
