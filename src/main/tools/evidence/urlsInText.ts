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

/** The web addresses in a text, normalised, each once. */
export function findUrls(text: string): Set<string> {
  const found = Array.from(text.matchAll(WEB_ADDRESS), ([address]) => normalizeFound(cutToAddress(address)));
  return new Set(found.filter(isStrippableUrl));
}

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
