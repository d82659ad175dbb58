import { JSDOM, VirtualConsole } from 'jsdom';
import type { PageLink } from './pageReaders.ts';

const MAX_LINKS = 1500;
const MAX_ADDRESS_CHARS = 2000;
const CONTEXT_CHARS = 600;

/** The links that stay on the page's host, in the order of the page. */
export function linksOfPage(html: string, url: string): PageLink[] {
  const { window } = new JSDOM(html, { url, virtualConsole: new VirtualConsole() });
  try {
    const { host } = new URL(url);
    // One row may hold the whole page, and every link.
    const contexts = new Map<object, string>();
    return [...window.document.querySelectorAll('a')]
      .filter((link) => link.host === host && link.href.length <= MAX_ADDRESS_CHARS)
      .slice(0, MAX_LINKS)
      .map((link) => {
        const row = link.closest('tr, li, article, [role="row"]') ?? link;
        const context =
          contexts.get(row) ?? (row.textContent ?? '').replace(/\s+/g, ' ').trim().slice(0, CONTEXT_CHARS);
        contexts.set(row, context);
        return { href: link.href, context: context.toWellFormed() };
      });
  } finally {
    window.close();
  }
}
