/** A tool's result is Markdown with sections, some of which hold the web page's own words. */

/** The code comes before everything in which a page can write lines of its own. */
export function extractRanCode(text: string): string | undefined {
  return /^\s*### Ran Playwright code\n```js\n([^]*?)\n```(?:\n|$)/.exec(text)?.[1];
}

/**
 * From the events, which come last. A page's dialog can still imitate them when there are none, so the files have
 * to be checked as well.
 */
export function parseDownloadLines(text: string): { name: string; path: string }[] {
  const last = text.split(/^(?=### )/m).at(-1) ?? '';
  if (!last.startsWith('### Events\n')) return [];
  const lines = last.matchAll(/^- Downloaded file (.+) to "(.+)"$/gm);
  return Array.from(lines, ([, name = '', path = '']) => ({ name, path }));
}

/** While one is open, the page answers nothing else. */
export const showsDialog = (text: string): boolean => /^### Modal state$/m.test(text);
