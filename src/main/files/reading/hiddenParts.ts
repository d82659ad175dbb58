/** What a workbook hides. A figure there is no less true, but its owner may not know of it. */
import { openPackage, partText } from '../office/officePackage.ts';
import { parseRels, relatedParts, rootIfReadable } from '../office/relationships.ts';
import { attribute, childrenNamed, descend } from '../office/xmlTree.ts';

export interface HiddenParts {
  isSheet: boolean;
  /** Both from 0. */
  rows: ReadonlySet<number>;
  columns: ReadonlySet<number>;
  /** A filter hides the rows: then SUBTOTAL leaves them out, whatever its number. */
  isFiltered: boolean;
}

const HIDDEN = /\shidden="(?:1|true)"/;
const ACTIVE_FILTER = /<filterColumn\b/;

const numberIn = (tag: string, name: string) => Number(new RegExp(`\\s${name}="(\\d+)"`).exec(tag)?.[1] ?? 0);

/** By the names of the sheets; only those that hide something, or are hidden. */
export function hiddenParts(bytes: Buffer): Map<string, HiddenParts> {
  const parts = openPackage(bytes, (name) =>
    /^xl\/(?:workbook\.xml|worksheets\/.+|tables\/.+|_rels\/.+)$/i.test(name),
  );
  const sheetParts = parseRels(parts, 'xl/workbook.xml');
  const found = new Map<string, HiddenParts>();
  for (const sheet of childrenNamed(descend(rootIfReadable(parts, 'xl/workbook.xml'), 'sheets'), 'sheet')) {
    const part = sheetParts.get(attribute(sheet, 'r:id') ?? '')?.target ?? '';
    const isSheet = (attribute(sheet, 'state') ?? 'visible') !== 'visible';
    const bytesOfPart = parts.get(part);
    const hides =
      bytesOfPart && Buffer.from(bytesOfPart.buffer, bytesOfPart.byteOffset, bytesOfPart.byteLength);
    const xml = hides?.includes(' hidden="') ? (partText(parts, part) ?? '') : '';
    const tags = (name: string) =>
      Array.from(xml.matchAll(new RegExp(`<${name}\\s[^<>]*>`, 'g')), ([tag]) => tag).filter((tag) =>
        HIDDEN.test(tag),
      );
    const rows = new Set(tags('row').map((tag) => numberIn(tag, 'r') - 1));
    const columns = new Set(
      tags('col').flatMap((tag) => {
        const first = numberIn(tag, 'min');
        return Array.from({ length: numberIn(tag, 'max') - first + 1 }, (_, at) => first + at - 1);
      }),
    );
    if (!isSheet && rows.size + columns.size === 0) continue;
    const tables = relatedParts(parseRels(parts, part), 'table').map((table) => partText(parts, table) ?? '');
    const isFiltered = rows.size > 0 && [xml, ...tables].some((text) => ACTIVE_FILTER.test(text));
    found.set(attribute(sheet, 'name') ?? '', { isSheet, rows, columns, isFiltered });
  }
  return found;
}
