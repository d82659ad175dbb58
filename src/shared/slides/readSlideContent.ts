import { BUILTIN_LAYOUTS, DEFAULT_SLIDE_HEIGHT, DEFAULT_SLIDE_WIDTH, RECTS } from './layouts.ts';
import {
  generateSlideId,
  type Presentation,
  PresentationSchema,
  SCHEMA_VERSION,
  type Slide,
  type SlideElement,
  type SlideParagraph,
  type SlideRect,
  type SlideRun,
  type SlideTheme,
} from './presentation.ts';
import {
  extractFrontmatter,
  type ParsedSlide,
  parseSlideMarkdown,
  splitSlides,
  stripStyleBlock,
} from './slideMarkdown.ts';
import { resolveTheme } from './themes.ts';

interface SlideContent {
  format: 'json-v1';
  presentation: Presentation;
  convertedFromMarp: boolean;
}

/** For showing and exporting. Never fails: what is no presentation is read as slide markdown. */
export function readSlideContent(text: string): SlideContent {
  const stored = parsePresentation(text);
  return { format: 'json-v1', presentation: stored ?? marpToPresentation(text), convertedFromMarp: !stored };
}

/** What a deck says, slide by slide, each paragraph on a line and the speaker's notes last. */
export const slidesText = (text: string): string =>
  readSlideContent(text)
    .presentation.slides.map(({ elements, notes }) =>
      [
        ...elements.flatMap(({ content }) => (content.kind === 'text' ? content.paragraphs : [])),
        ...(notes ? [{ runs: [{ text: notes }] }] : []),
      ]
        .map(({ runs }) => runs.map((run) => run.text).join(''))
        .join('\n'),
    )
    .join('\n\n');

/**
 * For whoever writes the deck back: null for a damaged presentation, which would be replaced by slides that
 * show its JSON.
 */
export function readSlideContentForEditing(text: string): SlideContent | null {
  const content = readSlideContent(text);
  return content.convertedFromMarp && looksLikeJson(text) ? null : content;
}

const looksLikeJson = (text: string): boolean => text.trimStart().startsWith('{');

function parsePresentation(text: string): Presentation | undefined {
  if (!looksLikeJson(text)) return undefined;
  try {
    return PresentationSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}

export function marpToPresentation(markdown: string): Presentation {
  const { frontmatter, body } = extractFrontmatter(markdown.replaceAll('\r\n', '\n'));
  const theme = resolveTheme(frontmatter.theme);
  const slides = splitSlides(stripStyleBlock(body)).map((text, index, all) =>
    parsedSlideToSlide(parseSlideMarkdown(text, index, all.length), theme),
  );
  return { ...emptyPresentation(theme), slides };
}

export function emptyPresentation(theme: SlideTheme): Presentation {
  return {
    schemaVersion: SCHEMA_VERSION,
    width: DEFAULT_SLIDE_WIDTH,
    height: DEFAULT_SLIDE_HEIGHT,
    theme,
    layouts: BUILTIN_LAYOUTS,
    slides: [],
  };
}

function parsedSlideToSlide(parsed: ParsedSlide, { palette }: SlideTheme): Slide {
  const { title, subtitle, bullets, isNumbered, columns, imageSrc, notes, layoutHint } = parsed;
  const isCover = layoutHint === 'title-slide';
  const isFullImage = layoutHint === 'image-full' && Boolean(imageSrc);
  const elements: SlideElement[] = [];
  // What opens the deck or a part of it is seen from the last row.
  const isPlate = !imageSrc && bullets.length === 0 && ['title-slide', 'section-header'].includes(layoutHint);

  if (title) {
    const rect = isFullImage ? RECTS.overlayTitle : isCover || isPlate ? RECTS.coverTitle : RECTS.title;
    const color = isPlate ? palette.background : palette.primary;
    const run = { text: title, bold: true, fontSize: isCover || isPlate ? 44 : 32, color };
    elements.push(makeTextElement('title', rect, [textParagraph(run)]));
  }
  if (subtitle) {
    const color = isPlate ? palette.background : palette.text;
    const run = { text: subtitle, bold: false, fontSize: 24, color };
    elements.push(
      makeTextElement('subtitle', isCover || isPlate ? RECTS.coverSubtitle : RECTS.subtitle, [
        textParagraph(run),
      ]),
    );
  }

  // What follows keeps clear of the headings, and the text of the picture beside it.
  const headingsEnd = isFullImage ? 0 : Math.max(0, ...elements.map(({ rect }) => rect.y + rect.h + 8));
  const belowHeadings = (rect: SlideRect): SlideRect => {
    const y = Math.max(rect.y, headingsEnd);
    return { ...rect, y, h: rect.y + rect.h - y };
  };
  const listOf = (texts: string[], fontSize: number): SlideParagraph[] => {
    const run = { fontSize, color: palette.text };
    return texts.map((text) => ({
      runs: [{ text, ...run }],
      bullet: isNumbered ? 'number' : 'disc',
      level: 0,
    }));
  };
  if (layoutHint === 'two-column' && columns.length === 2 && !imageSrc) {
    for (const [at, column] of columns.entries()) {
      const rect = belowHeadings(at === 0 ? RECTS.leftColumn : RECTS.rightColumn);
      // Both lists of one size, as large as the longer one allows.
      const fontSize = Math.min(...columns.map((one) => fittingSize([one.heading, ...one.bullets], rect)));
      const heading = textParagraph({ text: column.heading, bold: true, fontSize, color: palette.accent });
      elements.push(makeTextElement('body', rect, [heading, ...listOf(column.bullets, fontSize)]));
    }
  } else if (bullets.length > 0) {
    const rect = belowHeadings(imageSrc && !isFullImage ? RECTS.leftColumn : RECTS.body);
    elements.push(makeTextElement('body', rect, listOf(bullets, fittingSize(bullets, rect))));
  }
  if (imageSrc) {
    const image: SlideElement = {
      id: generateSlideId(),
      type: 'image',
      role: 'image',
      rect: isFullImage ? RECTS.fullImage : belowHeadings(RECTS.rightColumn),
      style: {},
      content: { kind: 'image', src: imageSrc },
    };
    // Drawn last, a picture that fills the slide would hide its text.
    if (isFullImage) elements.unshift(image);
    else elements.push(image);
  }
  return {
    id: generateSlideId(),
    layout: layoutHint,
    elements,
    ...(isPlate && { background: { color: palette.primary } }),
    ...(notes && { notes }),
  };
}

const textParagraph = (run: SlideRun): SlideParagraph => ({ runs: [run], align: 'left' });

/** A few words are read from the last row of a room; much text has to fit. */
const LIST_SIZES = [28, 24, 20];

/** The largest size at which a list fills at most two thirds of its place: its author will add a line. */
function fittingSize(texts: string[], { w, h }: SlideRect): number {
  const heightAt = (size: number) =>
    texts.reduce(
      (height, text) => height + (Math.ceil((text.length * size * 0.55) / w) * 1.3 + 0.25) * size,
      0,
    );
  return LIST_SIZES.find((size) => heightAt(size) <= (h * 2) / 3) ?? 20;
}

function makeTextElement(
  role: 'title' | 'subtitle' | 'body',
  rect: SlideRect,
  paragraphs: SlideParagraph[],
): SlideElement {
  return {
    id: generateSlideId(),
    type: 'textbox',
    role,
    rect,
    style: {},
    content: { kind: 'text', paragraphs },
  };
}
