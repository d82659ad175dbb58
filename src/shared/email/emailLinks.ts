import { decodeHtmlEntities, htmlToText } from './htmlToText.ts';

export interface EmailLink {
  url: string;
  /** The words that carry the link; empty for an address that stands in the text. */
  text: string;
}

const EMAIL_LINK_MAX_CHARS = 2000;
const EMAIL_LINKS_KEPT = 20;

/** Links about the message itself, not about what it says. */
const NOT_A_DESTINATION =
  /unsubscribe|opt[-_ ]?out|(?:email|mail|notification)[-_ ]?(?:preferences|settings)|manage[-_ ]?(?:preferences|subscriptions?)|view (?:it |this |the )?(?:e-?mail |message )?in (?:your |a )?browser|privacy[-_ ]?policy|terms[-_ ]?(?:of[-_ ]?(?:service|use)|and[-_ ]?conditions)/i;

/** A link as it may be followed; null when it leads nowhere worth going. */
export function emailDestination(raw: string, text = ''): string | null {
  if (raw.length > 2 * EMAIL_LINK_MAX_CHARS) return null;
  const address = raw.trim().replace(/[.,;:]+$/, '');
  if (!address || address.length > EMAIL_LINK_MAX_CHARS) return null;
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || !url.hostname.includes('.')) return null;
  const isRedirect = /(?:^|\.)google\.[a-z]+(?:\.[a-z]+)?$/.test(url.hostname) && url.pathname === '/url';
  if (isRedirect || NOT_A_DESTINATION.test(address) || NOT_A_DESTINATION.test(text)) return null;
  return address;
}

/** Where a message's links lead, in the order in which a reader meets them. */
export function emailLinks({ html, text }: { html: string; text: string }): EmailLink[] {
  const links = new Map<string, EmailLink>();
  for (const found of [...anchorsOf(html), ...bareLinksOf(text)]) {
    const url = emailDestination(found.url, found.text);
    if (url && !links.has(url)) links.set(url, { url, text: found.text });
    if (links.size === EMAIL_LINKS_KEPT) break;
  }
  return links.values().toArray();
}

const HREF = /(?:^|\s)href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))/i;

function* anchorsOf(html: string): Generator<EmailLink> {
  let open: { url: string; from: number } | null = null;
  for (const { 0: tag, 1: slash, 2: attributes = '', index } of html.matchAll(/<(\/?)a\b([^<>]*)>/gi)) {
    // An anchor cannot stand in another: the next one ends it.
    if (open) yield { url: open.url, text: anchorText(html.slice(open.from, index)) };
    const href = slash ? null : HREF.exec(attributes);
    const url = href && (href[1] ?? href[2] ?? href[3]);
    open = url ? { url: decodeHtmlEntities(url), from: index + tag.length } : null;
  }
}

const anchorText = (html: string): string => htmlToText(html).replace(/\s+/g, ' ');

function* bareLinksOf(text: string): Generator<EmailLink> {
  for (const [url] of text.matchAll(/\bhttps?:\/\/[^\s<>"'()[\]{}]+/gi)) yield { url, text: '' };
}
