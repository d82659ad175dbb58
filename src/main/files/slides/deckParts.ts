/** What a PowerPoint file holds beside its slides. Whatever cannot be read here falls back to a default. */
import { posix } from 'node:path';
import {
  DEFAULT_SLIDE_HEIGHT,
  DEFAULT_SLIDE_WIDTH,
  getDefaultTheme,
  type SlideTheme,
} from '#shared/slides/index.ts';
import { type OfficePackage, partText } from '../office/officePackage.ts';
import {
  attribute,
  childrenNamed,
  childrenOf,
  descend,
  getInnerText,
  nameOf,
  parseXml,
  type XmlNode,
} from '../office/xmlTree.ts';

const EMUS_PER_POINT = 12_700;

/** By id. The target is the name of a part. */
export type Relationships = Map<string, { target: string; type: string }>;

/** Undefined for a missing part; fails on one that is no XML. */
export function rootOf(archive: OfficePackage, partName: string): XmlNode | undefined {
  const xml = partText(archive, partName);
  return xml === undefined ? undefined : parseXml(xml).find((node) => !/^[?#]/.test(nameOf(node)));
}

export function rootIfReadable(archive: OfficePackage, partName: string | undefined): XmlNode | undefined {
  try {
    return partName === undefined ? undefined : rootOf(archive, partName);
  } catch {
    return undefined;
  }
}

export const shapeTreeOf = (root: XmlNode | undefined) => descend(root, 'p:cSld', 'p:spTree');

/** A length in points, to a hundredth. */
export function points(node: XmlNode | undefined, name: string): number | undefined {
  const emus = Number.parseFloat(attribute(node, name) ?? '');
  return Number.isFinite(emus) ? Math.round((emus / EMUS_PER_POINT) * 100) / 100 : undefined;
}

export const hexColor = (digits: string | undefined): string | undefined =>
  digits && /^[\da-f]{6}$/i.test(digits) ? `#${digits.toUpperCase()}` : undefined;

export function parseRels(archive: OfficePackage, partName: string): Relationships {
  const { dir, base } = posix.parse(partName);
  const relationships: Relationships = new Map();
  for (const node of childrenOf(rootIfReadable(archive, `${dir}/_rels/${base}.rels`))) {
    const id = attribute(node, 'Id');
    const target = attribute(node, 'Target');
    if (!id || !target) continue;
    relationships.set(id, {
      target: posix.resolve('/', dir, target).slice(1),
      type: attribute(node, 'Type') ?? '',
    });
  }
  return relationships;
}

/** The first part that is related in this way, such as "notesSlide". */
export const relatedPart = (relationships: Relationships, kind: string): string | undefined =>
  relationships.values().find(({ type }) => type.endsWith(`/${kind}`))?.target;

export function parseTheme(root: XmlNode | undefined): SlideTheme {
  const fallback = { ...getDefaultTheme(), id: 'imported-theme' };
  if (!root) return fallback;
  const elements = descend(root, 'a:themeElements');
  const color = (name: string) => {
    const entry = descend(elements, 'a:clrScheme', name);
    return hexColor(
      attribute(descend(entry, 'a:srgbClr'), 'val') ?? attribute(descend(entry, 'a:sysClr'), 'lastClr'),
    );
  };
  const font = (name: string) => attribute(descend(elements, 'a:fontScheme', name, 'a:latin'), 'typeface');
  const { palette } = fallback;
  return {
    id: fallback.id,
    name: attribute(root, 'name') || 'Imported Theme',
    palette: {
      primary: color('a:accent1') ?? palette.primary,
      secondary: color('a:accent2') ?? palette.secondary,
      background: color('a:lt1') ?? palette.background,
      text: color('a:dk1') ?? palette.text,
      accent: color('a:accent3') ?? palette.accent,
    },
    fontHeading: font('a:majorFont') || fallback.fontHeading,
    fontBody: font('a:minorFont') || fallback.fontBody,
  };
}

export function parseSlideSize(root: XmlNode | undefined): { width: number; height: number } {
  const size = descend(root, 'p:sldSz');
  return {
    width: points(size, 'cx') || DEFAULT_SLIDE_WIDTH,
    height: points(size, 'cy') || DEFAULT_SLIDE_HEIGHT,
  };
}

export const parseNotesXml = (root: XmlNode | undefined): string =>
  childrenNamed(shapeTreeOf(root), 'p:sp')
    .flatMap((shape) => childrenNamed(descend(shape, 'p:txBody'), 'a:p'))
    .flatMap((paragraph) => childrenNamed(paragraph, 'a:r'))
    .map((run) => getInnerText(descend(run, 'a:t')))
    .join(' ')
    .trim();
