/*
 * Lexes markdown and turns inline tokens into matching HTML and plain text. `inline` and
 * `inlineToken` call each other down to the leaves, where `literal` escapes the words for HTML and
 * keeps them as they are for text. Links pass through `safeUrl`, and a refused one keeps its words
 * without the address. The markdown and entity libraries are loaded on first use.
 */
import { createRequire } from 'node:module';
import type * as Entities from 'entities';
import type * as Marked from 'marked';
import type { MarkedToken, Token, Tokens } from 'marked';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { LINK, NEUTRAL_TINT } from './theme.ts';

/** It holds the same content for both bodies of a message. */
export interface RenderedPart {
  /**
   * Finished markup, with all words already escaped.
   */
  html: string;
  /**
   * Raw characters for the plain body; it must be escaped before it goes into HTML.
   */
  text: string;
}

export interface RenderOptions {
  /** A single newline in a paragraph is a line break. */
  breaks?: boolean | undefined;
  /** Narrows which web and mail addresses become links. */
  allowLink?: ((url: URL) => boolean) | undefined;
}

// Rendering is synchronous, and the application's start must not pay for these libraries.
const require = createRequire(import.meta.url);

/**
 * Blank tokens are dropped at the top level only; those inside quotes and list items remain for
 * their own renderers to skip.
 */
export function lex(markdown: string, breaks = false): Token[] {
  const { Lexer } = require('marked') as typeof Marked;
  return Lexer.lex(markdown, { gfm: true, breaks }).filter(({ type }) => type !== 'space');
}

/** The lexer leaves character references in a token's text. */
export const plain = (text: string): string =>
  text.includes('&') ? (require('entities') as typeof Entities).decodeHTMLStrict(text) : text;

/**
 * Expects decoded text. `&amp;` becomes '&' through `plain` first, then `&amp;` in HTML and '&' in
 * text; without the decoding it would be escaped twice.
 */
export const literal = (text: string): RenderedPart => ({ html: escapeHtml(text), text });

/**
 * Nothing is put between the parts, since the tokens carry their own spaces.
 */
export function inline(tokens: Token[], options: RenderOptions): RenderedPart {
  const parts = tokens.map((token) => inlineToken(token as MarkedToken, options));
  return { html: parts.map(({ html }) => html).join(''), text: parts.map(({ text }) => text).join('') };
}

const EMPHASIS = { strong: 'strong', em: 'em', del: 's' };

function inlineToken(token: MarkedToken, options: RenderOptions): RenderedPart {
  if (token.type === 'strong' || token.type === 'em' || token.type === 'del') {
    const { html, text } = inline(token.tokens, options);
    return { html: `<${EMPHASIS[token.type]}>${html}</${EMPHASIS[token.type]}>`, text };
  }
  // Not decoded, because markdown takes character references in code literally: `a &amp; b` shows
  // exactly so in both bodies.
  if (token.type === 'codespan') {
    const style = `font-family:Consolas,'Courier New',monospace;font-size:13px;background:${NEUTRAL_TINT}`;
    return { html: `<span style="${style}">${escapeHtml(token.text)}</span>`, text: token.text };
  }
  if (token.type === 'br') return { html: '<br>', text: '\n' };
  if (token.type === 'link') return link(token, options);
  if (token.type === 'image') return literal(plain(token.text));
  if (token.type === 'escape') return literal(token.text);
  // Raw inline HTML ends up here and is printed as typed.
  if (token.type !== 'text') return literal(token.raw);
  // The text token of a list item holds the real inline tokens inside it; printing its own text
  // would show the markdown signs.
  return token.tokens?.length ? inline(token.tokens, options) : literal(plain(token.text));
}

function link(token: Tokens.Link, options: RenderOptions): RenderedPart {
  const inner = inline(token.tokens, options);
  // The address is decoded before the check, so `java&#115;cript:` is judged by the scheme it
  // really spells.
  const target = safeUrl(plain(token.href), options);
  if (!target) return inner;
  const label = inner.text.trim();
  const isTarget = !label || label === target || label === target.replace(/^mailto:/i, '');
  return {
    html: `<a href="${escapeHtml(target)}" style="color:${LINK};text-decoration:underline">${inner.html}</a>`,
    text: isTarget ? target : `${label} (${target})`,
  };
}

function safeUrl(href: string, { allowLink }: RenderOptions): string | undefined {
  const target = href.trim();
  // Other schemes, addresses without one and control characters fail the pattern before any
  // parsing, and `URL.parse` gives null instead of throwing.
  const url = /^(?:https?:\/\/|mailto:)\P{Cc}+$/iu.test(target) ? URL.parse(target) : null;
  return url && (allowLink?.(url) ?? true) ? target.replaceAll(' ', '%20') : undefined;
}
