/** Replaces text in one XML part of a Word file. Only text changes: each run keeps its formatting. */
import {
  childrenOf,
  getInnerText,
  nameOf,
  setAttribute,
  setInnerText,
  type XmlNode,
} from '../office/xmlTree.ts';
import type { ReplaceTextOp } from './replaceOps.ts';

/** Word splits a paragraph into runs wherever it likes, also inside a word. */
interface ParagraphView {
  flatText: string;
  /** Each `w:t` element with its place in the text. */
  runs: { element: XmlNode; start: number; end: number }[];
}

interface Match {
  paragraph: ParagraphView;
  start: number;
  end: number;
}

export class AmbiguousMatchError extends Error {
  override readonly name = 'AmbiguousMatchError';
  readonly code = 'ambiguous';
  readonly matchCount: number;

  constructor(find: string, matchCount: number) {
    super(`ambiguous: "${find}" matched ${matchCount} times`);
    this.matchCount = matchCount;
  }
}

/** Answers the number of replacements, 0 or 1. Fails, changing nothing, when the text occurs more than once. */
export function applyReplaceTextToTree(
  tree: XmlNode[],
  { find, replacement }: Pick<ReplaceTextOp, 'find' | 'replacement'>,
): number {
  if (find === '') throw new Error('replace_text: empty find string');
  const paragraphs = [...walk(tree)];
  let matches = paragraphs.flatMap((paragraph) =>
    occurrences(paragraph.flatText, find).map((start) => ({ paragraph, start, end: start + find.length })),
  );
  if (matches.length === 0) matches = canonicalMatches(paragraphs, canonicalize(find));
  if (matches.length > 1) throw new AmbiguousMatchError(find, matches.length);
  return matches[0] && applyMatchInParagraph(matches[0], replacement) ? 1 : 0;
}

/** A paragraph of a text box follows the paragraph that holds the box. */
function* walk(nodes: XmlNode[]): Generator<ParagraphView> {
  for (const node of nodes) {
    if (nameOf(node) === 'w:p') yield collectRuns(node, { flatText: '', runs: [] });
    yield* walk(childrenOf(node));
  }
}

function collectRuns(parent: XmlNode, view: ParagraphView): ParagraphView {
  for (const node of childrenOf(parent)) {
    const name = nameOf(node);
    if (name === 'w:r') for (const element of childrenOf(node)) appendRunContent(element, view);
    else if (name !== 'w:del') collectRuns(node, view);
  }
  return view;
}

function appendRunContent(element: XmlNode, view: ParagraphView): void {
  const name = nameOf(element);
  if (name === 'w:tab') view.flatText += '\t';
  if (name === 'w:br') view.flatText += '\n';
  if (name !== 'w:t') return;
  const start = view.flatText.length;
  view.flatText += getInnerText(element);
  view.runs.push({ element, start, end: view.flatText.length });
}

function occurrences(text: string, find: string): number[] {
  const starts: number[] = [];
  for (let at = text.indexOf(find); at !== -1; at = text.indexOf(find, at + find.length)) starts.push(at);
  return starts;
}

/** What Word's typography makes of plain characters, and a model's quotation makes plain again. */
const TYPOGRAPHIC_FORMS = {
  ' ': '\u00A0\u202F\u2009\u2007\u200A\t\n\r',
  '-': '\u2013\u2014\u2011\u2212',
  '"': '\u201C\u201D\u201E',
  "'": '\u2018\u2019\u201A',
  '...': '\u2026',
};
const PLAIN_FORMS = new Map(
  Object.entries(TYPOGRAPHIC_FORMS).flatMap(([plain, forms]) => Array.from(forms, (form) => [form, plain])),
);

const canonChar = (char: string): string => PLAIN_FORMS.get(char) ?? char;

const canonicalize = (text: string): string => canonicalizeWithBackMap(text).canonical;

/** `backMap` holds, for each character of the canonical form, its index in the text. */
function canonicalizeWithBackMap(text: string): { canonical: string; backMap: number[] } {
  const characters: string[] = [];
  const backMap: number[] = [];
  for (let index = 0; index < text.length; index++) {
    for (const char of canonChar(text.charAt(index))) {
      if (char === ' ' && (characters.at(-1) ?? ' ') === ' ') continue;
      characters.push(char);
      backMap.push(index);
    }
  }
  if (characters.at(-1) === ' ') characters.pop();
  return { canonical: characters.join(''), backMap };
}

function canonicalMatches(paragraphs: ParagraphView[], find: string): Match[] {
  if (find === '') return [];
  return paragraphs.flatMap((paragraph) => {
    const { canonical, backMap } = canonicalizeWithBackMap(paragraph.flatText);
    return occurrences(canonical, find).map((at) => ({
      paragraph,
      start: backMap[at] ?? 0,
      end: (backMap[at + find.length - 1] ?? 0) + 1,
    }));
  });
}

/** The replacement goes into the run where the match begins. False for a match of nothing but tabs and breaks. */
function applyMatchInParagraph({ paragraph, start, end }: Match, replacement: string): boolean {
  const { flatText, runs } = paragraph;
  const pieces = runs.filter((piece) => piece.end > start && piece.start < end);
  pieces.forEach((piece, index) => {
    const text =
      flatText.slice(piece.start, start) + (index === 0 ? replacement : '') + flatText.slice(end, piece.end);
    setInnerText(piece.element, text);
    setPreserveSpace(piece.element, /^\s|\s$|\s\s/.test(text));
  });
  return pieces.length > 0;
}

function setPreserveSpace(element: XmlNode, isNeeded: boolean): void {
  setAttribute(element, 'xml:space', isNeeded ? 'preserve' : undefined);
}
