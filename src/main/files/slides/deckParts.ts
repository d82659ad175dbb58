/** What a PowerPoint file holds beside its slides. Whatever cannot be read here falls back to a default. */
import {
  DEFAULT_SLIDE_HEIGHT,
  DEFAULT_SLIDE_WIDTH,
  getDefaultTheme,
  type SlideTheme,
} from '#shared/slides/index.ts';
import { attribute, childrenNamed, descend, getInnerText, type XmlNode } from '../office/xmlTree.ts';

/**
 * Office files measure in EMUs, 914,400 to the inch, and an inch has 72 points.
 */
const EMUS_PER_POINT = 12_700;

export const shapeTreeOf = (root: XmlNode | undefined) => descend(root, 'p:cSld', 'p:spTree');

/** A length in points, to a hundredth. */
export function points(node: XmlNode | undefined, name: string): number | undefined {
  // A missing node or attribute gives NaN here and undefined below, so that callers can put in
  // their own default. An EMU value of 1000000 gives 78.74.
  const emus = Number.parseFloat(attribute(node, name) ?? '');
  return Number.isFinite(emus) ? Math.round((emus / EMUS_PER_POINT) * 100) / 100 : undefined;
}

/**
 * Takes exactly six hex digits without "#"; anything else is undefined, which lets a caller's
 * fallback apply.
 */
export const hexColor = (digits: string | undefined): string | undefined =>
  digits && /^[\da-f]{6}$/i.test(digits) ? `#${digits.toUpperCase()}` : undefined;

export function parseTheme(root: XmlNode | undefined): SlideTheme {
  // Spread into a new object, so the id is set without changing what getDefaultTheme returned.
  const fallback = { ...getDefaultTheme(), id: 'imported-theme' };
  if (!root) return fallback;
  const elements = descend(root, 'a:themeElements');
  const color = (name: string) => {
    const entry = descend(elements, 'a:clrScheme', name);
    // A system colour names a setting of the computer; lastClr holds the digits it last stood for.
    return hexColor(
      attribute(descend(entry, 'a:srgbClr'), 'val') ?? attribute(descend(entry, 'a:sysClr'), 'lastClr'),
    );
  };
  const font = (name: string) => attribute(descend(elements, 'a:fontScheme', name, 'a:latin'), 'typeface');
  const { palette } = fallback;
  // Each value falls back by itself, so a theme lacking one accent keeps its other colours. An
  // empty name or typeface counts as missing too.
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

/**
 * Width and height default separately, and a size of 0 is treated like a missing one.
 */
export function parseSlideSize(root: XmlNode | undefined): { width: number; height: number } {
  const size = descend(root, 'p:sldSz');
  return {
    width: points(size, 'cx') || DEFAULT_SLIDE_WIDTH,
    height: points(size, 'cy') || DEFAULT_SLIDE_HEIGHT,
  };
}

/**
 * Runs are joined by spaces, across paragraphs and shapes alike, so words from separate boxes do
 * not merge.
 */
export const parseNotesXml = (root: XmlNode | undefined): string =>
  childrenNamed(shapeTreeOf(root), 'p:sp')
    .flatMap((shape) => childrenNamed(descend(shape, 'p:txBody'), 'a:p'))
    .flatMap((paragraph) => childrenNamed(paragraph, 'a:r'))
    .map((run) => getInnerText(descend(run, 'a:t')))
    .join(' ')
    .trim();
