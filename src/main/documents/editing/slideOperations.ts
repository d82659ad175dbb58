/** The named operations by which a model changes a deck. */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { EditOperationName } from '#main/tools/index.ts';
import {
  applyEach,
  describeIssues,
  DONE,
  type EditOperation,
  type EditResult,
  fieldText,
  refused,
  unedited,
  unknownOperation,
} from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  addElement,
  addSlideAfter,
  applyTextFormat,
  BUILTIN_THEMES,
  changeTheme,
  createElement,
  deleteSlide,
  duplicateSlide,
  findSlideIndex,
  generateSlideId,
  type Presentation,
  readSlideContentForEditing,
  removeElement,
  reorderSlide,
  replaceSlide,
  setTextPlaintext,
  updateElementRect,
  updateElementStyle,
} from '#shared/slides/index.ts';

/** The changed deck, or why it stays as it is. */
type Handler = (deck: Presentation, operation: EditOperation) => Presentation | string;

/**
 * Three or six hex digits: #fff passes, #ffff doesn't.
 */
const color = z.string().regex(/^#(?:[\da-f]{3}|[\da-f]{6})$/i, 'must be a colour such as #1E3A5F');
/**
 * Each field may be left out, but one that is given must hold a valid value.
 */
const some = <Shape extends z.ZodRawShape>(shape: Shape) => z.object(shape).exactPartial();
const rect = some({ x: z.number(), y: z.number(), w: z.number().min(0), h: z.number().min(0) });
const style = some({
  fill: color,
  stroke: color,
  strokeWidth: z.number().min(0),
  padding: z.number().min(0),
});
/**
 * Unknown fields are dropped before the last check, so a format that holds nothing but a misspelt
 * field is refused like an empty one.
 */
const format = some({
  bold: z.boolean(),
  italic: z.boolean(),
  underline: z.boolean(),
  fontSize: z.number().positive(),
  color,
  fontFamily: z.string(),
}).refine((fields) => Object.keys(fields).length > 0, 'names nothing to change');

/**
 * The handler looks for the slide and the element under exactly these names, so an operation that
 * used others would skip the check.
 */
const onSlide = { slideId: z.string() };
const onElement = { ...onSlide, elementId: z.string() };
const NO_TEXT = 'that element holds no text';

/** Checks the fields, and that the slide and the element that they name are there. */
const handler =
  <Shape extends z.ZodRawShape>(
    shape: Shape,
    apply: (deck: Presentation, fields: z.infer<z.ZodObject<Shape>>) => Presentation | string,
  ): Handler =>
  (deck, operation) => {
    // Models write null for what they leave out.
    const given = Object.fromEntries(Object.entries(operation).filter(([, value]) => value !== null));
    // Fields outside the shape, the operation's own name among them, are dropped here and don't
    // count as errors.
    const { data, error } = z.object(shape).safeParse(given);
    if (error) return describeIssues(error.issues);
    const { slideId, afterSlideId, elementId } = data as Partial<Record<string, string>>;
    // An empty afterSlideId counts as not given. An empty slideId doesn't: it is looked up and
    // refused.
    const named = slideId ?? (afterSlideId || undefined);
    const slide = deck.slides.find(({ id }) => id === named);
    if (named !== undefined && !slide) return `no slide with id "${named}"`;
    // The element must be on the named slide; one with that id on another slide doesn't count.
    if (elementId !== undefined && !slide?.elements.some(({ id }) => id === elementId)) {
      return `no element with id "${elementId}" on slide "${named}"`;
    }
    return apply(deck, data);
  };

const HANDLERS: Record<string, Handler> = {
  rewrite_text: handler(
    { ...onElement, plaintext: z.string() },
    (deck, { slideId, elementId, plaintext }) => {
      const changed = setTextPlaintext(deck, slideId, elementId, plaintext);
      // Getting the very same deck back is the sign that there was no text to set, so the
      // comparison is by identity.
      return changed === deck ? NO_TEXT : continueFirstParagraph(changed, slideId, elementId);
    },
  ),
  format_text: handler({ ...onElement, format }, (deck, fields) => {
    const changed = applyTextFormat(deck, fields.slideId, fields.elementId, fields.format);
    return changed === deck ? NO_TEXT : changed;
  }),
  update_element: handler(
    { ...onElement, rect: rect.default({}), style: style.default({}) },
    (deck, fields) => {
      const { slideId, elementId } = fields;
      // Both parts default to an empty object, so leaving both out and giving both empty end in
      // the same refusal.
      if (Object.keys({ ...fields.rect, ...fields.style }).length === 0) {
        return 'give rect {x, y, w, h} or style {fill, stroke, strokeWidth, padding}';
      }
      // The style goes onto the moved deck, not the one passed in, or the new place would be lost.
      const moved = updateElementRect(deck, slideId, elementId, fields.rect);
      return updateElementStyle(moved, slideId, elementId, fields.style);
    },
  ),
  remove_element: handler(onElement, (deck, { slideId, elementId }) =>
    removeElement(deck, slideId, elementId),
  ),
  add_element: handler(
    {
      ...onSlide,
      elementType: z.enum(['textbox', 'shape', 'image']).default('textbox'),
      role: z.enum(['title', 'subtitle', 'body', 'image']).optional(),
      plaintext: z.string().default(''),
      shape: z.enum(['rect', 'ellipse', 'line', 'triangle', 'arrow']).default('rect'),
      src: z.string().default(''),
      rect: rect.default({}),
    },
    (deck, { slideId, elementType, role, plaintext, shape, src, rect: place }) => {
      // A missing src has become an empty text by now, so one test covers both.
      if (elementType === 'image' && !src) return 'an image needs src';
      // A text box names no content and leaves it to the creation of the element.
      const contents = {
        textbox: undefined,
        shape: { kind: 'shape', shape },
        image: { kind: 'image', src },
      } as const;
      const element = createElement(deck, { content: contents[elementType], role });
      // Given measures override the default ones singly: a rect of { x: 10 } keeps the default y,
      // w and h.
      const added = addElement(deck, slideId, { ...element, rect: { ...element.rect, ...place } });
      // The text can be set only once the element is in the deck. An unchanged deck is no refusal
      // here, since an image or a shape may come without text.
      return setTextPlaintext(added, slideId, element.id, plaintext);
    },
  ),
  add_slide: handler(
    // With an id of its own choice the model can fill the slide in the same list.
    { afterSlideId: z.string().optional(), newSlideId: z.string().optional() },
    (deck, { afterSlideId, newSlideId }) =>
      findSlideIndex(deck, newSlideId) === -1
        ? addSlideAfter(deck, afterSlideId, () => newSlideId || generateSlideId())
        : `a slide with id "${newSlideId}" exists already`,
  ),
  duplicate_slide: handler(onSlide, (deck, { slideId }) => duplicateSlide(deck, slideId)),
  delete_slide_by_id: handler(onSlide, (deck, { slideId }) => deleteSlide(deck, slideId)),
  reorder_slide: handler({ ...onSlide, newIndex: z.number().int() }, (deck, { slideId, newIndex }) =>
    reorderSlide(deck, slideId, newIndex),
  ),
  change_theme: handler({ themeId: z.string() }, (deck, { themeId }) => {
    const theme = BUILTIN_THEMES.find(({ id }) => id === themeId);
    const valid = BUILTIN_THEMES.map(({ id }) => id).join(', ');
    return theme ? changeTheme(deck, theme) : `no theme with id "${themeId}". Valid: ${valid}`;
  }),
} satisfies Record<EditOperationName<'slides'>, Handler>;

/** A model has no way to set bullets: a list that it rewrites would keep only its first. */
function continueFirstParagraph(deck: Presentation, slideId: string, elementId: string): Presentation {
  // Each paragraph keeps its own runs and takes everything else from the first. If the first of
  // three has a bullet, all three end up with one.
  const slide = deck.slides.find(({ id }) => id === slideId);
  if (!slide) return deck;
  const elements = slide.elements.map((element) => {
    const { id, content } = element;
    if (id !== elementId || content.kind !== 'text') return element;
    const paragraphs = content.paragraphs.map(({ runs }) => ({ ...content.paragraphs[0], runs }));
    return { ...element, content: { ...content, paragraphs } };
  });
  return replaceSlide(deck, slideId, { ...slide, elements });
}

export function applyEditSlidesOperations(content: string, operations: unknown): EditResult {
  if (!Array.isArray(operations) || operations.length === 0) {
    return unedited(content, 'operations is required and must be non-empty');
  }
  // Parsed anew from the text on each call, so the deck being worked on is not shared with the
  // caller.
  const stored = readSlideContentForEditing(content);
  if (!stored)
    return unedited(content, 'The stored deck is damaged. Ask the owner to restore an earlier version.');
  return applyJsonOps(stored.presentation, operations);
}

function applyJsonOps(before: Presentation, operations: unknown[]): EditResult {
  // Each operation gets the deck that the last successful one left, so a slide added by one can be
  // filled by the next. A refusal leaves the deck where it was, and the rest still run.
  let deck = before;
  const { applied, errors } = applyEach(operations, (operation) => {
    const op = fieldText(operation.op);
    // The own-key test keeps a name such as "toString" from finding an inherited function.
    const result = Object.hasOwn(HANDLERS, op) ? HANDLERS[op]?.(deck, operation) : undefined;
    if (result === undefined) return unknownOperation(op, Object.keys(HANDLERS));
    if (typeof result === 'string') return refused(`${op}: ${result}`);
    deck = result;
    return DONE;
  });
  // Compared by value: adding a slide and deleting it again counts as two applied operations but
  // no change.
  return { newContent: JSON.stringify(deck), applied, errors, changed: !isDeepStrictEqual(deck, before) };
}

/**
 * One line for each operation, made from its fields alone: no deck is read, so it doesn't tell
 * whether the operation would succeed.
 */
export const describeOperations = (operations: readonly unknown[]): string =>
  operations.map((operation) => `• ${describe(isRecord(operation) ? operation : {})}`).join('\n');

function describe(operation: EditOperation): string {
  const field = (name: string) => fieldText(operation[name]);
  const [slide, element] = [`slide ${field('slideId')}`, `element ${field('elementId')}`];
  switch (field('op')) {
    case 'rewrite_text':
      return `Rewrite text in ${element} on ${slide}`;
    case 'format_text':
      return `Format text in ${element} on ${slide}`;
    case 'update_element':
      return `Update ${element} on ${slide}`;
    case 'remove_element':
      return `Remove ${element} from ${slide}`;
    case 'add_element':
      // The same default as the operation itself uses.
      return `Add new ${field('elementType') || 'textbox'} to ${slide}`;
    case 'add_slide':
      // Without a slide to follow, the empty text stands in and the sentence ends early.
      return `Add a new slide${field('afterSlideId') && ` after slide ${field('afterSlideId')}`}`;
    case 'duplicate_slide':
      return `Duplicate ${slide}`;
    case 'delete_slide_by_id':
      return `Delete ${slide}`;
    case 'reorder_slide':
      return `Move ${slide} to position ${field('newIndex')}`;
    case 'change_theme':
      return `Change theme to ${field('themeId')}`;
    default:
      // An unknown operation is shown by its name as given.
      return field('op');
  }
}
