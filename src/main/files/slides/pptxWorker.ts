/** The thread in which a presentation becomes a PowerPoint file: one with photos takes seconds. */
import { parentPort, workerData } from 'node:worker_threads';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import PptxModule from 'pptxgenjs';
import { isSafeLink } from '#shared/externalUrl.ts';
import {
  DEFAULT_FONT_SIZE,
  fitScale,
  type Presentation,
  type Slide,
  type SlideElement,
  type SlideParagraph,
  type SlideRect,
  type SlideRun,
  type SlideTheme,
  textDefaults,
} from '#shared/slides/index.ts';
import { readPicture } from '../office/readPicture.ts';
import { sanitizeDocxText } from '../office/xmlText.ts';

/**
 * At run time the default import is the class itself, whereas its types look for it one level
 * deeper.
 */
const Writer = PptxModule as unknown as typeof PptxModule.default;
type Deck = InstanceType<typeof Writer>;
type WrittenSlide = ReturnType<Deck['addSlide']>;
type Text = PptxModule.default.TextProps;

const POINTS_PER_INCH = 72;
/**
 * There is no left arrow: one that was imported arrives as a right arrow with a rotation of 180.
 */
const PRESETS = {
  rect: 'rect',
  ellipse: 'ellipse',
  line: 'line',
  triangle: 'triangle',
  arrow: 'rightArrow',
} as const;

/** Six hexadecimal digits, or nothing. */
function toColor(color: string | undefined): string | undefined {
  // "#1af" becomes "11AAFF", each digit doubled. Names such as "red" and colors with an alpha part
  // give undefined, and the callers then leave the color out.
  const digits = /^#([\da-f]{6}|[\da-f]{3})$/i.exec(color?.trim() ?? '')?.[1]?.toUpperCase();
  return digits?.length === 3 ? digits.replaceAll(/./g, '$&$&') : digits;
}

/** The writer puts the name into its XML as it is. */
const firstFontFace = (fonts: string): string =>
  sanitizeDocxText(fonts.split(',')[0] ?? '')
    .trim()
    .replaceAll(/^'|'$|["<>&]/g, '');

const inInches = ({ x, y, w, h }: SlideRect) => ({
  x: x / POINTS_PER_INCH,
  y: y / POINTS_PER_INCH,
  w: w / POINTS_PER_INCH,
  h: h / POINTS_PER_INCH,
});

async function writeDeck({ width, height, theme, slides }: Presentation, title: string) {
  const deck = new Writer();
  Object.assign(deck, { title: sanitizeDocxText(title), subject: '', author: '', company: '' });
  // The deck gets a page of exactly its own size: 720 by 405 points become 10 by 5.625 inches. The
  // layout must be defined before the next line can choose it.
  deck.defineLayout({ name: 'TAVRIN', width: width / POINTS_PER_INCH, height: height / POINTS_PER_INCH });
  deck.layout = 'TAVRIN';
  deck.theme = {
    headFontFace: firstFontFace(theme.fontHeading),
    bodyFontFace: firstFontFace(theme.fontBody),
  };
  const warnings: string[] = [];
  for (const slide of slides) exportSlide(deck, slide, theme, warnings);
  const bytes = (await deck.write({ outputType: 'uint8array' })) as Uint8Array;
  return { bytes: withOnePropertySetPerParagraph(bytes), warnings };
}

function exportSlide(deck: Deck, slide: Slide, theme: SlideTheme, warnings: string[]): void {
  const written = deck.addSlide();
  // With `||` an empty color also falls back to the theme's background.
  const color = toColor(slide.background?.color || theme.palette.background);
  if (color) written.background = { color };
  if (slide.notes) written.addNotes(sanitizeDocxText(slide.notes));
  // Elements are added in their order in the deck, so later ones lie on top, as in the editor.
  for (const element of slide.elements) addElement(written, element, theme, warnings);
}

function addElement(slide: WrittenSlide, element: SlideElement, theme: SlideTheme, warnings: string[]): void {
  const { id, rect, rotation, style, content } = element;
  const box = { ...inInches(rect), ...(rotation !== undefined && { rotate: rotation }) };
  // A color that cannot be read drops its fill or line altogether; a line without a width is drawn
  // one point wide.
  const [fill, stroke] = [toColor(style.fill), toColor(style.stroke)];
  const paint = {
    ...(fill && { fill: { color: fill } }),
    ...(stroke && { line: { color: stroke, width: style.strokeWidth ?? 1 } }),
  };

  if (content.kind === 'shape') {
    slide.addShape(PRESETS[content.shape], { ...box, ...paint });
  } else if (content.kind === 'text') {
    if (content.paragraphs.every(({ runs }) => runs.length === 0)) return;
    // The list is flat: where one paragraph ends and the next begins is told only by the options
    // that paragraphToPptxTexts sets.
    const texts = content.paragraphs.flatMap(paragraphToPptxTexts);
    // PowerPoint's own default is black, also on a dark slide.
    const defaults = textDefaults(element, theme);
    const color = toColor(defaults.color);
    slide.addText(texts, {
      ...box,
      ...paint,
      ...(color && { color }),
      fontFace: firstFontFace(defaults.fontFamily),
      fontSize: DEFAULT_FONT_SIZE,
      valign: style.anchor ?? 'top',
      // Another machine's fonts may need more room.
      fit: 'shrink',
      margin: style.padding ?? 0,
    });
  } else if (/^data:image\/[\w+.-]+;base64,/.test(content.src)) {
    const altText = sanitizeDocxText(content.originalName ?? '');
    // The picture's own place comes after `box` and overrides it, while the rotation from `box`
    // remains.
    slide.addImage({ ...box, ...inInches(pictureRect(content.src, rect)), data: content.src, altText });
  } else {
    warnings.push(
      `The picture "${content.originalName ?? (content.src.slice(0, 60) || id)}" is not stored in the deck and was left out. Save it to your computer, add it to the slide with "Add picture", and export again.`,
    );
  }
}

/** In the middle of its box and in its own proportions, as the editor shows it. */
function pictureRect(dataUrl: string, box: SlideRect): SlideRect {
  try {
    const picture = readPicture(Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64'));
    // With a scale of 0.75, a picture of 400 by 200 in a box of 300 by 300 becomes 300 by 150 and
    // moves down by 75, half of the height left over.
    const scale = fitScale(picture, { width: box.w, height: box.h });
    const [w, h] = [picture.width * scale, picture.height * scale];
    // A picture that reports no width or height would vanish, so it gets the whole box.
    return w > 0 && h > 0 ? { x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2, w, h } : box;
  } catch {
    // One of unknown size fills the box.
    return box;
  }
}

function paragraphToPptxTexts({ runs, align, bullet, level }: SlideParagraph): Text[] {
  // The first run sets the measure for the paragraph: at size 16 the space after it is 4, a disc
  // is indented by 20 and a number by 24.
  const size = runs[0]?.fontSize ?? DEFAULT_FONT_SIZE;
  const own = {
    paraSpaceAfter: size / 4,
    ...(bullet === 'disc' && { bullet: { indent: size * 1.25 } }),
    ...(bullet === 'number' && { bullet: { type: 'number', indent: size * 1.5 } as const }),
    ...(level && { indentLevel: level }),
  };
  // An empty line makes room between two others.
  const texts = (runs.length > 0 ? runs : [{ text: '' }]).flatMap(runToPptxText);
  // The paragraph's properties go to its first text only, the alignment to every one, and the end
  // mark to the last. `Object.assign` ignores the false and undefined entries.
  for (const [index, { options }] of texts.entries()) {
    // The writer ends a paragraph after a run with `breakLine`, and wherever the alignment changes.
    Object.assign(
      options,
      index === 0 && own,
      align && { align },
      index === texts.length - 1 && { breakLine: true },
    );
  }
  return texts;
}

/** One text for each line of the run: left to the writer, a line feed would begin a paragraph. */
function runToPptxText(run: SlideRun): Required<Text>[] {
  const color = toColor(run.color);
  // "a\nb" gives "a" and then "b" with a soft break before it, both in the look of the run. Even
  // an empty text gives one piece, so each paragraph has a text to carry its properties. A link
  // that isSafeLink turns down leaves its words without a link.
  return sanitizeDocxText(run.text)
    .split(/\r?\n/)
    .map((text, index) => ({
      text,
      options: {
        ...(index > 0 && { softBreakBefore: true }),
        ...(run.bold && { bold: true }),
        ...(run.italic && { italic: true }),
        ...(run.underline && { underline: { style: 'sng' } }),
        ...(run.fontSize && { fontSize: run.fontSize }),
        ...(run.fontFamily && { fontFace: firstFontFace(run.fontFamily) }),
        ...(color && { color }),
        ...(run.link && isSafeLink(run.link) && { hyperlink: { url: new URL(run.link).href } }),
      },
    }));
}

/** The writer repeats a paragraph's properties before each later run, which costs it its bullet. */
function withOnePropertySetPerParagraph(bytes: Uint8Array): Uint8Array {
  const parts = unzipSync(bytes);
  for (const [path, part] of Object.entries(parts)) {
    if (!/^ppt\/slides\/slide\d+\.xml$/.test(path)) continue;
    // Only properties that directly follow `<a:p>` are kept; those before later runs go. Elements
    // that close themselves are not matched, because the match would otherwise run on to some
    // later closing tag and swallow the text between.
    parts[path] = strToU8(strFromU8(part).replaceAll(/(?<!<a:p>)<a:pPr\b[^>/]*>.*?<\/a:pPr>/g, ''));
  }
  // Pictures are packed already.
  const files = Object.entries(parts).filter(([path]) => !path.endsWith('/'));
  // Level 0 stores the pictures as they are, since compressing them again would cost time and gain
  // little.
  const level = (path: string) => (path.startsWith('ppt/media/') ? 0 : 6);
  return zipSync(Object.fromEntries(files.map(([path, part]) => [path, [part, { level: level(path) }]])));
}

/**
 * The work starts as soon as the thread does, with its input in `workerData`, and ends in a single
 * message with the bytes and the warnings. If writing fails, no message is sent and the thread's
 * `error` event tells the parent.
 */
const { presentation, title } = workerData as { presentation: Presentation; title: string };
parentPort?.postMessage(await writeDeck(presentation, title));
