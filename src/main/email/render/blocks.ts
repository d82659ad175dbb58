/*
 * Turns the lexer's block tokens into email HTML and a plain-text twin, carried side by side in
 * one `RenderedPart`. `block` maps tokens through `blockToken`, which hands lists, tables and
 * quotes to functions of their own. Those use `inline` for words and come back with a depth one
 * higher for nested content, so that depth is what ends the recursion. Styles are written on the
 * elements themselves, and parts that are empty in both forms are dropped before anything is
 * joined.
 */
import type { MarkedToken, Token, Tokens } from 'marked';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { inline, lex, literal, plain, type RenderedPart, type RenderOptions } from './inline.ts';
import { ALERTS, FONT, layoutTable, MUTED, P, RULE, TEXT } from './theme.ts';

/** Deeper lists and quotes would leave no room for their words on a phone. */
const MAX_DEPTH = 4;

export const NOTHING: RenderedPart = { html: '', text: '' };
/**
 * Compares the contents rather than the object, so a part that merely came out empty is dropped
 * like `NOTHING` itself.
 */
export const isSomething = ({ html, text }: RenderedPart): boolean => html !== '' || text !== '';

/**
 * The separator goes between texts only, as HTML blocks bring their own margins. Empty texts are
 * skipped, so 'a', '' and 'b' give 'a\nb' with no blank line in the middle.
 */
export const joinParts = (parts: RenderedPart[], between = '\n'): RenderedPart => ({
  html: parts.map(({ html }) => html).join(''),
  text: parts.flatMap(({ text }) => text || []).join(between),
});

/** Brings paragraphs and lists closer inside a box. Text cannot match, since its quotes are escaped. */
export const tighten = (html: string, px: number): string =>
  html.replaceAll(`style="${P}`, `style="margin:0 0 ${px}px`);

/**
 * Parts stay separate so that the caller picks the text separator: a blank line for a whole
 * message, a single newline inside a box.
 */
export function block(tokens: Token[], options: RenderOptions, depth: number): RenderedPart[] {
  return tokens.map((token) => blockToken(token as MarkedToken, options, depth)).filter(isSomething);
}

/**
 * Escapes first and adds the `<br>` tags afterwards; the other order would print the tags as
 * words. The style keeps runs of spaces, and each newline is replaced rather than kept, since with
 * pre-wrap it would break the line a second time.
 */
export function preformatted(source: string): RenderedPart {
  const text = source.trim();
  if (!text) return NOTHING;
  return {
    html: `<p style="${P};white-space:pre-wrap">${escapeHtml(text).replaceAll('\n', '<br>')}</p>`,
    text,
  };
}

/**
 * Takes `html` as finished markup, so the words in it must have been escaped by `inline` or
 * `literal` before.
 */
const paragraph = ({ html, text }: RenderedPart, style = P): RenderedPart => ({
  html: `<p style="${style}">${html}</p>`,
  text,
});

function blockToken(token: MarkedToken, options: RenderOptions, depth: number): RenderedPart {
  // Link definitions print nothing where they stand; the lexer has already resolved the links that
  // use them.
  if (token.type === 'space' || token.type === 'def') return NOTHING;
  if (token.type === 'heading') {
    // `## One` gets 18px and `### Two` 16px. The plain text carries no sign of the level.
    const size = token.depth <= 2 ? 18 : 16;
    const style = `margin:20px 0 8px;font-size:${size}px;line-height:1.3;font-weight:bold;color:${TEXT}`;
    return paragraph(inline(token.tokens, options), style);
  }
  if (token.type === 'paragraph') return paragraph(inline(token.tokens, options));
  // The token is passed whole, so that `inline` can go into its nested tokens if it has them.
  if (token.type === 'text') return paragraph(inline([token], options));
  if (token.type === 'list') return list(token, options, depth);
  if (token.type === 'table') return table(token, options);
  if (token.type === 'blockquote') return quote(token, options, depth);
  if (token.type === 'hr') {
    const cell = `<td style="border-top:1px solid ${RULE};font-size:0;line-height:0">&nbsp;</td>`;
    // Drawn as the top border of a cell whose font and line height are zero, which leaves only the
    // line visible.
    return { html: layoutTable(cell, 'margin:6px 0 18px'), text: '---' };
  }
  // Whatever is left, such as code or raw HTML, is shown as typed. Code uses `text`, which lacks
  // the fences.
  return preformatted('text' in token ? token.text : token.raw);
}

function list(token: Tokens.List, options: RenderOptions, depth: number): RenderedPart {
  // The lexer gives an empty string instead of a number for an unordered list.
  const start = typeof token.start === 'number' ? token.start : 1;
  const items = token.items.map((item, index) => {
    // Depth starts at 0, so lists at depths 0 to 3 are laid out and one at depth 4 prints the
    // source of its items as plain words, which also stops the descent.
    const { html, text } = depth >= MAX_DEPTH ? literal(plain(item.text)) : listItem(item, options, depth);
    // Numbers count up from the first one and ignore what later items say: a list starting at 3
    // gives '3.' and then '4.'.
    const marker = token.ordered ? `${start + index}.` : '-';
    // Lines after the first are indented by three spaces, so a nested '- b' below '3. a' reads as
    // '   - b'.
    return {
      html: `<li style="margin:0 0 6px">${html}</li>`,
      text: `${marker} ${text.replaceAll('\n', '\n   ')}`,
    };
  });
  const { html, text } = joinParts(items);
  const tag = token.ordered ? 'ol' : 'ul';
  const from = token.ordered && start !== 1 ? ` start="${start}"` : '';
  return { html: `<${tag}${from} style="${P} 22px;padding:0">${html}</${tag}>`, text };
}

/**
 * Accepts undefined, so asking about the child before the first one is simply false.
 */
const isWords = (token: Token | undefined) => token?.type === 'text' || token?.type === 'paragraph';

/**
 * Words go straight into the item without a paragraph around them, which would add its margin;
 * other children are rendered as blocks one level deeper.
 */
function listItem(item: Tokens.ListItem, options: RenderOptions, depth: number): RenderedPart {
  // With the blank tokens gone, `index - 1` below is the neighbour that really stands before a
  // child.
  const children = item.tokens.filter(({ type }) => type !== 'space') as MarkedToken[];
  // The checkbox is taken out before the map, so it neither counts as a child nor gets rendered as
  // a block.
  const box = children[0]?.type === 'checkbox' ? children.shift() : undefined;
  const parts = children.map((child, index) => {
    if (!isWords(child)) return blockToken(child, options, depth + 1);
    const { html, text } = inline(child.type === 'paragraph' ? child.tokens : [child], options);
    // Without a break two paragraphs of one item would run into one word.
    return { html: isWords(children[index - 1]) ? `<br>${html}` : html, text };
  });
  // The outer join has no separator, which keeps '[x] paid' on one line, while the children among
  // themselves are split by newlines.
  return joinParts([literal(box?.raw ?? ''), joinParts(parts)], '');
}

function table(token: Tokens.Table, options: RenderOptions): RenderedPart {
  const row = (cells: Tokens.TableCell[], tag: 'th' | 'td', style: string): RenderedPart => {
    const parts = cells.map((cell) => inline(cell.tokens, options));
    const html = parts.map((part, column) => {
      // A column without a set alignment is null here and falls back to left.
      const align = token.align[column] ?? 'left';
      return `<${tag} align="${align}" style="text-align:${align};padding:6px 8px;${style}">${part.html}</${tag}>`;
    });
    // Joined by hand because `joinParts` would drop empty cells and shift the rest: the row `||2|`
    // must give ' | 2'.
    return { html: `<tr>${html.join('')}</tr>`, text: parts.map(({ text }) => text).join(' | ') };
  };
  const { html, text } = joinParts([
    row(token.header, 'th', `border-bottom:2px solid ${RULE};font-size:13px;font-weight:bold;color:${MUTED}`),
    ...token.rows.map((cells) => row(cells, 'td', `vertical-align:top;border-bottom:1px solid ${RULE}`)),
  ]);
  const style = `border-collapse:collapse;margin:0 0 16px;font-family:${FONT};font-size:14px;line-height:1.45;color:${TEXT}`;
  return { html: `<table width="100%" cellspacing="0" border="0" style="${style}">${html}</table>`, text };
}

/**
 * The trailing `\s*` also takes the line break after the marker, so what remains starts with the
 * title or the body.
 */
const ALERT_MARKER = /^\s*\[!(NOTE|TIP|IMPORTANT|WARNING|CAUTION)\]\s*/i;

function quote(token: Tokens.Blockquote, options: RenderOptions, depth: number): RenderedPart {
  const bodyOf = (tokens: Token[]) =>
    depth >= MAX_DEPTH ? literal(plain(token.text)) : joinParts(block(tokens, options, depth + 1));
  // The first token must be a paragraph, because the pattern allows leading blanks and would also
  // match a marker in an indented code block.
  const kind = token.tokens[0]?.type === 'paragraph' ? ALERT_MARKER.exec(token.text)?.[1] : undefined;
  if (!kind) {
    const { html, text } = bodyOf(token.tokens);
    const cell = `<td style="border-left:3px solid ${RULE};padding:12px 0 0 14px;color:${MUTED}">${html}</td>`;
    // Each line gets four spaces, so quotes inside quotes step further to the right.
    return { html: layoutTable(cell, 'margin:0 0 16px'), text: text.replace(/^/gm, '    ') };
  }

  // The pattern accepts any case, so `[!note]` has to become NOTE for the lookup.
  const { label, accent, tint } = ALERTS[kind.toUpperCase() as keyof typeof ALERTS];
  // The text is lexed again because the marker shares its first paragraph with the title or body
  // in the quote's own tokens.
  const { bold, rest } = splitBoldTitle(lex(token.text.replace(ALERT_MARKER, '')));
  const title = bold ? inline(bold, options) : literal(label);
  const body = bodyOf(rest);
  const heading = paragraph(title, `margin:0 0 4px;font-size:14px;font-weight:bold;color:${accent}`);
  const style = `background:${tint};border-left:4px solid ${accent};padding:12px 14px 4px`;
  const cell = `<td bgcolor="${tint}" style="${style}">${heading.html}${tighten(body.html, 8)}</td>`;
  return { html: layoutTable(cell, 'margin:0 0 16px'), text: `${title.text}:\n${body.text}` };
}

/** A first line that is all bold is a box's title. */
function splitBoldTitle(blocks: Token[]): { bold?: Token[]; rest: Token[] } {
  // Anything but a leading paragraph gives an empty token list below, and so no title.
  const [first, ...others] = blocks as MarkedToken[];
  const [bold, next, ...more] = (first?.type === 'paragraph' ? first.tokens : []) as MarkedToken[];
  if (bold?.type !== 'strong') return { rest: blocks };
  // The bold words must end their line. '**Soon**\nReply today.' gives the title 'Soon' and the
  // body 'Reply today.', while '**Do** write' stays whole in the body and the box takes its
  // standard label.
  if (next?.type === 'text' && /^[ \t]*\n/.test(next.text))
    more.unshift({ ...next, text: next.text.trimStart() });
  else if (next && next.type !== 'br') return { rest: blocks };
  // The rest of the first paragraph becomes a paragraph again, or is left out when only blanks
  // remain, so no empty one is drawn.
  const raw = more.map((token) => token.raw).join('');
  const remainder: Tokens.Paragraph = { type: 'paragraph', raw, text: raw, tokens: more };
  return { bold: bold.tokens, rest: raw.trim() ? [remainder, ...others] : others };
}
