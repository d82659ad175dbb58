/** The texts, simple shapes, lines, pictures and tables of one slide, the lowest first. Charts are passed over. */
import { posix } from 'node:path';
import {
  generateSlideId,
  type SlideElement,
  type SlideParagraph,
  type SlideRect,
  type SlideRun,
} from '#shared/slides/index.ts';
import type { OfficePackage } from '../office/officePackage.ts';
import type { Relationships } from '../office/relationships.ts';
import {
  attribute,
  childrenNamed,
  childrenOf,
  descend,
  getInnerText,
  nameOf,
  type XmlNode,
} from '../office/xmlTree.ts';
import type { DeckColors } from './DeckColors.ts';
import { points } from './deckParts.ts';
import { fitText } from './fitText.ts';
import { placeholderOf } from './placement.ts';
import { paragraphLook, runLook, type TextLook } from './textLook.ts';

type ShapeKind = Extract<SlideElement['content'], { kind: 'shape' }>['shape'];

export interface MediaWriter {
  /** The source of the stored picture; null when there is no room for it. The name is no safe path. */
  write(fileName: string, bytes: Uint8Array, mimeType: string): string | null;
}

/**
 * All that the readers below need to know of the part they read. The functions already know the
 * slide's layout, so no reader has to deal with layouts itself.
 */
export interface SlideSource {
  archive: OfficePackage;
  relationships: Relationships;
  mediaWriter: MediaWriter;
  colors: DeckColors;
  rectOf(shape: XmlNode): SlideRect | undefined;
  /** The placeholders that a shape takes after, the nearest first. */
  templatesOf(shape: XmlNode): XmlNode[];
  lookOf(shape: XmlNode): TextLook;
  warn(message: string): void;
}

/**
 * A preset that is not listed here is skipped with a warning if it has no text; with text, it
 * becomes a plain text box. Both arrows share one kind, and parseShape turns the left one round.
 */
const SHAPES = new Map<string, ShapeKind>([
  ['rect', 'rect'],
  ['roundRect', 'rect'],
  ['ellipse', 'ellipse'],
  ['line', 'line'],
  ['straightConnector1', 'line'],
  ['triangle', 'triangle'],
  ['rightArrow', 'arrow'],
  ['leftArrow', 'arrow'],
]);

/** Of pictures that a browser shows, too. */
const MIME_TYPES: Partial<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
};

/**
 * Goes by the ending alone: "ppt/media/image1.PNG" gives "image/png". An ending that is not listed
 * gives undefined, and parsePicture then skips the picture.
 */
const mimeTypeFromPath = (path: string) => MIME_TYPES[posix.extname(path).toLowerCase()];

/**
 * Nodes under any other name, such as the properties of the tree itself, are passed over without a
 * warning.
 */
const READERS: Record<string, (node: XmlNode, slide: SlideSource) => SlideElement[]> = {
  'p:sp': parseShape,
  'p:cxnSp': parseShape,
  'p:pic': parsePicture,
  'p:graphicFrame': parseFrame,
  'p:grpSp': parseGroup,
};

/** In the order of the file, in which a later one lies above those before it. */
export const parseSpTree = (tree: XmlNode | undefined, slide: SlideSource): SlideElement[] =>
  childrenOf(tree).flatMap((node) => READERS[nameOf(node)]?.(node, slide) ?? []);

/** A group has a scale of its own, in which its members say where they stand. */
function parseGroup(group: XmlNode, slide: SlideSource): SlideElement[] {
  slide.warn('grouped shapes flattened');
  const place = descend(group, 'p:grpSpPr', 'a:xfrm');
  const lengths = (name: string, x: string, y: string) => {
    const node = descend(place, name);
    return { x: points(node, x), y: points(node, y) };
  };
  // `a:off` and `a:ext` say where the group stands among its surroundings; `a:chOff` and `a:chExt`
  // describe the same area in the scale of its members.
  const [to, from] = [lengths('a:off', 'x', 'y'), lengths('a:chOff', 'x', 'y')];
  const [size, inner] = [lengths('a:ext', 'cx', 'cy'), lengths('a:chExt', 'cx', 'cy')];
  // Take a group at x 100, 200 wide, whose inner scale starts at 0 and is 400 wide. The scale is
  // 0.5, so a member at 40 with a width of 80 lands at 100 + 40 * 0.5 = 120 and becomes 40 wide.
  const moved = (at: number, length: number, axis: 'x' | 'y'): [number, number] => {
    const scale = (size[axis] ?? 0) / (inner[axis] ?? 0);
    // A missing or zero length gives NaN, infinity or 0, which would ruin the place or flatten the
    // member. On that axis the members keep their own numbers.
    if (!Number.isFinite(scale) || scale === 0) return [at, length];
    return [(to[axis] ?? 0) + (at - (from[axis] ?? 0)) * scale, length * scale];
  };
  // Groups within groups work from the inside out: the inner call has already put its members into
  // this group's scale.
  return parseSpTree(group, slide).map((element) => {
    const [x, w] = moved(element.rect.x, element.rect.w, 'x');
    const [y, h] = moved(element.rect.y, element.rect.h, 'y');
    return { ...element, rect: { x, y, w, h } };
  });
}

/**
 * Returns the empty list, so that a reader can warn and give up in one statement.
 */
function skip(slide: SlideSource, what: string): [] {
  slide.warn(`${what} — skipped`);
  return [];
}

function parseShape(node: XmlNode, slide: SlideSource): SlideElement[] {
  const rect = slide.rectOf(node);
  const paragraphs = paragraphsIn(descend(node, 'p:txBody'), slide.lookOf(node));
  const hasText = paragraphs.length > 0;
  const placeholder = placeholderOf(node);
  // PowerPoint counts the slides by itself, and shows no empty placeholder.
  if (placeholder?.type === 'sldNum' || (placeholder && !hasText)) return [];
  if (hasText && !rect) return skip(slide, 'text frame without xfrm');

  const preset = attribute(descend(node, 'p:spPr', 'a:prstGeom'), 'prst') ?? '';
  const shape = SHAPES.get(preset);
  const paint = paintOf(node, slide);
  // The file counts in sixty-thousandths of a degree: 5400000 is a quarter turn, 90.
  const turn = Number(attribute(descend(node, 'p:spPr', 'a:xfrm'), 'rot') ?? 0) / 60_000;
  // A left arrow is drawn as the right one turned by 180 degrees. The text takes `turn` instead,
  // or its words would stand upside down.
  const rotation = turn + (preset === 'leftArrow' ? 180 : 0);
  const place = rect && { rect, ...(rotation !== 0 && { rotation }) };
  // Only shapes without text come this far without a place, and they are dropped without a
  // warning.
  if (!place) return [];
  const drawn = (kind: ShapeKind): SlideElement => ({
    id: generateSlideId(),
    type: 'shape',
    ...place,
    style: paint,
    content: { kind: 'shape', shape: kind },
  });
  // A shape that names no preset has nothing that could be drawn or told, so it goes silently.
  if (!hasText) return shape ? [drawn(shape)] : preset ? skip(slide, `shape "${preset}" not supported`) : [];

  // A rectangle and its text fit into one element, which then carries the paint. An ellipse, say,
  // becomes two elements in the same place: the painted shape and an unpainted text above it.
  const isBox = !shape || shape === 'rect';
  // `shrinks` is taken out here because it only steers fitText and is no part of the style.
  const { shrinks, ...box } = boxOf(node, slide);
  const text: SlideElement = {
    id: generateSlideId(),
    type: 'textbox',
    rect: place.rect,
    ...(turn !== 0 && { rotation: turn }),
    style: { ...(isBox && paint), ...box },
    content: {
      kind: 'text',
      paragraphs: shrinks ? fitText(paragraphs, place.rect, box.padding) : paragraphs,
    },
    ...(placeholder && /^(?:title|ctrTitle)$/.test(placeholder.type) && { role: 'title' as const }),
  };
  return isBox ? [text] : [drawn(shape), text];
}

/** What fills a shape and what surrounds it: its own word, its placeholder's, or a reference to the theme. */
function paintOf(node: XmlNode, slide: SlideSource): SlideElement['style'] {
  const shapes = [node, ...slide.templatesOf(node)].map((shape) => descend(shape, 'p:spPr'));
  const colorOf = (places: (XmlNode | undefined)[], reference: string) => {
    // The nearest place that speaks of a fill wins. "No fill" counts as an answer too; otherwise
    // the placeholder or the theme would paint a shape that is meant to be empty.
    const own = places.find((place) => descend(place, 'a:solidFill') ?? descend(place, 'a:noFill'));
    if (own) return slide.colors.in(descend(own, 'a:solidFill'));
    const named = descend(node, 'p:style', reference);
    // Index 0 in a style reference means that nothing is taken from the theme, even if a color
    // stands inside.
    return attribute(named, 'idx') === '0' ? undefined : slide.colors.in(named);
  };
  const lines = shapes.map((shape) => descend(shape, 'a:ln'));
  const [fill, stroke] = [colorOf(shapes, 'a:fillRef'), colorOf(lines, 'a:lnRef')];
  const strokeWidth = points(lines.find(Boolean), 'w');
  // A width is passed on only along with a line color, since alone it would draw nothing.
  return { ...(fill && { fill }), ...(stroke && { stroke, ...(strokeWidth && { strokeWidth }) }) };
}

/** Where a text stands within its shape. */
function boxOf(node: XmlNode, slide: SlideSource) {
  // Each setting is looked up by itself, nearest first, so the anchor may come from the layout
  // while the inset is the shape's own.
  const boxes = [node, ...slide.templatesOf(node)].map((shape) => descend(shape, 'p:txBody', 'a:bodyPr'));
  const anchor = boxes.map((box) => attribute(box, 'anchor')).find(Boolean);
  // Compared with undefined, because an inset of 0 is a valid answer and must not give way to the
  // layout's. The left inset stands for all four sides.
  const padding = boxes.map((box) => points(box, 'lIns')).find((inset) => inset !== undefined);
  const fits = ['a:normAutofit', 'a:noAutofit', 'a:spAutoFit'];
  // The nearest box with any of the three settles it: `a:noAutofit` on the shape overrules
  // `a:normAutofit` in its layout.
  const fit = boxes.flatMap((box) => fits.filter((name) => descend(box, name)))[0];
  return {
    shrinks: fit === 'a:normAutofit',
    padding: padding ?? USUAL_INSET,
    ...(anchor === 'ctr' && { anchor: 'middle' as const }),
    ...(anchor === 'b' && { anchor: 'bottom' as const }),
  };
}

/**
 * In points, a tenth of an inch. Used when neither the shape nor its templates name a left inset.
 */
const USUAL_INSET = 7.2;

/** Empty ones make room between others. */
function paragraphsIn(body: XmlNode | undefined, look: TextLook): SlideParagraph[] {
  // Cuts empty paragraphs at both ends and keeps those in between: empty, A, empty, B, empty
  // becomes A, empty, B. Without any text both searches give -1, the slice runs from 0 to 0, and
  // the result is empty, which parseShape takes as "no text".
  const all = childrenNamed(body, 'a:p').map((node) => parseParagraph(node, look));
  const hasText = ({ runs }: SlideParagraph) => runs.length > 0;
  return all.slice(Math.max(0, all.findIndex(hasText)), all.findLastIndex(hasText) + 1);
}

function parseParagraph(node: XmlNode, look: TextLook): SlideParagraph {
  const properties = descend(node, 'a:pPr');
  const runs = childrenOf(node).flatMap((piece) => parseRun(piece, properties, look));
  // A paragraph of nothing but line breaks counts as empty, so it can be cut at the ends like one
  // without runs.
  return { runs: runs.some(({ text }) => text !== '\n') ? runs : [], ...paragraphLook(properties, look) };
}

function parseRun(piece: XmlNode, paragraph: XmlNode | undefined, look: TextLook): SlideRun[] {
  const isBreak = nameOf(piece) === 'a:br';
  // Fields, such as a date, are read as the text that was last stored for them. Other children,
  // such as the paragraph's properties, are no text.
  if (!isBreak && !['a:r', 'a:fld'].includes(nameOf(piece))) return [];
  const text = isBreak ? '\n' : getInnerText(descend(piece, 'a:t'));
  // Empty runs are dropped, because paragraphsIn tells an empty paragraph by its lack of runs.
  return text === '' ? [] : [{ text, ...runLook(descend(piece, 'a:rPr'), paragraph, look) }];
}

/** The slide editor has no tables: each row becomes a line. Another program's piece is there as its picture. */
function parseFrame(frame: XmlNode, slide: SlideSource): SlideElement[] {
  const data = descend(frame, 'a:graphic', 'a:graphicData');
  const table = descend(data, 'a:tbl');
  if (!table) {
    const picture = pictureIn(data);
    return picture ? parsePicture(picture, slide) : skip(slide, 'chart or diagram');
  }
  const rect = slide.rectOf(frame);
  const look = slide.lookOf(frame);
  // The paragraphs of a cell are joined by spaces, since the whole row must fit on one line.
  const textOf = (cell: XmlNode) =>
    paragraphsIn(descend(cell, 'a:txBody'), look)
      .map(({ runs }) => runs.map(({ text }) => text).join(''))
      .join(' ')
      .trim();
  const rows = childrenNamed(table, 'a:tr').map((row) => childrenNamed(row, 'a:tc'));
  // The size of the very first run serves for the whole table; other looks of the cells are not
  // carried over.
  const { fontSize } = runLook(descend(rows[0]?.[0], 'a:txBody', 'a:p', 'a:r', 'a:rPr'), undefined, look);
  // Cells "Q1" and "12" give "Q1 | 12". A row of empty cells leaves only spaces and bars, and the
  // filter removes it.
  const paragraphs = rows
    .map((cells) => cells.map(textOf).join(' | '))
    .filter((line) => /[^ |]/.test(line))
    .map((text): SlideParagraph => ({ runs: [{ text, ...(fontSize && { fontSize }) }] }));
  if (!rect || paragraphs.length === 0) return [];
  slide.warn('table kept as text');
  return [{ id: generateSlideId(), type: 'textbox', rect, style: {}, content: { kind: 'text', paragraphs } }];
}

/**
 * Searches depth first, so the first picture in the order of the file is found however deeply it
 * is wrapped.
 */
function pictureIn(node: XmlNode | undefined): XmlNode | undefined {
  for (const child of childrenOf(node)) {
    const found = nameOf(child) === 'p:pic' ? child : pictureIn(child);
    if (found) return found;
  }
  return undefined;
}

function parsePicture(node: XmlNode, slide: SlideSource): SlideElement[] {
  const rect = slide.rectOf(node);
  // A picture without a place is dropped before anything else is looked up, and without a warning.
  if (!rect) return [];
  const embedId = attribute(descend(node, 'p:blipFill', 'a:blip'), 'r:embed');
  if (!embedId) return skip(slide, 'picture without embed id');
  // The id is looked up in the relationships of the part being read, which for a decoration is the
  // layout or the master.
  const path = slide.relationships.get(embedId)?.target;
  if (path === undefined) return skip(slide, `picture rel "${embedId}" not found`);
  const bytes = slide.archive.get(path);
  if (!bytes) return skip(slide, `image "${path}" not in archive`);

  const mimeType = mimeTypeFromPath(path);
  if (!mimeType) return skip(slide, `image "${path}" is in a format that cannot be shown`);

  const originalName = posix.basename(path) || 'image';
  // Comes after all the other checks, because a writer may count what it takes, and a picture
  // skipped later would have used up room for nothing.
  const src = slide.mediaWriter.write(originalName, bytes, mimeType);
  if (src === null) return skip(slide, `image "${path}" would make the deck too large`);
  const content = { kind: 'image', src, originalName } as const;
  return [{ id: generateSlideId(), type: 'image', rect, style: {}, content, role: 'image' }];
}
