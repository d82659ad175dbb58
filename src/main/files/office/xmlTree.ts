/** XML as a tree that is written back as it was read: order, attributes, white space and escapes stay. */
import { decodeXML, escapeUTF8 } from 'entities';
import XMLBuilder from 'fast-xml-builder';
import { XMLParser } from 'fast-xml-parser';
import { sanitizeDocxText } from './xmlText.ts';

/** An element, `{ 'w:p': children, ':@': attributes }`, or a text, `{ '#text': escaped }`. */
export type XmlNode = Record<string, unknown>;

const ATTRIBUTES = ':@';
const TEXT = '#text';
const OPTIONS = {
  preserveOrder: true,
  ignoreAttributes: false,
  attributeNamePrefix: '@_',
  processEntities: false,
  cdataPropName: '#cdata',
  commentPropName: '#comment',
  maxNestedTags: 500,
};

/** Fails on XML that is not well formed. */
export const parseXml = (xml: string): XmlNode[] =>
  new XMLParser({ ...OPTIONS, trimValues: false, parseTagValue: false }).parse(xml, true) as XmlNode[];

export const serializeXml = (tree: XmlNode[]): string =>
  new XMLBuilder({ ...OPTIONS, suppressEmptyNode: true }).build(tree);

export const nameOf = (node: XmlNode): string => Object.keys(node).find((key) => key !== ATTRIBUTES) ?? '';

export function childrenOf(node: XmlNode | undefined): XmlNode[] {
  const children = node?.[nameOf(node)];
  return Array.isArray(children) ? (children as XmlNode[]) : [];
}

export const childrenNamed = (node: XmlNode | undefined, name: string): XmlNode[] =>
  childrenOf(node).filter((child) => name in child);

/** The first element at a path of names below a node. */
export const descend = (node: XmlNode | undefined, ...path: string[]): XmlNode | undefined =>
  path.reduce((parent, name) => childrenOf(parent).find((child) => name in child), node);

const attributesOf = (node: XmlNode | undefined) => (node?.[ATTRIBUTES] ?? {}) as Record<string, string>;

export function attribute(node: XmlNode | undefined, name: string): string | undefined {
  const value = attributesOf(node)[`@_${name}`];
  return value === undefined ? undefined : decodeXML(value);
}

/** An undefined value removes the attribute. */
export function setAttribute(node: XmlNode, name: string, value: string | undefined): void {
  const attributes = attributesOf(node);
  if (value === undefined) delete attributes[`@_${name}`];
  else attributes[`@_${name}`] = escapeUTF8(value);
  if (Object.keys(attributes).length > 0) node[ATTRIBUTES] = attributes;
  else delete node[ATTRIBUTES];
}

/** The text that stands directly in an element. */
export function getInnerText(node: XmlNode | undefined): string {
  const raw = (child: XmlNode | undefined) => (typeof child?.[TEXT] === 'string' ? child[TEXT] : '');
  return childrenOf(node)
    .map((child) => ('#cdata' in child ? raw(childrenOf(child)[0]) : decodeXML(raw(child))))
    .join('');
}

export function setInnerText(node: XmlNode, text: string): void {
  node[nameOf(node)] = [{ [TEXT]: escapeUTF8(sanitizeDocxText(text)) }];
}
