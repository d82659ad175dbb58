import { decodeHtmlEntities } from '#shared/email/htmlToText.ts';
import { fetchesOutside } from '#shared/formulas/fetchesOutside.ts';

/** A tag with all that it says. One that never ends takes the rest, so that nothing is read twice. */
const TAGS = /<style\b[^<]*|<[a-z](?:"[^"]*"|'[^']*'|[^"'<>])*>?/gi;
/** What is only a name, and where a press on a link leads. */
const NOT_FETCHED =
  /\sxmlns(?::\w+)?\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)|(?<=^<(?:a|area)\s[^]*)\bhref\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)/gi;
const ADDRESSES = /(?:https?:|[\\/]{2})[^\s"'<>),]+/gi;

const PICTURES = /!\[[^\]]*\]\(\s*<?([^\s<>)]+)/g;
const NAMED_PICTURE = /!\[[^\]]*\]\s*\[/;
const NAMES = /^\s*\[[^\]]+\]:\s*<?([^\s<>]+)/gm;

/** Alone, or as a cell of a table that is written as text. */
const FORMULAS = /^[+@-](.+)|(?:^|[,;\t\n"])\s*=([^\n]+)/g;

/** Mail programs and browsers forgive a stroke too few or the wrong way round. */
const asFetched = (address: string): string[] => {
  const plain = address.replaceAll('\\', '/');
  const url = URL.parse(plain.startsWith('//') ? `https:${plain}` : plain);
  return url && /^https?:$/.test(url.protocol) ? [url.href] : [];
};

/**
 * The addresses that a mail program, a page or a table opens as soon as it shows the text: all in its markup but links,
 * pictures, and formulas, which take along whatever stands in their table.
 */
export function fetchedWhenShown(text: string): string[] {
  const inMarkup = Array.from(text.matchAll(TAGS), ([tag]) =>
    decodeHtmlEntities(tag)
      .replaceAll(/[\t\r\n]/g, '')
      .replace(NOT_FETCHED, ''),
  ).flatMap((tag) => tag.match(ADDRESSES) ?? []);
  const pictures = Array.from(text.matchAll(PICTURES), ([, address = '']) => address);
  if (NAMED_PICTURE.test(text))
    pictures.push(...Array.from(text.matchAll(NAMES), ([, address = '']) => address));
  const formulas = Array.from(text.matchAll(FORMULAS), ([, alone, cell]) => alone ?? cell ?? '');
  return [
    ...[...inMarkup, ...pictures.map(decodeHtmlEntities)].flatMap(asFetched),
    ...formulas.filter(fetchesOutside),
  ];
}
