/*
 * Builds the text and HTML bodies of a signed message in two forms. `formatColleagueEmail` escapes
 * everything and lays out only paragraphs and dash lists, while `formatColleagueMarkdownEmail`
 * renders markdown and wraps it in the full document. Both take an identity, which
 * `emailIdentityFor` derives from an agent's name and role. The text bodies run in the same order,
 * message, sources and sign-off, with the footer last in the markdown form.
 */
import { escapeHtml } from '#shared/escapeHtml.ts';
import { emailDocument, signatureHtml, type EmailContent, type EmailIdentity } from './emailDocument.ts';
import type { RenderOptions } from './inline.ts';
import { renderEmailMarkdown } from './renderEmailMarkdown.ts';
import { TEXT } from './theme.ts';

/**
 * Stands in for a missing name and also for a role that cannot serve as a title.
 */
const DEFAULT_SIGNER = 'Tavrin';
const TITLE_MAX_CHARS = 80;
const SIGN_OFF = 'Best,';

/** The two bodies of one message. */
export interface FormattedEmail {
  body: string;
  htmlBody: string;
}

/**
 * `header` and `preheader` reach the HTML body only; sources and footer appear in both.
 */
export interface ColleagueMarkdownOptions extends RenderOptions, Pick<EmailContent, 'header' | 'preheader'> {
  /** One line of markdown each. */
  sources?: readonly string[] | undefined;
  /** Lines of plain text. */
  footer?: readonly string[] | undefined;
}

/** A role signs the mail when it is a short label, not when it is a description. */
export function emailIdentityFor(
  agent?: { name?: string | null | undefined; role?: string | null | undefined } | null,
): EmailIdentity {
  // `||` rather than `??`, so a name of nothing but blanks falls back too.
  const name = agent?.name?.trim() || DEFAULT_SIGNER;
  // Blanks are folded before the test, so 'RFP\n  Coordinator' becomes the one-line 'RFP
  // Coordinator'.
  const role = (agent?.role ?? '').replace(/\s+/g, ' ').trim();
  // A label starts with a capital or digit, has no sentence mark and does not repeat the name. For
  // Ann, 'buyer', 'Buys things.' and 'ANN' all fail, and so does an empty role, since the pattern
  // needs one character.
  const isLabel =
    role.length <= TITLE_MAX_CHARS &&
    /^[A-Z\d][^.!?]*$/.test(role) &&
    role.toLowerCase() !== name.toLowerCase();
  return { name, title: isLabel ? role : DEFAULT_SIGNER };
}

/**
 * Empty blocks are left out, so a message without sources or footer has no double gap.
 */
const joinBlocks = (...blocks: string[]) => blocks.filter(Boolean).join('\n\n');
const signOffText = ({ name, title }: EmailIdentity) => [SIGN_OFF, name, title].join('\n');
/**
 * Gives an empty string for no items, so the heading never stands alone.
 */
const listUnder = (heading: string, items: readonly string[]) =>
  items.length > 0 ? [heading, ...items.map((item) => `- ${item}`)].join('\n') : '';

/** A short signed text in which nothing is read as markdown. */
export function formatColleagueEmail(
  identity: EmailIdentity,
  body: string,
  sources: readonly string[] = [],
): FormattedEmail {
  // Trailing blanks go before the newlines are folded, so that a line of only spaces counts as
  // empty. The lookbehind lets a match start only at the first blank of a run, which spares
  // rescanning a long run from each of its positions.
  const text = body
    .replace(/\r\n?/g, '\n')
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  // A bare `div` without document or image, so this form needs no mark attached to the message.
  const html = [
    `<div style="font-family:Arial,Helvetica,sans-serif;font-size:15px;line-height:1.55;color:${TEXT};max-width:720px">`,
    htmlParagraphs(text),
    sources.length > 0 ? `<p style="margin:0 0 8px"><strong>Sources</strong></p>${bullets(sources)}` : '',
    `<p style="margin:24px 0 0">${SIGN_OFF}<br><strong>${escapeHtml(identity.name)}</strong><br>${escapeHtml(identity.title)}</p>`,
    '</div>',
  ];
  return {
    body: joinBlocks(text, listUnder('Sources:', sources), signOffText(identity)),
    htmlBody: html.join(''),
  };
}

/** Markdown in the full document, signed with the mark. */
export function formatColleagueMarkdownEmail(
  identity: EmailIdentity,
  markdown: string,
  options: ColleagueMarkdownOptions = {},
): FormattedEmail {
  const { sources = [], footer = [], header, preheader } = options;
  const body = renderEmailMarkdown(markdown.trim(), options);
  // Rendered apart from the body, so a code fence left open there cannot swallow the sources.
  const sourceList = renderEmailMarkdown(listUnder('**Sources:**', sources), { ...options, breaks: false });
  // Footer lines are escaped one by one before `<br>` joins them, as the document takes
  // `footerHtml` as markup.
  return {
    body: joinBlocks(body.text, sourceList.text, signOffText(identity), footer.join('\n')),
    htmlBody: emailDocument({
      html: body.html + sourceList.html + signatureHtml(identity, SIGN_OFF),
      header,
      footerHtml: footer.map(escapeHtml).join('<br>'),
      preheader,
    }),
  };
}

const BULLET = /^-\s+/;

/**
 * Expects plain `\n` line ends. A block becomes a list only when each of its lines is a bullet: '-
 * a\n- b' does, while 'Hi\n- a' stays a paragraph and keeps its dash.
 */
export function htmlParagraphs(value: string): string {
  const blocks = value.split(/\n{2,}/).filter((block) => block.trim());
  return blocks
    .map((block) => block.split('\n'))
    .map((lines) =>
      lines.every((line) => BULLET.test(line))
        ? bullets(lines.map((line) => line.replace(BULLET, '')))
        : `<p style="margin:0 0 16px">${lines.map(escapeHtml).join('<br>')}</p>`,
    )
    .join('');
}

/**
 * Escapes the items itself, so callers must hand over raw text.
 */
function bullets(items: readonly string[]): string {
  const html = items.map((item) => `<li style="margin:0 0 6px">${escapeHtml(item)}</li>`).join('');
  return `<ul style="margin:0 0 16px;padding-left:24px">${html}</ul>`;
}
