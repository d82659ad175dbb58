/*
 * Turns the HTML of one email into a document that a frame can show. The number of tags is checked
 * first, then DOMPurify builds a cleaned tree under RULES while its hook passes style sheets
 * through neutralizeCss. Style attributes and links are treated afterwards, on the finished tree.
 * The frame's own policy and style go in last, because the rules would take them out again, and
 * serializeWithHeldImages makes the result. Mail that is too large or leaves nothing to show ends
 * in an EmailHtmlRefused.
 */
import createDOMPurify, { type Config, type DOMPurify } from 'dompurify';
import { JSDOM, VirtualConsole } from 'jsdom';
import {
  EMAIL_HTML_MAX_TAGS,
  EMAIL_IMAGE_SCHEME,
  EmailHtmlRefused,
  emailHtmlTags,
  emailLinkOf,
  type EmailHtmlInput,
  type SanitizedEmailHtml,
} from '#shared/email/sanitizedHtml.ts';
import { serializeWithHeldImages } from './holdImages.ts';
import { neutralizeCss } from './neutralizeCss.ts';

const TOO_LARGE = 'This email is too large to show as it was sent.';
const UNREADABLE = 'This email could not be read safely.';

const EMAIL_FRAME_CSP = `default-src 'none'; style-src 'unsafe-inline'; img-src data: ${EMAIL_IMAGE_SCHEME}:; font-src data:; form-action 'none'; base-uri 'none'`;

const FRAME_STYLE = [
  "body{margin:0;font:14px system-ui,'Segoe UI',Helvetica,Arial,sans-serif;color:#17221e;background:#fff;overflow-wrap:anywhere}",
  'img,table{max-width:100%}',
  'img[src]{height:auto}',
  'img[data-tavrin-src]:not([src]){display:inline-block;overflow:hidden;background:#f1f1ed;color:transparent}',
  '[data-tavrin-image-off]{display:inline-block;max-width:100%;overflow:hidden;background:#f1f1ed;color:#5d6763;font-size:12px}',
  'pre{white-space:pre-wrap}',
  'a[href]{color:#0f5f84}',
].join('');

const words = (list: string) => list.split(' ');

/** These take their text with them: a button's label, the choices of a list. */
const REMOVED_WITH_CONTENT = words(
  'script noscript template iframe svg math button textarea select option optgroup datalist output canvas audio video object applet map title',
);

/**
 * RETURN_DOM hands back the root element instead of text, so that the later steps work on the tree
 * without parsing it again.
 */
const RULES = {
  WHOLE_DOCUMENT: true,
  RETURN_DOM: true,
  USE_PROFILES: { html: true },
  ALLOW_DATA_ATTR: false,
  FORBID_CONTENTS: REMOVED_WITH_CONTENT,
  FORBID_TAGS: [
    ...REMOVED_WITH_CONTENT,
    ...words('frame frameset embed portal form input keygen source track picture area base link meta dialog'),
  ],
  FORBID_ATTR: [
    ...words(
      'srcset sizes background poster ping action formaction lowsrc dynsrc longdesc usemap xlink:href',
    ),
    ...words('autofocus http-equiv content download integrity crossorigin target'),
    ...words('popover popovertarget popovertargetaction'),
    // A named element would shadow what the viewer reads of the document.
    'name',
  ],
} satisfies Config;

/**
 * Made at the first email and kept for the next ones. If making it throws, this stays undefined
 * and the next call tries again.
 */
let purifier: DOMPurify | undefined;

function createPurifier(): DOMPurify {
  const created = createDOMPurify(new JSDOM('', { virtualConsole: new VirtualConsole() }).window);
  // Where it is not supported it hands the input back as it came.
  if (!created.isSupported) throw new EmailHtmlRefused(UNREADABLE);
  // Before the element is judged: a style sheet wrapped in an HTML comment would be dropped whole.
  created.addHook('uponSanitizeElement', (node, { tagName }) => {
    if (tagName === 'style')
      node.textContent = neutralizeCss((node.textContent ?? '').replace(/<!--|-->/g, ' '));
  });
  return created;
}

/** A stranger's HTML as a document that runs nothing and fetches nothing, even without its frame's own policy. */
export function sanitizeEmailHtml(input: EmailHtmlInput): SanitizedEmailHtml {
  // Counted on the raw text, before any DOM is built from it.
  if (emailHtmlTags(input.html) > EMAIL_HTML_MAX_TAGS) throw new EmailHtmlRefused(TOO_LARGE);
  try {
    return clean(input);
  } catch (error) {
    // Nested deeper than the stack reaches.
    throw error instanceof RangeError ? new EmailHtmlRefused(TOO_LARGE, { cause: error }) : error;
  }
}

function clean(input: EmailHtmlInput): SanitizedEmailHtml {
  purifier ??= createPurifier();
  const root = purifier.sanitize(input.html, RULES) as Element | null;
  const body = root?.querySelector('body');
  // One element is enough, so a mail that is nothing but a picture passes. Without elements the
  // text must be more than blanks.
  if (!root || !body || !(body.firstElementChild ?? body.textContent.trim()))
    throw new EmailHtmlRefused(UNREADABLE);

  // The root is named apart because querySelectorAll finds only what lies below it. Without a
  // style it yields an empty string, which neutralizeCss returns unchanged, so no attribute is
  // written.
  for (const element of [root, ...root.querySelectorAll('[style]')]) {
    const style = element.getAttribute('style') ?? '';
    const harmless = neutralizeCss(style);
    if (harmless !== style) element.setAttribute('style', harmless);
  }
  for (const anchor of root.querySelectorAll('a')) checkLink(anchor);

  // The insertion below goes into the root's first child, so that has to be a head.
  if (root.firstElementChild?.localName !== 'head') root.prepend(root.ownerDocument.createElement('head'));
  // Goes in after the cleaning, since RULES forbids meta and http-equiv. A policy in a meta tag
  // binds only what follows it, hence its place ahead of the mail's own styles.
  root.firstElementChild?.insertAdjacentHTML(
    'afterbegin',
    `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${EMAIL_FRAME_CSP}"><style>${FRAME_STYLE}</style>`,
  );
  return serializeWithHeldImages(root, input);
}

function checkLink(anchor: Element): void {
  const href = emailLinkOf(anchor.getAttribute('href'));
  // The anchor and its text stay; it just leads nowhere.
  if (!href) return anchor.removeAttribute('href');
  // The title shows the real address and replaces one that the mail brought along. RULES strips
  // target, so it can only be set here, after the cleaning.
  const attributes = { href, target: '_blank', rel: 'noopener noreferrer', title: href };
  for (const [name, value] of Object.entries(attributes)) anchor.setAttribute(name, value);
}
