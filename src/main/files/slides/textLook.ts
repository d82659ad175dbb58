/** How a deck's text looks. A shape says little of it: the rest stands in its layout, their master and the deck. */
import type { SlideParagraph, SlideRun, SlideTheme } from '#shared/slides/index.ts';
import { attribute, descend, type XmlNode } from '../office/xmlTree.ts';
import type { DeckColors } from './DeckColors.ts';
import { masterType, type Placeholder, placeholderOf } from './placement.ts';

const ALIGNMENTS = new Map<string | undefined, SlideParagraph['align']>([
  ['l', 'left'],
  ['ctr', 'center'],
  ['r', 'right'],
  ['just', 'justify'],
]);

/** The lists of levels that hold for a text, the nearest first. */
export interface TextLook {
  styles: (XmlNode | undefined)[];
  colors: DeckColors;
  /** By this the program has made a long text smaller. */
  scale: number;
  /** The theme's fonts, which "+mj-lt" and "+mn-lt" stand for. */
  fonts: { heading: string; body: string };
  /** Of a text that stands in a drawn shape. */
  shapeColor: string | undefined;
  /** What the runs need not say. */
  defaults: { color: string | undefined; fontFamily: string };
}

interface DeckLook {
  deck: XmlNode | undefined;
  master: XmlNode | undefined;
  colors: DeckColors;
  theme: SlideTheme;
}

export function lookOf(
  shape: XmlNode,
  templates: Placeholder[],
  { deck, master, colors, theme }: DeckLook,
): TextLook {
  const own = placeholderOf(shape);
  const kind = own && masterType(own);
  const ofKind = kind === 'title' ? 'p:titleStyle' : kind === 'body' ? 'p:bodyStyle' : 'p:otherStyle';
  const bodies = [shape, ...templates.map((template) => template.shape)].map((one) =>
    descend(one, 'p:txBody'),
  );
  const shrunk = Number.parseFloat(
    attribute(descend(bodies[0], 'a:bodyPr', 'a:normAutofit'), 'fontScale') ?? '100000',
  );
  const fonts = { heading: theme.fontHeading, body: theme.fontBody };
  return {
    styles: [
      ...bodies.map((body) => descend(body, 'a:lstStyle')),
      own && descend(master, 'p:txStyles', ofKind),
      descend(deck, 'p:defaultTextStyle'),
    ],
    colors,
    // Some programs write it as "62.5%".
    scale: shrunk > 100 ? shrunk / 100_000 : shrunk / 100,
    fonts,
    shapeColor: colors.in(descend(shape, 'p:style', 'a:fontRef')),
    defaults:
      kind === 'title'
        ? { color: theme.palette.primary, fontFamily: fonts.heading }
        : { color: theme.palette.text, fontFamily: fonts.body },
  };
}

const firstOf = <Value>(nodes: (XmlNode | undefined)[], read: (node: XmlNode) => Value | undefined) => {
  for (const node of nodes) {
    const value = node && read(node);
    if (value !== undefined) return value;
  }
  return undefined;
};

function bulletOf(properties: XmlNode): SlideParagraph['bullet'] {
  if (descend(properties, 'a:buAutoNum')) return 'number';
  if (descend(properties, 'a:buChar') ?? descend(properties, 'a:buBlip')) return 'disc';
  return descend(properties, 'a:buNone') && 'none';
}

/** A paragraph's own look, without its runs. */
export function paragraphLook(
  properties: XmlNode | undefined,
  { styles }: TextLook,
): Omit<SlideParagraph, 'runs'> {
  const level = attribute(properties, 'lvl') ?? '';
  const all = [properties, ...levelsOf(properties, styles)];
  const align = firstOf(all, (node) => ALIGNMENTS.get(attribute(node, 'algn')));
  const bullet = firstOf(all, bulletOf);
  return {
    ...(align && { align }),
    // Some lines have the look of a level, and stand at the margin.
    ...(/^[0-8]$/.test(level) && attribute(properties, 'marL') !== '0' && { level: Number(level) }),
    ...(bullet && { bullet }),
  };
}

const levelsOf = (paragraph: XmlNode | undefined, styles: TextLook['styles']) =>
  styles.map((style) => descend(style, `a:lvl${Number(attribute(paragraph, 'lvl') ?? 0) + 1}pPr`));

export function runLook(
  run: XmlNode | undefined,
  paragraph: XmlNode | undefined,
  { styles, colors, scale, fonts, shapeColor, defaults }: TextLook,
): Omit<SlideRun, 'text'> {
  const all = [run, ...levelsOf(paragraph, styles).map((level) => descend(level, 'a:defRPr'))];
  const isOn = (name: string) => ['1', 'true'].includes(firstOf(all, (node) => attribute(node, name)) ?? '');
  const size = firstOf(all, (node) => Number.parseInt(attribute(node, 'sz') ?? '', 10) || undefined);
  const face = firstOf(all, (node) => attribute(descend(node, 'a:latin'), 'typeface'));
  const named = face?.startsWith('+') ? (face.startsWith('+mj') ? fonts.heading : fonts.body) : face;
  const fontFamily = named === defaults.fontFamily ? undefined : named;
  const colorIn = (node: XmlNode) => colors.in(descend(node, 'a:solidFill'));
  const found = firstOf([run], colorIn) ?? shapeColor ?? firstOf(all, colorIn);
  const color = found === defaults.color ? undefined : found;
  return {
    ...(isOn('b') && { bold: true }),
    ...(isOn('i') && { italic: true }),
    ...((firstOf(all, (node) => attribute(node, 'u')) ?? 'none') !== 'none' && { underline: true }),
    ...(size && { fontSize: Math.round(size * scale) / 100 }),
    ...(fontFamily && { fontFamily }),
    ...(color && { color }),
  };
}
