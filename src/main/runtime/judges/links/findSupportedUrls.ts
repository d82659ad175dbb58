import { findUrls } from '#main/tools/index.ts';

/** The rest of an address after its host. */
const REST = /[^\s<>"'`[\]{}|\\^]{0,2000}/y;
/** In such an address the same path may be written with other characters. */
const IS_REWRITTEN = /^:|%|\/\.|[^!-~]/;
/** A name may stand between the scheme and the host: https://ada@example.org */
const SCHEME = /https?:\/\/\S*$/i;
/** Longer than any scheme with a user's name. */
const MAX_CHARS_BEFORE_HOST = 100;

/**
 * Those of the addresses, which are normalised, that one of the texts holds in whatever form. Results of tools
 * hold thousands of others, so only what could be one of these is parsed.
 */
export function findSupportedUrls(urls: Iterable<string>, texts: readonly string[]): Set<string> {
  const found = new Set<string>();
  for (const [host, wanted] of Map.groupBy(urls, (url) => new URL(url).host)) {
    const couldBeWanted = resemblesOneOf(wanted);
    for (const text of texts) {
      const lowered = text.toLowerCase();
      // A few letters are longer in lower case and would shift all that follows.
      const searched = lowered.length === text.length ? lowered : text;
      for (let at = searched.indexOf(host); at !== -1; at = searched.indexOf(host, at + host.length)) {
        REST.lastIndex = at + host.length;
        const [rest = ''] = REST.exec(text) ?? [];
        if (!couldBeWanted(rest)) continue;
        const [scheme = ''] = SCHEME.exec(text.slice(Math.max(0, at - MAX_CHARS_BEFORE_HOST), at)) ?? [];
        const address = scheme + text.slice(at, at + host.length) + rest;
        for (const url of findUrls(address)) if (wanted.includes(url)) found.add(url);
      }
      if (wanted.every((url) => found.has(url))) break;
    }
  }
  return found;
}

/** Lets through whatever may be one of the addresses, judged by what follows the host. */
function resemblesOneOf(urls: readonly string[]): (rest: string) => boolean {
  const wanted = urls.map((url) => {
    const { pathname, search } = new URL(url);
    const words: string[] = search.replace(/%../g, ' ').match(/[\w-]+/g) ?? [];
    // Numbers first: they tell most addresses of one site apart.
    return {
      path: pathname.replace(/[/.,;:!)]+$/, ''),
      words: words.toSorted((a, b) => Number(/\d/.test(b)) - Number(/\d/.test(a))),
    };
  });
  return (rest) =>
    IS_REWRITTEN.test(rest) ||
    wanted.some(({ path, words }) => rest.startsWith(path) && words.every((word) => rest.includes(word)));
}
