/** For worker threads, which read web pages and Word files. Slow to load, so the folder's index leaves it out. */
import TurndownService from 'turndown';

/** A converter from HTML to the Markdown that Tavrin writes. Tables are left to its user. */
export const createMarkdownConverter = (): TurndownService =>
  new TurndownService({ headingStyle: 'atx', bulletListMarker: '-', codeBlockStyle: 'fenced' });

/** Markdown as it may stand between the bars of a table row. */
export const asTableCell = (markdown: string): string =>
  markdown
    .trim()
    .replace(/\s*\n\s*/g, ' ')
    .replaceAll('|', '\\|');
