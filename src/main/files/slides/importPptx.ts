/*
 * Turns the bytes of a PowerPoint file into a checked presentation, with its plain text for the
 * index and a list of warnings. The order of the slides is settled first. Then each slide is read
 * with its layout and master, which supply places, looks, background and decorations that the
 * slide does not give itself. Pictures go through a writer handed in by the caller, so the import
 * does not know where they end up. A slide that cannot be parsed stays in the deck without
 * elements of its own, and a warning tells of it.
 */
import {
  BUILTIN_LAYOUTS,
  DEFAULT_SLIDE_WIDTH,
  generateSlideId,
  type Presentation,
  PresentationSchema,
  SCHEMA_VERSION,
  type SlideElement,
} from '#shared/slides/index.ts';
import type { Extraction } from '../formats.ts';
import { MAX_DECK_PICTURE_CHARS } from '../limits.ts';
import { type OfficePackage, openPackage } from '../office/officePackage.ts';
import { parseRels, relatedPart, rootIfReadable, rootOf } from '../office/relationships.ts';
import { attribute, childrenNamed, childrenOf, descend, type XmlNode } from '../office/xmlTree.ts';
import { Refusal } from '../refusals.ts';
import { DeckColors } from './DeckColors.ts';
import { parseNotesXml, parseSlideSize, parseTheme, shapeTreeOf } from './deckParts.ts';
import { type MediaWriter, parseSpTree, type SlideSource } from './parseElements.ts';
import { Placement, placeholderOf } from './placement.ts';
import { lookOf } from './textLook.ts';

/**
 * Anchored at both ends, so that the relationship parts under ppt/slides/_rels are not taken for
 * slides.
 */
const SLIDE_PART = /^ppt\/slides\/slide\d+\.xml$/;
/** A picture of this share of a slide's width fills it. */
const FULL_IMAGE_SHARE = 0.7;

/** Pictures stand in the deck as data addresses, which every export can embed, and never touch the disk. */
export function extractPptx(bytes: Buffer): Extraction {
  // One budget for the whole deck, counted in base64 characters and used up picture by picture.
  let room = MAX_DECK_PICTURE_CHARS;
  const { presentation, plaintext } = doImport(bytes, {
    write(_fileName, picture, mimeType) {
      // Base64 writes four characters for every three bytes begun: 10 bytes give 4 groups, so 16
      // characters. Reckoning this first spares encoding a picture that will not fit.
      const length = Math.ceil(picture.length / 3) * 4;
      // The room stays as it was, so a smaller picture further on may still fit.
      if (length > room) return null;
      room -= length;
      return `data:${mimeType};base64,${Buffer.from(picture).toString('base64')}`;
    },
  });
  // The warnings need no place of their own here, since doImport also puts them into the
  // presentation.
  return { content: JSON.stringify(presentation), indexText: plaintext };
}

/** A PowerPoint file as a presentation. What the slide editor cannot show is skipped, mostly with a warning. */
export function doImport(
  bytes: Buffer,
  mediaWriter: MediaWriter,
): { presentation: Presentation; plaintext: string; warnings: string[] } {
  const archive = openPackage(bytes);
  // Any other zip archive would pass as a deck without slides.
  if (!archive.keys().some((name) => name.startsWith('ppt/'))) throw new Refusal('damaged');
  // One for all slides, because it remembers each layout and master that it has read.
  const placement = new Placement(archive);
  const warnings: string[] = [];
  const deck = rootIfReadable(archive, 'ppt/presentation.xml');
  const themeRoot = rootIfReadable(archive, 'ppt/theme/theme1.xml');
  const theme = parseTheme(themeRoot);

  // Warnings count slides by their position in the show, which can differ from the number in the
  // part's name.
  const slides = slideParts(archive, deck).map((partName, index) => {
    const warn = (message: string) => warnings.push(`Slide ${index + 1}: ${message}`);
    const relationships = parseRels(archive, partName);
    const layoutPart = relatedPart(relationships, 'slideLayout');
    const masterPart = layoutPart && relatedPart(parseRels(archive, layoutPart), 'slideMaster');
    const master = rootIfReadable(archive, masterPart);
    const colors = new DeckColors(themeRoot, master);
    // Relationship ids hold only within their own part: rId2 of a layout and rId2 of the slide may
    // be different pictures. So each part gets its own relationships, while places and looks go by
    // the slide's layout. Only the slide's own part may warn; otherwise a master's warnings would
    // come back with every slide.
    const sourceOf = (part: string): SlideSource => ({
      archive,
      relationships: parseRels(archive, part),
      mediaWriter,
      colors,
      rectOf: (shape) => placement.rectOf(shape, layoutPart),
      templatesOf: (shape) => placement.templatesOf(shape, layoutPart).map((template) => template.shape),
      lookOf: (shape) =>
        lookOf(shape, placement.templatesOf(shape, layoutPart), { deck, master, colors, theme }),
      warn: part === partName ? warn : () => {},
    });
    // Declared outside the try, so that notes, background and decorations are still read when the
    // elements fail.
    let elements: SlideElement[] = [];
    let root: XmlNode | undefined;
    try {
      root = rootOf(archive, partName);
      elements = parseSpTree(shapeTreeOf(root), sourceOf(partName));
    } catch (error) {
      warn(`parse error — ${error instanceof Error ? error.message : String(error)}`);
    }
    if (attribute(root, 'show') === '0') warn('hidden in PowerPoint, and shown here');
    const notes = parseNotesXml(rootIfReadable(archive, relatedPart(relationships, 'notesSlide')));
    // The master comes first and so lies lowest, with the layout's pieces above it.
    const behind = [masterPart, layoutPart].flatMap((part) =>
      part ? decorations(part, sourceOf(part)) : [],
    );
    // The nearest page with a background decides, even if no plain color can be drawn from it.
    const background = [root, rootIfReadable(archive, layoutPart), master]
      .map((page) => descend(page, 'p:cSld', 'p:bg'))
      .find(Boolean);
    const color = colors.in(descend(background, 'p:bgPr', 'a:solidFill') ?? descend(background, 'p:bgRef'));
    // The layout is guessed from the slide's own elements, so a logo on the master does not count
    // as its picture. A color equal to the theme's background is left out, and the slide then
    // follows the theme.
    return {
      id: generateSlideId(),
      layout: guessLayout(elements, index + 1),
      elements: [...(root && isShownBehind(root) ? behind : []), ...elements],
      ...(notes && { notes }),
      ...(color && color !== theme.palette.background && { background: { color } }),
    };
  });

  const presentation = PresentationSchema.parse({
    schemaVersion: SCHEMA_VERSION,
    ...parseSlideSize(deck),
    theme,
    layouts: BUILTIN_LAYOUTS,
    slides,
    ...(warnings.length > 0 && { warnings }),
  });
  return { presentation, plaintext: slides.map(slideText).filter(Boolean).join('\n\n'), warnings };
}

/** In the order in which they are shown; by the numbers of their parts where the deck does not say. */
function slideParts(archive: OfficePackage, deck: XmlNode | undefined): string[] {
  // Numeric comparison puts slide2 before slide10, which plain text order would not.
  const byNumber = [...archive.keys()]
    .filter((name) => SLIDE_PART.test(name))
    .toSorted(new Intl.Collator('en', { numeric: true }).compare);
  const relationships = parseRels(archive, 'ppt/presentation.xml');
  const shown = childrenNamed(descend(deck, 'p:sldIdLst'), 'p:sldId').map(
    (slide) => relationships.get(attribute(slide, 'r:id') ?? '')?.target ?? '',
  );
  // A single entry that leads to no part discards the whole list. The length is asked for because
  // `every` is true of an empty list.
  return shown.length > 0 && shown.every((name) => archive.has(name)) ? shown : byNumber;
}

const isShownBehind = (page: XmlNode) => attribute(page, 'showMasterSp') !== '0';

/** What a master or a layout puts on each of its slides: a logo, a line, the firm's name. */
function decorations(part: string, source: SlideSource): SlideElement[] {
  const page = rootIfReadable(source.archive, part);
  // Placeholders are left out because they only serve as templates for the slide's own shapes.
  const shapes = childrenOf(shapeTreeOf(page)).filter((shape) => !placeholderOf(shape));
  // This role replaces the one that a reader gave, such as "image", and keeps the text out of
  // slideText.
  return parseSpTree({ 'p:spTree': shapes }, source).map((element) => ({ ...element, role: 'decoration' }));
}

/**
 * The order of the tests matters: a first slide with two texts and no picture is a title slide,
 * and the same content later on is "title-content". Only the lowest picture is measured.
 */
function guessLayout(elements: SlideElement[], slideNumber: number): string {
  if (elements.length === 0) return 'blank';
  const textCount = elements.filter(({ type }) => type === 'textbox').length;
  const picture = elements.find(({ type }) => type === 'image');
  if (slideNumber === 1 && textCount <= 2 && !picture) return 'title-slide';
  if (picture && picture.rect.w >= FULL_IMAGE_SHARE * DEFAULT_SLIDE_WIDTH) return 'image-full';
  return textCount >= 2 ? 'title-content' : 'blank';
}

/**
 * Takes the words in the order of the elements, with the notes at the end. Decorations are left
 * out, or a firm's name would be indexed once for each slide.
 */
function slideText({ elements, notes }: { elements: SlideElement[]; notes?: string }): string {
  const runs = elements.flatMap(({ content, role }) =>
    content.kind === 'text' && role !== 'decoration'
      ? content.paragraphs.flatMap((paragraph) => paragraph.runs)
      : [],
  );
  return [...runs.map((run) => run.text), notes].filter(Boolean).join(' ');
}
