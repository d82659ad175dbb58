/**
 * The changes that the owner and agents make to a deck. None touches the presentation that it is given, and each
 * answers that very presentation when what it names is not there: compare identity to learn that nothing happened.
 */
import { RECTS } from './layouts.ts';
import {
  generateSlideId,
  type Presentation,
  type Slide,
  type SlideElement,
  type SlideParagraph,
  type SlideRect,
  type SlideRun,
  type SlideTheme,
} from './presentation.ts';

type Content = SlideElement['content'];

export const findSlideIndex = ({ slides }: Presentation, slideId: string | null | undefined): number =>
  slides.findIndex(({ id }) => id === slideId);

export function replaceSlide(deck: Presentation, slideId: string, slide: Slide): Presentation {
  const index = findSlideIndex(deck, slideId);
  return index === -1 ? deck : { ...deck, slides: deck.slides.with(index, slide) };
}

/** `change` gives what stands in the element's place, or nothing when the element is of the wrong kind. */
function changeElement(
  deck: Presentation,
  slideId: string,
  elementId: string,
  change: (element: SlideElement) => SlideElement[] | undefined,
): Presentation {
  const slide = deck.slides.find(({ id }) => id === slideId);
  const element = slide?.elements.find(({ id }) => id === elementId);
  const changed = element && change(element);
  if (!slide || !changed) return deck;
  const elements = slide.elements.flatMap((other) => (other === element ? changed : [other]));
  return replaceSlide(deck, slideId, { ...slide, elements });
}

const changeText = (
  deck: Presentation,
  slideId: string,
  elementId: string,
  change: (paragraphs: SlideParagraph[]) => SlideParagraph[],
): Presentation =>
  changeElement(deck, slideId, elementId, ({ content, ...element }) =>
    content.kind === 'text'
      ? [{ ...element, content: { ...content, paragraphs: change(content.paragraphs) } }]
      : undefined,
  );

const withRuns = (paragraphs: SlideParagraph[], change: (run: SlideRun) => SlideRun): SlideParagraph[] =>
  paragraphs.map((paragraph) => ({ ...paragraph, runs: paragraph.runs.map(change) }));

const present = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;

export const updateElementRect = (
  deck: Presentation,
  slideId: string,
  elementId: string,
  rect: Partial<SlideRect>,
): Presentation =>
  changeElement(deck, slideId, elementId, (element) => [
    { ...element, rect: { ...element.rect, ...present(rect) } },
  ]);

export const updateElementStyle = (
  deck: Presentation,
  slideId: string,
  elementId: string,
  style: SlideElement['style'],
): Presentation =>
  changeElement(deck, slideId, elementId, (element) => [
    { ...element, style: { ...element.style, ...style } },
  ]);

export const removeElement = (deck: Presentation, slideId: string, elementId: string): Presentation =>
  changeElement(deck, slideId, elementId, () => []);

/** Without `overwrite` a field is set only on the runs that lack it. */
export const applyTextFormat = (
  deck: Presentation,
  slideId: string,
  elementId: string,
  format: Partial<SlideRun>,
  overwrite = true,
): Presentation =>
  changeText(deck, slideId, elementId, (paragraphs) =>
    withRuns(paragraphs, (run) => (overwrite ? { ...run, ...format } : { ...format, ...present(run) })),
  );

/** A paragraph for each line, formatted as the first run was. Only the first keeps its alignment and bullet. */
export const setTextPlaintext = (
  deck: Presentation,
  slideId: string,
  elementId: string,
  plaintext: string,
): Presentation =>
  changeText(deck, slideId, elementId, ([first]) => {
    const lines = plaintext.split(/\r?\n/);
    while (lines.length > 1 && lines.at(-1) === '') lines.pop();
    return lines.map((text, index) => ({ ...(index === 0 && first), runs: [{ ...first?.runs[0], text }] }));
  });

/** Above all that the slide holds. */
export function addElement(deck: Presentation, slideId: string, element: SlideElement): Presentation {
  const slide = deck.slides.find(({ id }) => id === slideId);
  return slide ? replaceSlide(deck, slideId, { ...slide, elements: [...slide.elements, element] }) : deck;
}

const FONT_SIZES: Partial<Record<string, number>> = { title: 32, subtitle: 24 };
const BODY_FONT_SIZE = 20;
const TYPES = { text: 'textbox', image: 'image', shape: 'shape' } as const;

/** A new element in the deck's colours: where its role belongs, else in the middle. A text box unless told otherwise. */
export function createElement(
  { width, height, theme: { palette } }: Presentation,
  {
    content,
    role,
  }: { content?: Exclude<Content, { kind: 'text' }> | undefined; role?: SlideElement['role'] } = {},
  newId = generateSlideId,
): SlideElement {
  const [w, h] = content ? [240, 160] : [400, 80];
  const isPlaced = role === 'title' || role === 'subtitle' || role === 'body';
  const run = {
    text: '',
    fontSize: FONT_SIZES[role ?? ''] ?? BODY_FONT_SIZE,
    ...(role === 'title' ? { bold: true, color: palette.primary } : { color: palette.text }),
  };
  const shape = content?.kind === 'shape' ? content.shape : undefined;
  const filled = shape ? { fill: palette.accent } : {};
  return {
    id: newId(),
    type: TYPES[content?.kind ?? 'text'],
    rect: isPlaced ? RECTS[role] : { x: (width - w) / 2, y: (height - h) / 2, w, h },
    style: shape === 'line' ? { stroke: palette.accent, strokeWidth: 2 } : filled,
    content: content ?? { kind: 'text', paragraphs: [{ runs: [run] }] },
    ...(role && { role }),
  };
}

/** At the end when that slide is not there. */
export function addSlideAfter(
  deck: Presentation,
  slideId?: string | null,
  newId = generateSlideId,
): Presentation {
  const at = findSlideIndex(deck, slideId) + 1 || deck.slides.length;
  return { ...deck, slides: deck.slides.toSpliced(at, 0, { id: newId(), layout: 'blank', elements: [] }) };
}

export function duplicateSlide(deck: Presentation, slideId: string, newId = generateSlideId): Presentation {
  const index = findSlideIndex(deck, slideId);
  const slide = deck.slides[index];
  if (!slide) return deck;
  const copy = {
    ...slide,
    id: newId(),
    elements: slide.elements.map((element) => ({ ...element, id: newId() })),
  };
  return { ...deck, slides: deck.slides.toSpliced(index + 1, 0, copy) };
}

export function deleteSlide(deck: Presentation, slideId: string): Presentation {
  const index = findSlideIndex(deck, slideId);
  return index === -1 ? deck : { ...deck, slides: deck.slides.toSpliced(index, 1) };
}

export function reorderSlide(deck: Presentation, slideId: string, newIndex: number): Presentation {
  const index = findSlideIndex(deck, slideId);
  const slide = deck.slides[index];
  const target = Math.max(0, Math.min(deck.slides.length - 1, newIndex));
  if (!slide || target === index) return deck;
  return { ...deck, slides: deck.slides.toSpliced(index, 1).toSpliced(target, 0, slide) };
}

/** What was drawn in the old theme's colours takes the new one's, or dark text would stay on a dark ground. */
export function changeTheme(deck: Presentation, theme: SlideTheme): Presentation {
  const roles = Object.keys(theme.palette) as (keyof SlideTheme['palette'])[];
  const recolor = (color: string) => {
    const role = roles.find((name) => deck.theme.palette[name].toLowerCase() === color.toLowerCase());
    return role ? theme.palette[role] : color;
  };
  const recolorRun = (run: SlideRun) => (run.color ? { ...run, color: recolor(run.color) } : run);
  const recolorElement = ({ style, content, ...element }: SlideElement): SlideElement => ({
    ...element,
    style: {
      ...style,
      ...(style.fill && { fill: recolor(style.fill) }),
      ...(style.stroke && { stroke: recolor(style.stroke) }),
    },
    content:
      content.kind === 'text'
        ? { ...content, paragraphs: withRuns(content.paragraphs, recolorRun) }
        : content,
  });
  const slides = deck.slides.map((slide) => ({
    ...slide,
    ...(slide.background && { background: { color: recolor(slide.background.color) } }),
    elements: slide.elements.map(recolorElement),
  }));
  return { ...deck, theme, slides };
}
