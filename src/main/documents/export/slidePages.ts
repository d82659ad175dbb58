/** A presentation as pages of HTML that need nothing from outside. */
import { escapeHtml } from '#shared/escapeHtml.ts';
import { isSafeLink } from '#shared/externalUrl.ts';
import {
  baseSlideCss,
  cssText,
  elementStyle,
  paragraphClass,
  paragraphStyle,
  type Presentation,
  runStyle,
  type Slide,
  type SlideElement,
  type SlideParagraph,
  type SlideRun,
  type SlideStyle,
  slideStyle,
  type SlideTheme,
  textboxClass,
} from '#shared/slides/index.ts';

/**
 * Blocks whatever is not listed, so the page fetches nothing from the web. Styles and the
 * slideshow script stand inline in the page and need their exceptions; pictures come in as data
 * URLs.
 */
const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src 'self' data:; script-src 'unsafe-inline';";

const PX_PER_INCH = 96;
const POINTS_PER_INCH = 72;

/**
 * Brings its own leading space, so callers put it straight after the previous attribute. An empty
 * style gives an empty string and no attribute.
 */
function styleAttribute(style: SlideStyle): string {
  const text = cssText(style);
  return text && ` style="${escapeHtml(text)}"`;
}

function runToHtml(run: SlideRun): string {
  // The tail that both tags share: it ends the opening tag and adds the text. Escaping comes
  // before the line breaks are put in, or the <br/> itself would be shown as text.
  const rest = `${styleAttribute(runStyle(run))}>${escapeHtml(run.text).replaceAll('\n', '<br/>')}`;
  // A link that isSafeLink refuses loses only its address; the text stays, as a span.
  return run.link && isSafeLink(run.link)
    ? `<a href="${escapeHtml(run.link)}"${rest}</a>`
    : `<span${rest}</span>`;
}

function paragraphToHtml(paragraph: SlideParagraph): string {
  const marker = paragraph.bullet === 'disc' ? '<span class="tavrin-bullet-marker">•</span>' : '';
  const style = styleAttribute(paragraphStyle(paragraph));
  return `<div class="${paragraphClass(paragraph)}"${style}>${marker}${paragraph.runs.map(runToHtml).join('')}</div>`;
}

function contentToHtml(element: SlideElement): string {
  const { content } = element;
  switch (content.kind) {
    case 'text':
      return `<div class="${textboxClass(element)}">${content.paragraphs.map(paragraphToHtml).join('')}</div>`;
    // Relies on embedSlidePictures having run on the deck, which turns stored attachments into
    // data URLs.
    case 'image':
      // The page can load no other, and would show a broken picture.
      if (!content.src.startsWith('data:')) return '';
      return `<img src="${escapeHtml(content.src)}" alt="${escapeHtml(content.originalName ?? '')}" class="tavrin-image">`;
    // Has nothing inside: what is seen of it comes from the style that elementToHtml puts on the
    // surrounding div.
    case 'shape':
      return '';
  }
}

const elementToHtml = (element: SlideElement): string =>
  `<div class="tavrin-element tavrin-el-${element.type}" data-id="${escapeHtml(element.id)}"${styleAttribute(elementStyle(element))}>${contentToHtml(element)}</div>`;

/** The first slide is the active one from the start: hidden pages and the previews of mail programs run no script. */
function slideToHtml(slide: Slide, width: number, height: number, theme: SlideTheme, index: number): string {
  // The size and theme belong to the whole deck, so they are passed along to each slide.
  const style = styleAttribute(slideStyle(slide, { width, height, theme }));
  return `<section class="tavrin-slide${index === 0 ? ' tavrin-active' : ''}" id="tavrin-slide-${index + 1}"${style}>${slide.elements.map(elementToHtml).join('')}</section>`;
}

const slidesToHtml = ({ slides, width, height, theme }: Presentation): string[] =>
  slides.map((slide, index) => slideToHtml(slide, width, height, theme, index));

/**
 * Escapes the title only. The css and body go in as they are, so callers must pass finished
 * markup.
 */
const page = (title: string, css: string, body: string): string => `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>${baseSlideCss()}${css}</style>
</head>
<body>
${body}
</body>
</html>
`;

/**
 * Runs in the exported page, with the deck's size written in as numbers. The smaller ratio wins,
 * so a slide is never cut off: a 960 × 540 deck in a 1280 × 1080 window gets min(1.33, 2) = 1.33.
 * All slides are scaled together, so stepping needs no new fit. Before the first slide and after
 * the last, the lookup finds nothing and the current one stays. The fit is repeated after two
 * frames and after loading, in case the window's size settles late.
 */
const slideshowScript = ({ width, height }: Presentation): string => `(() => {
  const slides = [...document.querySelectorAll('.tavrin-slide')];
  let current = 0;
  const fit = () => {
    const view = window.visualViewport ?? { width: innerWidth, height: innerHeight };
    const scale = Math.min(view.width / ${width}, view.height / ${height});
    for (const slide of slides) slide.style.transform = 'scale(' + scale + ')';
  };
  addEventListener('keydown', (event) => {
    const [next, previous] = [current + 1, current - 1];
    const wanted = {
      ArrowRight: next, ArrowDown: next, ' ': next, PageDown: next,
      ArrowLeft: previous, ArrowUp: previous, PageUp: previous,
      Home: 0, End: slides.length - 1,
    }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    if (!slides[wanted]) return;
    slides[current].classList.remove('tavrin-active');
    slides[(current = wanted)].classList.add('tavrin-active');
  });
  fit();
  addEventListener('resize', fit);
  window.visualViewport?.addEventListener('resize', fit);
  document.addEventListener('fullscreenchange', fit);
  requestAnimationFrame(() => requestAnimationFrame(fit));
  addEventListener('load', () => [0, 50, 200].forEach((ms) => setTimeout(fit, ms)));
})();`;

/** One slide at a time, stepped with the keyboard. `scale` holds until the page's script has fitted it. */
export function renderPresentationDocumentHtml(
  presentation: Presentation,
  { title = '', scale = 1 } = {},
): string {
  // Only the active slide is displayed. `flex: none` keeps a slide at its own size inside the
  // stage, so that the transform alone decides how large it looks, growing or shrinking from the
  // centre.
  const css = `
html { margin: 0; padding: 0; background: #000; position: fixed; inset: 0; overflow: hidden; }
body { margin: 0; padding: 0; width: 100%; height: 100%; min-height: 100%; min-height: 100dvh; overflow: hidden; background: #000; }
.tavrin-stage { position: absolute; inset: 0; display: flex; align-items: center; justify-content: center; width: 100%; height: 100%; box-sizing: border-box; }
.tavrin-slide { display: none; flex: none; transform-origin: center; transform: scale(${scale}); }
.tavrin-slide.tavrin-active { display: block; }
`;
  const stage = `<div class="tavrin-stage">${slidesToHtml(presentation).join('\n')}</div>`;
  // The script must follow the stage, because it collects the slides as soon as it runs.
  return page(title, css, `${stage}\n<script>${slideshowScript(presentation)}</script>`);
}

/** It is the deck's own size in inches, as in PowerPoint. */
export const slidePaper = ({ width, height }: Presentation) => ({
  width: width / POINTS_PER_INCH,
  height: height / POINTS_PER_INCH,
});

/** Every slide fills one sheet of `slidePaper`. */
export function renderPresentationPdfHtml(presentation: Presentation, title = ''): string {
  // Deck units are laid out as pixels but count as points on paper, so they are zoomed by 96 / 72.
  // A width of 960 becomes 1280 pixels, which is the 13.33 inches that slidePaper gives. The last
  // page drops its break, which could otherwise add an empty sheet.
  const css = `
html, body { margin: 0; padding: 0; }
.tavrin-pdf-page { width: 100%; height: 100vh; break-after: page; contain: strict; }
.tavrin-pdf-page:last-of-type { break-after: auto; }
.tavrin-slide { zoom: ${PX_PER_INCH / POINTS_PER_INCH}; }
`;
  const blocks = slidesToHtml(presentation).map((slide) => `<div class="tavrin-pdf-page">${slide}</div>`);
  return page(title, css, blocks.join('\n'));
}
