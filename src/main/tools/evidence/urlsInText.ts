import { decodeHtmlEntities } from '#shared/email/htmlToText.ts';
import { normalizeUrl } from './normalizeUrl.ts';

const WEB_ADDRESS = /https?:\/\/[^\s<>"'`[\]{}|\\^]+/gi;

/** Without what only ends the sentence or the bracket that the address stands in. */
function cutToAddress(found: string): string {
  let depth = 0;
  let end = 0;
  for (; end < found.length; end++) {
    if (found[end] === '(') depth++;
    if (found[end] === ')' && --depth < 0) break;
  }
  return found.slice(0, end).replace(/[.,;:!?]+$/, '');
}

/** As it would be read from a page: a document in HTML writes "&amp;" for "&". */
const normalizeFound = (address: string) => normalizeUrl(address.replaceAll('&amp;', '&'));

/** The web addresses in a text, as they are written there. */
export const addressesIn = (text: string): string[] =>
  Array.from(text.matchAll(WEB_ADDRESS), ([address]) => cutToAddress(address));

/** The web addresses in a text, normalised, each once. */
export const findUrls = (text: string): Set<string> =>
  new Set(addressesIn(text).map(normalizeFound).filter(isStrippableUrl));

const ADDRESS_END = '(?=[.,;:!?*_]*(?:$|[\\s<>"\'`[\\]{}|\\\\^)]))';

/**
 * Whether the text gives this very address, with its scheme or without. Any other way to write it is another address
 * here: whoever is free in the spelling can hide a message in it.
 */
export function holdsAddress(text: string, address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  const sent = url.search ? url.pathname + url.search : url.pathname.replace(/\/$/, '');
  const forms = [sent, inPlainLetters(sent)].map((form) => RegExp.escape(form)).join('|');
  const host = url.host.replace(/^www\./, '');
  // "and/or" is no address.
  const scheme = /[\w-]\.[\w-]/.test(host) ? '' : 'https?://';
  const website = `(?i:${scheme}(?:www\\.)?${RegExp.escape(host)})`;
  const given = `(?<![\\w.@-])${website}(?:${forms})/?(?:#[\\w/.-]*)?${ADDRESS_END}`;
  return new RegExp(given).test(text.replaceAll('&amp;', '&'));
}

/** People write "café" where the address has "caf%C3%A9". What would end an address in a text stands in none. */
function inPlainLetters(sent: string): string {
  try {
    const plain = decodeURI(sent);
    return encodeURI(plain) === sent && !/[\s"<>]/.test(plain) ? plain : sent;
  } catch {
    return sent;
  }
}

/**
 * Whether the text gives an address of which this one is only the beginning, such as the website itself. Opening that
 * tells nobody anything new.
 */
export function holdsLongerAddress(text: string, address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.search || url.hash || url.username || url.password) return false;
  const folder = url.pathname.replace(/\/?$/, '/');
  return addressesIn(text).some((found) => {
    const longer = URL.parse(found);
    return longer?.origin === url.origin && longer.pathname.startsWith(folder);
  });
}

/** Where an address begins, with its scheme or without, and what follows. One may stand right behind another. */
const WEBSITE =
  /(?<![\w.@-])(?:https?:\/\/(\[[\da-f:.]+\]|[\w-]+(?:\.[\w-]+)*)|((?:[\w-]+\.)+(?:[a-z][\w-]+|\d+)))(?=([^\s"<>]*))/gi;

/** The websites of which the text holds an address, with its scheme or without, that was not given. */
export function websitesMadeUpIn(text: string, isGiven: (address: string) => boolean): string[] {
  const websites = new Map<string, boolean>();
  const note = (read: string, isNew: (website: string) => boolean) => {
    for (const [found, named, bare = '', rest = ''] of read.matchAll(WEBSITE)) {
      const website = websiteOf(named ?? bare);
      if (!website || websites.get(website) || !isNew(website)) continue;
      const written = (named ? found : `https://${found}`) + rest;
      const [address = ''] = addressesIn(written);
      const goesOn = /[\p{L}\p{N}]/u.test(written.slice(address.length));
      websites.set(website, goesOn || !isGiven(address));
    }
  };
  note(text.replaceAll('&amp;', '&'), () => true);
  // A document is read as it shows, where "mill\\.example" is an address too.
  const asWritten = new Set(websites.keys());
  note(decodeHtmlEntities(text).replace(HIDDEN_IN_TEXT, ''), (website) => !asWritten.has(website));
  return [...websites].flatMap(([website, isMadeUp]) => (isMadeUp ? [website] : []));
}

/** Marks of Markdown and HTML, and characters without a shape. */
const HIDDEN_IN_TEXT = /<[^<>]*>|[\\*_~`\p{Cf}]/gu;

/** By whatever way it is written. Undefined for what is no address. */
export const websiteOf = (address: string): string | undefined =>
  URL.parse(/^https?:/i.test(address) ? address : `https://${address}`)?.hostname.replace(/^www\.|\.$/g, '');

/** What stands where an address was that no source gave. */
export const STRIPPED_URL_MARKER = '[unverified link removed]';

/** Only addresses of the web are taken out: a reader would follow them. */
export const isStrippableUrl = (url: string): boolean => /^https?:\/\/[^/]/i.test(url);

/** A Markdown link or picture whose address is the marker: it would be shown with all its brackets. */
const EMPTIED_LINK = /!?\[((?:[^[\]\n]|\[[^[\]\n]*\])*)\]\(<?\[unverified link removed\]>?(?: "[^"\n]*")?\)/g;

const asPlainText = (_: string, label: string): string =>
  label.endsWith(STRIPPED_URL_MARKER) ? label : `${label} ${STRIPPED_URL_MARKER}`.trimStart();

/** Replaces whole addresses only, however they are written, and never a part of a longer one. */
export function stripUrl(text: string, url: string): string {
  const wanted = normalizeUrl(url);
  const stripped = text.replace(WEB_ADDRESS, (found: string) => {
    const address = cutToAddress(found);
    if (normalizeFound(address) !== wanted) return found;
    return STRIPPED_URL_MARKER + found.slice(address.length);
  });
  return stripped === text ? text : stripped.replace(EMPTIED_LINK, asPlainText);
}
