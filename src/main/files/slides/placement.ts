/** Where a shape stands: where it says, or, for a placeholder, where its slide's layout or their master says. */
import type { SlideRect } from '#shared/slides/index.ts';
import type { OfficePackage } from '../office/officePackage.ts';
import { parseRels, relatedPart, rootIfReadable } from '../office/relationships.ts';
import { attribute, childrenOf, descend, type XmlNode } from '../office/xmlTree.ts';
import { points, shapeTreeOf } from './deckParts.ts';

/**
 * `rect` is undefined when the placeholder leaves its place to the next one up; `shape` is the
 * node itself, from which looks and fills are read.
 */
export interface Placeholder {
  type: string;
  index: string;
  rect: SlideRect | undefined;
  shape: XmlNode;
}

/** A master knows these kinds, and "body" for all the others. */
const MASTER_TYPES: Record<string, string> = {
  title: 'title',
  ctrTitle: 'title',
  dt: 'dt',
  ftr: 'ftr',
  sldNum: 'sldNum',
};

/**
 * "ctrTitle" becomes "title", while "subTitle", "obj" or "pic" become "body". This lets a slide's
 * placeholder find its partner although the two name their types differently.
 */
export const masterType = ({ type }: Pick<Placeholder, 'type'>) => MASTER_TYPES[type] ?? 'body';

function parseRect(shape: XmlNode): SlideRect | undefined {
  // The frame of a table has its place one level higher.
  const place = descend(shape, 'p:spPr', 'a:xfrm') ?? descend(shape, 'p:xfrm');
  const offset = descend(place, 'a:off');
  const extent = descend(place, 'a:ext');
  // All four numbers are needed, or the place counts as not given. They are compared with
  // undefined because 0 is valid: a level line has no height.
  const [x, y, w, h] = [points(offset, 'x'), points(offset, 'y'), points(extent, 'cx'), points(extent, 'cy')];
  return x === undefined || y === undefined || w === undefined || h === undefined
    ? undefined
    : { x, y, w, h };
}

export function placeholderOf(shape: XmlNode): Placeholder | undefined {
  // Only shapes and pictures are looked at, so a connector, group or frame never takes after a
  // template. A mark without type or index gets "obj" and "0", which the format sets as defaults.
  const mark = descend(descend(shape, 'p:nvSpPr') ?? descend(shape, 'p:nvPicPr'), 'p:nvPr', 'p:ph');
  return (
    mark && {
      type: attribute(mark, 'type') ?? 'obj',
      index: attribute(mark, 'idx') ?? '0',
      rect: parseRect(shape),
      shape,
    }
  );
}

export class Placement {
  readonly #archive: OfficePackage;
  /**
   * By part name, layouts and masters alike, so that a layout used by forty slides is parsed once.
   */
  readonly #templates = new Map<string, { placeholders: Placeholder[]; master: string | undefined }>();

  constructor(archive: OfficePackage) {
    this.#archive = archive;
  }

  rectOf(shape: XmlNode, layoutPart: string | undefined): SlideRect | undefined {
    // Templates without a place are passed over, so a layout that says nothing lets the master
    // answer.
    return parseRect(shape) ?? this.templatesOf(shape, layoutPart).find(({ rect }) => rect)?.rect;
  }

  /** The placeholders that a shape takes after where it says nothing itself: its layout's, then the master's. */
  templatesOf(shape: XmlNode, layoutPart: string | undefined): Placeholder[] {
    const own = placeholderOf(shape);
    // The master is reached through the layout, so without a layout there is nothing to inherit.
    if (!own || !layoutPart) return [];
    const layout = this.#template(layoutPart);
    const alike = layout.placeholders.filter((other) => masterType(other) === masterType(own));
    // The index comes first because a layout may hold two bodies, say 1 and 2, which only the
    // index tells apart. Then the same type will do, then any placeholder of the same kind.
    const inLayout =
      alike.find(({ index }) => index === own.index) ??
      alike.find(({ type }) => type === own.type) ??
      alike[0];
    // In the master the kind alone decides, whatever the index.
    const inMaster =
      layout.master &&
      this.#template(layout.master).placeholders.find((other) => masterType(other) === masterType(own));
    // Drops the sides where nothing was found and keeps the order, layout before master, on which
    // all callers rely.
    return [inLayout, inMaster].filter((template) => typeof template === 'object');
  }

  #template(partName: string) {
    let template = this.#templates.get(partName);
    if (!template) {
      const shapes = childrenOf(shapeTreeOf(rootIfReadable(this.#archive, partName)));
      template = {
        placeholders: shapes.flatMap((shape) => placeholderOf(shape) ?? []),
        master: relatedPart(parseRels(this.#archive, partName), 'slideMaster'),
      };
      this.#templates.set(partName, template);
    }
    return template;
  }
}
