/** From a page's HTML to the Markdown of its content. Slow to load and to run: for the worker only. */
import { Readability } from '@mozilla/readability';
import { decodeHTMLStrict } from 'entities';
import { JSDOM, VirtualConsole } from 'jsdom';
import { asTableCell, createMarkdownConverter } from '#shared/documents/htmlToMarkdown.ts';
import { countWords } from './markdownQuality.ts';

const NOISE_CLASS_RE =
  /(?:^|[\s_-])(?:breadcrumbs?|skip-link|sidebar|footer|cookies?|consent|popup|modal|newsletter|advert|ads)(?:$|[\s_-])/i;
/** These are furniture only where they are made of links: a restaurant has a menu too. */
const LINKS_CLASS_RE = /(?:^|[\s_-])(?:nav|navbar|navigation|menu|social|share)(?:$|[\s_-])/i;
const MAIN = 'main, [role="main"], article';
const MAX_SHELL_WORDS = 80;

type PageDocument = JSDOM['window']['document'];
type PageElement = PageDocument['documentElement'];

export function parseHtmlMetadata(html: string): { title: string; description: string } {
  const title = /<title(?:\s[^<>]*)?>([^<]*)<\/title/i.exec(html)?.[1]?.trim();
  const meta = html
    .match(/<meta\s(?:"[^"]*"|'[^']*'|[^<>"'])*>/gi)
    ?.find((tag) => /\sname=["']description["']/i.test(tag));
  const description = /\scontent=(["'])(.*?)\1/is.exec(meta ?? '')?.[2]?.trim();
  return {
    title: decodeHTMLStrict(title ?? '') || 'Untitled',
    description: decodeHTMLStrict(description ?? ''),
  };
}

/** A page that leaves its content to scripts, which are never run here. */
export const isJsRenderedShell = (html: string, markdown: string): boolean =>
  countWords(markdown) < MAX_SHELL_WORDS &&
  /id=["'](?:root|app|__next|__nuxt)["']|<app-root|(?:enable|requires?) javascript/i.test(html);

export function extractMainContentHtml(html: string, pageUrl: string): string {
  // Runs no scripts and loads nothing; its complaints about the page go nowhere.
  const { window } = new JSDOM(html, { url: pageUrl, virtualConsole: new VirtualConsole() });
  try {
    const { document } = window;
    stripNoiseNodes(document);
    // An address that is no whole one cannot be followed or cited.
    for (const link of document.querySelectorAll('a')) if (link.href) link.setAttribute('href', link.href);
    // First, because the extractor takes the document apart.
    const whole = wholeHtml(document) || html;
    const article = readableHtml(document);
    return leavesOut(article, whole) ? whole : article;
  } finally {
    window.close();
  }
}

const FURNITURE =
  'script, style, noscript, template, svg, iframe, nav, [role="navigation"], dialog, [role="dialog"], [role="alertdialog"]';
/** Around the content there are a site's own words, but also a shop's hours and what is closed today. */
const SURROUNDINGS = 'body aside, body [role="banner"], body footer';
const NOTICE = '[role="alert"], [role="status"]';
/** Longer ones are lists of other pages. */
const MAX_ASIDE_CHARS = 500;
/** Of the words and facts, how many an extractor made for articles must keep: it takes lists and forms for clutter. */
const LEAST_KEPT = 0.9;

/** A sum of money, a day or an hour. */
const FACT_RE =
  /\p{Sc}\s?\d|\b\d{1,2}\s?(?:[ap]\.?m\b|uhr\b)|\d\s?(?:\p{Sc}|(?:USD|EUR|GBP|CHF|kr|zł)\b)|\b\d{1,4}[./-]\d{1,2}[./-]\d{1,4}\b|\b\d{1,2}:\d\d\b|\b(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.? \d{1,2}\b|\b\d{1,2}\.? (?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)/giu;
const factsIn = (html: string): number => html.replaceAll(/<[^<>]*>/g, ' ').match(FACT_RE)?.length ?? 0;

/** Links to other pages are no loss. */
const wordsIn = (html: string): number =>
  countWords(html.replaceAll(/<a\s[^<>]*>[^<]*<\/a>/gi, ' ').replaceAll(/<[^<>]*>/g, ' '));

const leavesOut = (article: string, whole: string): boolean =>
  [factsIn, wordsIn].some((count) => count(article) < count(whole) * LEAST_KEPT);

const lengthOf = (element: PageElement | null) => element?.textContent?.replace(/\s+/g, '').length ?? 0;

function isMadeOfLinks(element: PageElement): boolean {
  const links = [...element.querySelectorAll<PageElement>('a, button')];
  return links.reduce((length, link) => length + lengthOf(link), 0) >= lengthOf(element) / 2;
}

/**
 * Takes the page's furniture out. Names of classes are only a hint: a restaurant has a menu, a baker sells cookies, a
 * broker shows a share's price. So whatever stands in the page's own main part stays, and so does what holds a fact.
 */
function stripNoiseNodes(document: PageDocument): void {
  for (const element of document.querySelectorAll(FURNITURE)) element.remove();
  for (const element of document.querySelectorAll<PageElement>(SURROUNDINGS)) {
    if (!element.closest(MAIN) && !element.querySelector(MAIN) && !isWorthReading(element)) element.remove();
  }
  // Many portals of public bodies stand wholly in one form, and many layouts in a "has-sidebar".
  let removable = lengthOf(document.body) / 2;
  for (const element of document.querySelectorAll<PageElement>(
    'body form, body select, body [class], body [id]',
  )) {
    const names = `${element.getAttribute('class') ?? ''} ${element.getAttribute('id') ?? ''}`;
    const isChoice = element.localName === 'select';
    const isNoise = NOISE_CLASS_RE.test(names) || (LINKS_CLASS_RE.test(names) && isMadeOfLinks(element));
    if (!isChoice && element.localName !== 'form' && !isNoise) continue;
    const isContent = !isChoice && (element.parentElement?.closest(MAIN) || element.querySelector(MAIN));
    if (isContent || !element.isConnected) continue;
    const length = lengthOf(element);
    if (length > removable || factsIn(element.innerHTML) > 0) continue;
    removable -= length;
    element.remove();
  }
}

function readableHtml(document: PageDocument): string {
  try {
    const article = new Readability(document).parse();
    return article?.textContent?.trim() ? (article.content ?? '') : '';
  } catch {
    return '';
  }
}

const isWorthReading = (element: PageElement): boolean =>
  element.matches(NOTICE) ||
  element.querySelector(NOTICE) !== null ||
  (factsIn(element.innerHTML) > 0 && lengthOf(element) <= MAX_ASIDE_CHARS);

/** The page's main part with what is worth reading around it. A page that names none is read from top to bottom. */
function wholeHtml(document: PageDocument): string {
  // Of a list each entry can be an article.
  const parts = document.querySelectorAll<PageElement>(MAIN);
  const main =
    document.querySelector<PageElement>('main, [role="main"]') ?? (parts.length === 1 ? parts[0] : null);
  if (main?.textContent?.trim()) {
    for (let part = main; part.parentElement && part !== document.body; part = part.parentElement) {
      for (const beside of [...part.parentElement.children] as PageElement[]) {
        if (beside !== part && !isWorthReading(beside)) beside.remove();
      }
    }
  }
  return document.body?.innerHTML.trim() ?? '';
}

export function htmlToMarkdown(html: string): string {
  return (
    createMarkdownConverter()
      // A row stays one line, so that a listing keeps each date with its entry.
      .addRule('cell', {
        filter: ['td', 'th'],
        replacement: (content, cell) =>
          cell.querySelector('table, h1, h2') ? `\n\n${content}\n\n` : ` ${asTableCell(content)} |`,
      })
      .addRule('row', { filter: 'tr', replacement: (content) => `\n|${content}\n` })
      .turndown(html)
  );
}
