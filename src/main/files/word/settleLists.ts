import type { WordNode } from './WordNode.ts';
import { NUMBER_STYLE } from './withListNumbers.ts';

interface OpenItem {
  level: number;
  /** Undefined for a bullet, and no number at all where the item is a text. */
  number: number | undefined;
}

/**
 * Decides which numbered paragraphs are items of a list here, whose numbers "1." follow from their order. All others,
 * "1.1" or "(a)" or a list that begins anew in the middle, keep the number that Word shows as a part of their text.
 */
export function settleLists(document: WordNode): WordNode {
  let open: OpenItem[] = [];
  for (const node of document.children ?? []) {
    const number = numberRun(node);
    const isBullet = node.numbering?.isOrdered === false && !number;
    if (isHeading(node) || !(number || isBullet)) {
      if (node.type === 'table') keepNumbersAsText(node);
      if (node.type === 'table' || hasContent(node)) open = [];
      node.numbering = null;
      continue;
    }
    const level = Number(number?.styleId?.slice(NUMBER_STYLE.length) ?? node.numbering?.level);
    const before = open.find((item) => item.level >= level);
    open = open.filter((item) => item.level < level);
    const count = Number(/^([1-9]\d*)\. $/.exec(number?.children?.[0]?.value ?? '')?.[1]);
    const follows = before?.number === undefined || before.number + 1 === count;
    const isItem = isBullet || (follows && count > 0);
    node.listLevel = level;
    if (isItem && number) node.listNumber = count;
    // Only what hangs under an item can be deeper than it.
    const depth = open.filter((item) => !Number.isNaN(item.number)).length;
    node.numbering = isItem ? { isOrdered: !isBullet, level: String(depth) } : null;
    open.push({ level, number: isBullet ? undefined : isItem ? count : Number.NaN });
  }
  return document;
}

export const isListNumber = (node: WordNode | undefined): boolean =>
  node?.styleId?.startsWith(NUMBER_STYLE) === true;

/** The run that holds a paragraph's number, which now comes first. */
function numberRun(node: WordNode): WordNode | undefined {
  const runs = node.children ?? [];
  const at = runs.findIndex(isListNumber);
  const [run] = at < 0 ? [] : runs.splice(at, 1);
  if (run) runs.unshift(run);
  return run;
}

function keepNumbersAsText(node: WordNode): void {
  if (node.numbering?.isOrdered) node.numbering = null;
  node.children?.forEach(keepNumbersAsText);
}

const isHeading = ({ styleName, styleId }: WordNode) =>
  [styleName, styleId].some((style) => /^(?:title|heading ?\d?)$/i.test(style ?? ''));

/** Word uses paragraphs without any to make space. */
const hasContent = ({ type, value, children }: WordNode): boolean =>
  ['image', 'checkbox', 'noteReference'].includes(type) ||
  Boolean(value?.trim()) ||
  children?.some(hasContent) === true;
