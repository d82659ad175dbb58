/** The text frames, simple shapes, pictures and tables of one slide. Charts and connectors are passed over. */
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
import { attribute, childrenNamed, descend, getInnerText, type XmlNode } from '../office/xmlTree.ts';
import { hexColor } from './deckParts.ts';

type ShapeKind = Extract<SlideElement['content'], { kind: 'shape' }>['shape'];

export interface MediaWriter {
  /** The source of the stored picture; null when there is no room for it. The name is no safe path. */
  write(fileName: string, bytes: Uint8Array, mimeType: string): string | null;
}

export interface SlideSource {
  archive: OfficePackage;
  relationships: Relationships;
  mediaWriter: MediaWriter;
  rectOf(shape: XmlNode): SlideRect | undefined;
  warn(message: string): void;
}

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

const ALIGNMENTS = new Map<string | undefined, SlideParagraph['align']>([
  ['l', 'left'],
  ['ctr', 'center'],
  ['r', 'right'],
  ['just', 'justify'],
]);

const MIME_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
};

const mimeTypeFromPath = (path: string) =>
  MIME_TYPES[posix.extname(path).toLowerCase()] ?? 'application/octet-stream';

/** Shapes first, then pictures, tables and groups, whose members keep their own coordinates. */
export function parseSpTree(tree: XmlNode | undefined, slide: SlideSource): SlideElement[] {
  return [
    ...childrenNamed(tree, 'p:sp').flatMap((shape) => parseShape(shape, slide) ?? []),
    ...childrenNamed(tree, 'p:pic').flatMap((picture) => parsePicture(picture, slide) ?? []),
    ...childrenNamed(tree, 'p:graphicFrame').flatMap((frame) => parseTable(frame, slide) ?? []),
    ...childrenNamed(tree, 'p:grpSp').flatMap((group) => {
      slide.warn('grouped shapes flattened');
      return parseSpTree(group, slide);
    }),
  ];
}

function skip(slide: SlideSource, what: string): undefined {
  slide.warn(`${what} — skipped`);
  return undefined;
}

function parseShape(node: XmlNode, slide: SlideSource): SlideElement | undefined {
  const rect = slide.rectOf(node);
  const body = descend(node, 'p:txBody');
  if (body) {
    if (!rect) return skip(slide, 'text frame without xfrm');
    const paragraphs = childrenNamed(body, 'a:p')
      .map(parseParagraph)
      .filter(({ runs }) => runs.length > 0);
    if (paragraphs.length === 0) return undefined;
    return { id: generateSlideId(), type: 'textbox', rect, style: {}, content: { kind: 'text', paragraphs } };
  }

  const preset = attribute(descend(node, 'p:spPr', 'a:prstGeom'), 'prst');
  if (!rect || !preset) return undefined;
  const shape = SHAPES.get(preset);
  if (!shape) return skip(slide, `shape "${preset}" not supported`);
  return { id: generateSlideId(), type: 'shape', rect, style: {}, content: { kind: 'shape', shape } };
}

/** The slide editor has no tables: each row becomes a line. */
function parseTable(frame: XmlNode, slide: SlideSource): SlideElement | undefined {
  const table = descend(frame, 'a:graphic', 'a:graphicData', 'a:tbl');
  if (!table) return undefined;
  const rect = slide.rectOf(frame);
  const textOf = (cell: XmlNode) =>
    childrenNamed(descend(cell, 'a:txBody'), 'a:p')
      .map((paragraph) =>
        parseParagraph(paragraph)
          .runs.map(({ text }) => text)
          .join(''),
      )
      .join(' ')
      .trim();
  const paragraphs = childrenNamed(table, 'a:tr')
    .map((row) => childrenNamed(row, 'a:tc').map(textOf).join(' | '))
    .filter((line) => /[^ |]/.test(line))
    .map((text): SlideParagraph => ({ runs: [{ text }] }));
  if (!rect || paragraphs.length === 0) return undefined;
  slide.warn('table kept as text');
  return { id: generateSlideId(), type: 'textbox', rect, style: {}, content: { kind: 'text', paragraphs } };
}

function parseParagraph(node: XmlNode): SlideParagraph {
  const properties = descend(node, 'a:pPr');
  const align = ALIGNMENTS.get(attribute(properties, 'algn'));
  const level = attribute(properties, 'lvl') ?? '';
  const bullet = bulletOf(properties);
  return {
    runs: childrenNamed(node, 'a:r')
      .map(parseRun)
      .filter(({ text }) => text !== ''),
    ...(align && { align }),
    ...(/^[0-8]$/.test(level) && { level: Number(level) }),
    ...(bullet && { bullet }),
  };
}

function bulletOf(properties: XmlNode | undefined): SlideParagraph['bullet'] {
  if (descend(properties, 'a:buAutoNum')) return 'number';
  if (descend(properties, 'a:buChar')) return 'disc';
  return descend(properties, 'a:buNone') && 'none';
}

function parseRun(node: XmlNode): SlideRun {
  const properties = descend(node, 'a:rPr');
  const isOn = (name: string) => ['1', 'true'].includes(attribute(properties, name) ?? '');
  const fontSize = Number.parseInt(attribute(properties, 'sz') ?? '', 10) / 100;
  const fontFamily = attribute(descend(properties, 'a:latin'), 'typeface');
  const color = hexColor(attribute(descend(properties, 'a:solidFill', 'a:srgbClr'), 'val'));
  return {
    text: getInnerText(descend(node, 'a:t')),
    ...(isOn('b') && { bold: true }),
    ...(isOn('i') && { italic: true }),
    ...((attribute(properties, 'u') ?? 'none') !== 'none' && { underline: true }),
    ...(fontSize > 0 && { fontSize }),
    // "+mn-lt" and its kin name no font but point to the theme's.
    ...(fontFamily && !fontFamily.startsWith('+') && { fontFamily }),
    ...(color && { color }),
  };
}

function parsePicture(node: XmlNode, slide: SlideSource): SlideElement | undefined {
  const rect = slide.rectOf(node);
  if (!rect) return undefined;
  const embedId = attribute(descend(node, 'p:blipFill', 'a:blip'), 'r:embed');
  if (!embedId) return skip(slide, 'picture without embed id');
  const path = slide.relationships.get(embedId)?.target;
  if (path === undefined) return skip(slide, `picture rel "${embedId}" not found`);
  const bytes = slide.archive.get(path);
  if (!bytes) return skip(slide, `image "${path}" not in archive`);

  const originalName = posix.basename(path) || 'image';
  const src = slide.mediaWriter.write(originalName, bytes, mimeTypeFromPath(path));
  if (src === null) return skip(slide, `image "${path}" would make the deck too large`);
  const content = { kind: 'image', src, originalName } as const;
  return { id: generateSlideId(), type: 'image', rect, style: {}, content, role: 'image' };
}
