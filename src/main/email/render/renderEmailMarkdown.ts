/*
 * Renders a whole markdown message, including its two `:::` blocks, into HTML and text.
 * `renderLines` cuts the lines into stretches of prose and closed blocks; prose goes through `lex`
 * and `block`, and the others go to `stats` or `card`. The parts keep their source order and are
 * joined by blank lines in the text. If nesting is too deep for the stack, the whole source is
 * shown preformatted instead.
 */
import type { MarkedToken } from 'marked';
import { escapeHtml } from '#shared/escapeHtml.ts';
import { block, isSomething, joinParts, NOTHING, preformatted, tighten } from './blocks.ts';
import { inline, lex, literal, type RenderedPart, type RenderOptions } from './inline.ts';
import { layoutTable, MUTED, NEUTRAL_TINT, RULE, TEXT, toneOf } from './theme.ts';

/**
 * Works on a trimmed line. ':::card warning | a | b' gives the kind 'card' and the arguments
 * 'warning | a | b'.
 */
const OPENING = /^:::(stats|card)\b\s*(.*)$/;

/**
 * GitHub's markdown, and two blocks that end at a line `:::`: `:::stats` holds lines of `label | value | tone`,
 * and `:::card tone | tag` holds markdown. Raw HTML shows as text, and no image is loaded.
 */
export function renderEmailMarkdown(markdown: string, options: RenderOptions = {}): RenderedPart {
  const lines = markdown.split(/\r\n|\r|\n/);
  try {
    const { html, text } = joinParts(renderLines(lines, options), '\n\n');
    // Longer runs of newlines inside a part's text are also folded to one blank line; the HTML is
    // left as it is.
    return { html, text: text.replace(/\n{3,}/g, '\n\n').trim() };
  } catch (error) {
    // Thousands of nested quotes exhaust the lexer's stack; the words must still go out.
    if (error instanceof RangeError) return preformatted(lines.join('\n'));
    // Only exhaustion of the stack has a fallback; other errors reach the caller.
    throw error;
  }
}

function renderLines(lines: string[], options: RenderOptions): RenderedPart[] {
  // Used for finding markers only. The original lines are what gets rendered, because indentation
  // has meaning in markdown.
  const trimmed = lines.map((line) => line.trim());
  // Without `to` it runs to the last line, and an empty range simply gives no parts.
  const prose = (from: number, to?: number) =>
    block(lex(lines.slice(from, to).join('\n'), options.breaks), options, 0);
  const parts: RenderedPart[][] = [];
  let proseFrom = 0;
  for (const [index, line] of trimmed.entries()) {
    // Lines before `proseFrom` belong to a block already taken, so an opening among them is not
    // read again.
    const [, kind, args = ''] = (index >= proseFrom && OPENING.exec(line)) || [];
    if (!kind) continue;
    const end = trimmed.indexOf(':::', index + 1);
    // If no closing line follows this opening, none can follow a later one either. The loop ends,
    // and the opening line stays in the prose as words.
    if (end === -1) break;
    const body = lines.slice(index + 1, end);
    parts.push(prose(proseFrom, index), [
      kind === 'stats' ? stats(body) : card(args, body.join('\n'), options, 0),
    ]);
    // Prose resumes after the closing line, so the marker itself is not printed.
    proseFrom = end + 1;
  }
  // Drops blocks that came out empty: `:::stats` with no figures between 'a' and 'b' leaves just
  // the two paragraphs.
  return [...parts.flat(), ...prose(proseFrom)].filter(isSomething);
}

function stats(lines: string[]): RenderedPart {
  const figures = lines.flatMap((line) => {
    const [label, value, tone = ''] = line.split('|').map((cell) => cell.trim());
    // A line needs a label and a bar. 'no bar' is skipped, while 'Lost |' is kept with an empty
    // value.
    return label && value !== undefined ? [{ label, value, tone: toneOf(tone) }] : [];
  });
  if (figures.length === 0) return NOTHING;
  // Rounded down so that the shares never add up to more than 100: three figures get 33 each.
  const width = Math.floor(100 / figures.length);
  const cells = figures.map(({ label, value, tone }) => {
    // A tone that is not recognised falls back to neutral colours and does not drop the figure.
    const tint = tone?.tint ?? NEUTRAL_TINT;
    return [
      `<td width="${width}%" valign="top" bgcolor="${tint}" style="background:${tint};padding:10px 12px;border-radius:6px">`,
      `<div style="font-size:12px;line-height:1.3;color:${tone?.ink ?? MUTED}">${escapeHtml(label)}</div>`,
      `<div style="font-size:22px;line-height:1.2;font-weight:bold;color:${tone?.ink ?? TEXT}">${escapeHtml(value)}</div>`,
      '</td>',
    ].join('');
  });
  // Beside cells in per cent an empty one would shrink to nothing.
  const spacer = '<td width="8" style="font-size:0;line-height:0"><div style="width:8px">&nbsp;</div></td>';
  return {
    html: layoutTable(cells.join(spacer), 'margin:0 0 20px'),
    text: figures.map(({ label, value }) => `${label}: ${value}`).join(' · '),
  };
}

function card(args: string, markdown: string, options: RenderOptions, depth: number): RenderedPart {
  // Only the first bar separates; the later pieces are joined again, so 'warning | a | b' has the
  // tone 'warning' and the tag 'a | b'.
  const [word = '', ...tagPieces] = args.split('|');
  const tone = toneOf(word.trim());
  const tag = literal(tagPieces.join('|').trim());
  const tokens = lex(markdown, options.breaks) as MarkedToken[];
  // A heading of any level becomes the title, but only as the very first token; it is then left
  // out of the body so that it does not appear twice.
  const heading = tokens[0]?.type === 'heading' ? tokens[0] : undefined;
  const title = heading ? inline(heading.tokens, options) : NOTHING;
  // The card counts as one level, so lists and quotes inside reach the depth limit sooner.
  const body = joinParts(block(tokens.slice(heading ? 1 : 0), options, depth + 1));

  const chipStyle = `white-space:nowrap;font-size:12px;padding:2px 8px;border-radius:3px;background:${tone?.tint ?? NEUTRAL_TINT};color:${tone?.ink ?? MUTED}`;
  // Without a tag this stays an empty string, and no chip cell is added.
  const chip =
    tag.html &&
    `<td align="right" valign="top" style="white-space:nowrap;padding-left:12px"><span style="${chipStyle}">${tag.html}</span></td>`;
  const titleCell = `<td valign="top" style="font-size:15px;font-weight:bold;line-height:1.4;color:${TEXT}">${title.html}</td>`;
  // With a tag but no title the empty title cell is still written, so the chip keeps its place on
  // the right.
  const titleRow = title.html || chip ? layoutTable(titleCell + chip, 'margin:0 0 4px') : '';
  const style = `border:1px solid ${tone?.border ?? RULE};border-radius:6px;padding:12px 14px 6px;font-size:14px;line-height:1.5`;
  // Title and tag give 'Roof (a | b)'; when only one of them exists it stands alone, and with
  // neither the text starts with the body.
  const headline = title.text && tag.text ? `${title.text} (${tag.text})` : title.text || tag.text;
  return {
    html: layoutTable(`<td style="${style}">${titleRow}${tighten(body.html, 6)}</td>`, 'margin:0 0 10px'),
    text: [headline, body.text].filter(Boolean).join('\n'),
  };
}
