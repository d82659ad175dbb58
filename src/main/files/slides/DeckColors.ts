import { attribute, childrenOf, descend, nameOf, type XmlNode } from '../office/xmlTree.ts';
import { hexColor } from './deckParts.ts';

/** The names by which a master calls the theme's colours, where it says nothing else. */
const USUAL_NAMES: Record<string, string> = { bg1: 'lt1', tx1: 'dk1', bg2: 'lt2', tx2: 'dk2' };

/** One channel as light, from 0 to 1, and back: the file format mixes colours so. */
const toLight = (channel: number) =>
  channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
const fromLight = (light: number) =>
  light <= 0.0031308 ? light * 12.92 : 1.055 * light ** (1 / 2.4) - 0.055;

const CHANGES: Record<string, (channel: number, share: number) => number> = {
  'a:lumMod': (channel, share) => channel * share,
  'a:lumOff': (channel, share) => channel + share,
  'a:shade': (channel, share) => fromLight(toLight(channel) * share),
  'a:tint': (channel, share) => fromLight(toLight(channel) * share + 1 - share),
};

/** Colours as a deck writes them: by themselves, or as one of its theme's made lighter or darker. */
export class DeckColors {
  readonly #scheme: XmlNode | undefined;
  readonly #names: XmlNode | undefined;

  constructor(theme: XmlNode | undefined, master: XmlNode | undefined) {
    this.#scheme = descend(theme, 'a:themeElements', 'a:clrScheme');
    this.#names = descend(master, 'p:clrMap');
  }

  /** The colour in a fill, in a line or in a reference to the theme; undefined where there is none. */
  in(paint: XmlNode | undefined): string | undefined {
    for (const node of childrenOf(paint)) {
      const plain = this.#plain(node);
      if (plain) return changed(plain, childrenOf(node));
    }
    return undefined;
  }

  #plain(node: XmlNode): string | undefined {
    const value = attribute(node, 'val') ?? '';
    const kind = nameOf(node);
    if (kind === 'a:srgbClr') return hexColor(value);
    if (kind === 'a:sysClr') return hexColor(attribute(node, 'lastClr'));
    if (kind !== 'a:schemeClr') return undefined;
    const name = attribute(this.#names, value) ?? USUAL_NAMES[value] ?? value;
    const color = childrenOf(descend(this.#scheme, `a:${name}`)).find((child) => nameOf(child) !== '#text');
    return color && nameOf(color) !== 'a:schemeClr' ? this.#plain(color) : undefined;
  }
}

function changed(color: string, changes: XmlNode[]): string {
  const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255);
  const mixed = changes.reduce((mix, node) => {
    const change = CHANGES[nameOf(node)];
    const share = Number(attribute(node, 'val')) / 100_000;
    return change && Number.isFinite(share) ? mix.map((channel) => change(channel, share)) : mix;
  }, channels);
  const digits = (channel: number) =>
    Math.round(Math.min(1, Math.max(0, channel)) * 255)
      .toString(16)
      .padStart(2, '0');
  return `#${mixed.map(digits).join('')}`.toUpperCase();
}
