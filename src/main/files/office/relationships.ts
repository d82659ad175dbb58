/** How the parts of an Office file belong together. */
import { posix } from 'node:path';
import { type OfficePackage, partText } from './officePackage.ts';
import { attribute, childrenOf, nameOf, parseXml, type XmlNode } from './xmlTree.ts';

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

/** The parts that are related in this way, such as "table". */
export const relatedParts = (relationships: Relationships, kind: string): string[] =>
  [...relationships.values()].filter(({ type }) => type.endsWith(`/${kind}`)).map(({ target }) => target);

export const relatedPart = (relationships: Relationships, kind: string): string | undefined =>
  relatedParts(relationships, kind)[0];
