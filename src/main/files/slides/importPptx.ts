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
import { openPackage } from '../office/officePackage.ts';
import { parseRels, relatedPart, rootIfReadable, rootOf } from '../office/relationships.ts';
import { Refusal } from '../refusals.ts';
import { parseNotesXml, parseSlideSize, parseTheme, shapeTreeOf } from './deckParts.ts';
import { type MediaWriter, parseSpTree } from './parseElements.ts';
import { Placement } from './placement.ts';

const SLIDE_PART = /^ppt\/slides\/slide\d+\.xml$/;
/** A picture of this share of a slide's width fills it. */
const FULL_IMAGE_SHARE = 0.7;

/** Pictures stand in the deck as data addresses, which every export can embed, and never touch the disk. */
export function extractPptx(bytes: Buffer): Extraction {
  let room = MAX_DECK_PICTURE_CHARS;
  const { presentation, plaintext } = doImport(bytes, {
    write(_fileName, picture, mimeType) {
      const length = Math.ceil(picture.length / 3) * 4;
      if (length > room) return null;
      room -= length;
      return `data:${mimeType};base64,${Buffer.from(picture).toString('base64')}`;
    },
  });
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
  const placement = new Placement(archive);
  const warnings: string[] = [];

  const slideParts = [...archive.keys()].filter((name) => SLIDE_PART.test(name));
  const slides = slideParts
    .toSorted(new Intl.Collator('en', { numeric: true }).compare)
    .map((partName, index) => {
      const warn = (message: string) => warnings.push(`Slide ${index + 1}: ${message}`);
      const relationships = parseRels(archive, partName);
      const layoutPart = relatedPart(relationships, 'slideLayout');
      let elements: SlideElement[] = [];
      try {
        elements = parseSpTree(shapeTreeOf(rootOf(archive, partName)), {
          archive,
          relationships,
          mediaWriter,
          rectOf: (shape) => placement.rectOf(shape, layoutPart),
          warn,
        });
      } catch (error) {
        warn(`parse error — ${error instanceof Error ? error.message : String(error)}`);
      }
      const notes = parseNotesXml(rootIfReadable(archive, relatedPart(relationships, 'notesSlide')));
      return {
        id: generateSlideId(),
        layout: guessLayout(elements, index + 1),
        elements,
        ...(notes && { notes }),
      };
    });

  const presentation = PresentationSchema.parse({
    schemaVersion: SCHEMA_VERSION,
    ...parseSlideSize(rootIfReadable(archive, 'ppt/presentation.xml')),
    theme: parseTheme(rootIfReadable(archive, 'ppt/theme/theme1.xml')),
    layouts: BUILTIN_LAYOUTS,
    slides,
    ...(warnings.length > 0 && { warnings }),
  });
  return { presentation, plaintext: slides.map(slideText).filter(Boolean).join('\n\n'), warnings };
}

function guessLayout(elements: SlideElement[], slideNumber: number): string {
  if (elements.length === 0) return 'blank';
  const textCount = elements.filter(({ type }) => type === 'textbox').length;
  const picture = elements.find(({ type }) => type === 'image');
  if (slideNumber === 1 && textCount <= 2 && !picture) return 'title-slide';
  if (picture && picture.rect.w >= FULL_IMAGE_SHARE * DEFAULT_SLIDE_WIDTH) return 'image-full';
  return textCount >= 2 ? 'title-content' : 'blank';
}

function slideText({ elements, notes }: { elements: SlideElement[]; notes?: string }): string {
  const runs = elements.flatMap(({ content }) =>
    content.kind === 'text' ? content.paragraphs.flatMap((paragraph) => paragraph.runs) : [],
  );
  return [...runs.map((run) => run.text), notes].filter(Boolean).join(' ');
}
