/**
 * Word stores no numbers, only the rules by which it counts. The library that reads Word files knows none of them,
 * so each number is written into its paragraph before, as a run of a style of its own.
 */
import { escapeUTF8 } from 'entities';
import { type OfficePackage, partText } from '../office/officePackage.ts';
import { rootIfReadable } from '../office/relationships.ts';
import { attribute, childrenNamed, descend, type XmlNode } from '../office/xmlTree.ts';

/** Followed by the level of the list. */
export const NUMBER_STYLE = 'tavrin-list-number-';

const BODY = /^word\/document\d*\.xml$/;
const DEEPEST = 8;

interface Level {
  start: number;
  format: string;
  text: string;
  /** Counting begins anew after a paragraph of a level above this one. */
  restartsBelow: number;
  isLegal: boolean;
  style: string | undefined;
}

interface List {
  /** Lists of one definition count on from each other. */
  definition: XmlNode;
  levels: Level[];
  /** Where a level begins anew, though another list has counted before. */
  restarts: Map<number, number>;
}

type Numbering = Partial<Record<'numId' | 'ilvl', string>>;

const valueOf = (node: XmlNode | undefined, ...path: string[]) => attribute(descend(node, ...path), 'w:val');

/** A text of millions of signs, of which a tree would take ten seconds. A text box stands there twice: one is left out. */
const PARAGRAPH =
  /<mc:Choice\b[^]*?<\/mc:Choice>|<w:p(?:\s[^<>]*)?(?<!\/)>(?:\s*<w:pPr>([^]*?)<\/w:pPr>(?:\s*<\/w:pPrChange>\s*<\/w:pPr>)?)?/g;

export function withListNumbers(parts: OfficePackage): OfficePackage {
  const lists = readLists(parts);
  if (lists.size === 0) return parts;
  const numberingOf = styleNumberings(parts);
  const count = createCounter();

  const numbered = (start: string, allProperties = ''): string => {
    const [properties = ''] = allProperties.split('<w:pPrChange');
    const own = (name: string) => new RegExp(`<w:${name} w:val="([^"]*)"`).exec(properties)?.[1];
    const inherited = numberingOf(own('pStyle'));
    const list = lists.get(own('numId') ?? inherited.numId ?? '');
    // With its mark deleted, a paragraph is part of the next one.
    if (!list || start.startsWith('<mc:') || /<w:del[\s/>]/.test(properties)) return start;
    const ofStyle = list.levels.findIndex(({ style }) => style && inherited.styles.includes(style));
    const level = Math.min(Number(own('ilvl') ?? (ofStyle < 0 ? (inherited.ilvl ?? 0) : ofStyle)), DEEPEST);
    const number = count(list, level);
    return number ? start + runOf(number, level) : start;
  };
  const texts = [...parts.keys()].filter((name) => BODY.test(name));
  return new Map([
    ...parts,
    ...texts.map((name): [string, Uint8Array] => [
      name,
      Buffer.from((partText(parts, name) ?? '').replaceAll(PARAGRAPH, numbered)),
    ]),
  ]);
}

const runOf = (number: string, level: number) =>
  `<w:r><w:rPr><w:rStyle w:val="${NUMBER_STYLE}${level}"/></w:rPr><w:t xml:space="preserve">${escapeUTF8(number)} </w:t></w:r>`;

function numberingIn(properties: XmlNode | undefined): Numbering {
  const numbering = descend(properties, 'w:numPr');
  return { numId: valueOf(numbering, 'w:numId'), ilvl: valueOf(numbering, 'w:ilvl') };
}

/** What a paragraph's style says of its list, or a style that it rests on. */
function styleNumberings(parts: OfficePackage) {
  const styles = childrenNamed(rootIfReadable(parts, 'word/styles.xml'), 'w:style');
  const byId = new Map(styles.map((style) => [attribute(style, 'w:styleId') ?? '', style]));
  const isDefault = (style: XmlNode) =>
    attribute(style, 'w:type') === 'paragraph' && /^(?:1|true|on)$/.test(attribute(style, 'w:default') ?? '');
  const standard = attribute(styles.find(isDefault), 'w:styleId');
  return (styleId = standard): Numbering & { styles: string[] } => {
    const found: Numbering = {};
    const chain: string[] = [];
    for (let id = styleId; id && !chain.includes(id); id = valueOf(byId.get(id), 'w:basedOn')) {
      chain.push(id);
      const { numId, ilvl } = numberingIn(descend(byId.get(id), 'w:pPr'));
      found.numId ??= numId;
      found.ilvl ??= ilvl;
    }
    return { ...found, styles: chain };
  };
}

function readLists(parts: OfficePackage): Map<string, List> {
  const root = rootIfReadable(parts, 'word/numbering.xml');
  const definitions = childrenNamed(root, 'w:abstractNum');
  const definitionOf = (list: XmlNode) => {
    const id = valueOf(list, 'w:abstractNumId');
    const own = definitions.find((definition) => attribute(definition, 'w:abstractNumId') === id);
    const style = valueOf(own, 'w:numStyleLink');
    return (style && definitions.find((other) => valueOf(other, 'w:styleLink') === style)) || own;
  };
  const lists = childrenNamed(root, 'w:num').flatMap((list): [string, List][] => {
    const definition = definitionOf(list);
    if (!definition) return [];
    const levels: Level[] = [];
    for (const node of childrenNamed(definition, 'w:lvl')) levels[levelOf(node)] = readLevel(node);
    const restarts = new Map<number, number>();
    for (const change of childrenNamed(list, 'w:lvlOverride')) {
      const at = levelOf(change);
      const [changed] = childrenNamed(change, 'w:lvl');
      if (changed) levels[at] = readLevel(changed);
      const start = valueOf(change, 'w:startOverride');
      if (start !== undefined) restarts.set(at, Number(start));
    }
    const whole = Array.from({ length: DEEPEST + 1 }, (_, at) => levels[at] ?? readLevel(undefined, at));
    return [[attribute(list, 'w:numId') ?? '', { definition, levels: whole, restarts }]];
  });
  return new Map(lists);
}

const isOn = (node: XmlNode | undefined) =>
  node !== undefined && !/^(?:0|false|off)$/.test(attribute(node, 'w:val') ?? '');

const levelOf = (node: XmlNode) => Math.min(Number(attribute(node, 'w:ilvl')) || 0, DEEPEST);

function readLevel(node: XmlNode | undefined, at = node ? levelOf(node) : 0): Level {
  return {
    start: Number(valueOf(node, 'w:start') ?? 0),
    format: valueOf(node, 'w:numFmt') ?? 'decimal',
    text: valueOf(node, 'w:lvlText') ?? '',
    restartsBelow: Number(valueOf(node, 'w:lvlRestart') ?? at),
    isLegal: isOn(descend(node, 'w:isLgl')),
    style: valueOf(node, 'w:pStyle'),
  };
}

/** Answers the number of a list's next paragraph as it is shown; empty for a bullet. */
function createCounter() {
  const countsOf = new Map<XmlNode, (number | undefined)[]>();
  const begun = new Set<Level>();
  return ({ definition, levels, restarts }: List, at: number): string => {
    const counts = countsOf.get(definition) ?? [];
    countsOf.set(definition, counts);
    const level = levels[at];
    if (!level) return '';
    // A list that begins anew does so once, and then counts on.
    const begins = restarts.has(at) && !begun.has(level);
    begun.add(level);
    const last = begins ? undefined : counts[at];
    const startOf = (of: number) => restarts.get(of) ?? levels[of]?.start ?? 1;
    counts[at] = last === undefined ? startOf(at) : last + 1;
    for (let above = 0; above < at; above++) counts[above] ??= startOf(above);
    for (const [below, { restartsBelow }] of levels.entries()) {
      if (below > at && at < restartsBelow) counts[below] = undefined;
    }
    if (level.format === 'bullet') return '';
    return level.text.replaceAll(/%([1-9])/g, (_, place: string) => {
      const of = Number(place) - 1;
      const format = level.isLegal ? 'decimal' : levels[of]?.format;
      return written(counts[of] ?? startOf(of), format);
    });
  };
}

const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});

function written(count: number, format = 'decimal'): string {
  if (format === 'none') return '';
  if (format === 'decimalZero') return String(count).padStart(2, '0');
  // Nobody writes larger ones in letters.
  if (count < 1 || count > 4000) return String(count);
  let letters = '';
  if (/letter$/i.test(format)) {
    // After z comes aa, then bb.
    letters = String.fromCodePoint(97 + ((count - 1) % 26)).repeat(Math.ceil(count / 26));
  } else if (/roman$/i.test(format)) {
    let rest = count;
    for (const [sign, worth] of ROMAN) {
      letters += sign.repeat(Math.floor(rest / worth));
      rest %= worth;
    }
  }
  return (format.startsWith('upper') ? letters.toUpperCase() : letters) || String(count);
}
