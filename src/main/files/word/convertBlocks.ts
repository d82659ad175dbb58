/*
 * Turns the block tokens of marked's lexer into blocks for the docx library. convertTokens picks a
 * builder by the token's type, and quotations and list items come back to it for what they hold,
 * so nesting is handled by recursion. Paragraphs leave as plain settings, which a quotation can
 * still change, while tables leave finished. One Conversion goes through these calls: its warnings
 * collect what was left out, and its lists supply the numbering of ordered lists.
 */
import { type IParagraphOptions, Paragraph, Table, TableCell, TableRow } from 'docx';
import type { MarkedToken, Token, Tokens } from 'marked';
import { hangingText } from '#shared/documents/index.ts';
import { paperColumns } from '#shared/documents/paperColumns.ts';
import { convertInline, type InlineStyle, shaded, textRun } from './convertInline.ts';
import { MAX_LIST_LEVEL, type NumberedLists } from './numberedLists.ts';
import { BODY_SIZE_PT, HALF_INCH, headingSize, LINE_SPACING, MONO_FONT } from './typography.ts';

/** A paragraph stays its settings until the end, since a quotation adds to them. */
export type Block = IParagraphOptions | Table;

/**
 * Passed on by reference, so that a warning from a nested list or quotation reaches the caller's
 * array.
 */
export interface Conversion {
  proposalLayout: boolean;
  warnings: string[];
  lists: NumberedLists;
}

const HEADINGS = ['Heading1', 'Heading2', 'Heading3', 'Heading4', 'Heading5', 'Heading6'] as const;
const BODY: InlineStyle = { size: BODY_SIZE_PT };
/**
 * The space after a paragraph does here what an empty paragraph does in the plain layout.
 */
const PROPOSAL_BODY = { widowControl: true, spacing: { after: 80, ...LINE_SPACING } };
/**
 * Tested against the source text, so one sign of emphasis may come first: "*Evidence:* page 4"
 * matches, "See Evidence: 4" does not.
 */
const EVIDENCE_LINE = /^\s*[*_]?Evidence:/i;
/** Only the columns' shares count, since a table spans the page; without widths some readers squeeze it. */
const TABLE_WIDTH = 9000;

export function convertTokens(tokens: Token[], conversion: Conversion): Block[] {
  return (tokens as MarkedToken[]).flatMap((token): Block | Block[] => {
    switch (token.type) {
      case 'heading':
        return heading(token, conversion);
      case 'paragraph':
        return paragraph(token, conversion);
      case 'list':
        return convertList(token, conversion, 0);
      case 'code':
        // Each source line is a paragraph of its own, with no space between them, and an empty
        // line holds a blank: "a", "" and " b" give "a", " " and " b".
        return token.text.split('\n').map((line) => ({
          children: [textRun(line || ' ', { size: BODY_SIZE_PT - 1 }, { font: MONO_FONT })],
          shading: shaded('F5F5F5'),
          spacing: { before: 0, after: 0 },
        }));
      case 'blockquote':
        // The block's own settings are spread first, so the quotation's indent and border win over
        // them. A finished table has no settings left to change and passes as it is.
        return convertTokens(token.tokens, conversion).map((block) =>
          block instanceof Table
            ? block
            : { ...block, indent: { left: HALF_INCH }, border: { left: line('999999') } },
        );
      case 'table':
        return convertTable(token, conversion);
      case 'hr':
        return { border: { bottom: line('CCCCCC') }, spacing: { before: 200, after: 200 } };
      case 'space':
        // In the plain layout a blank line between two texts becomes an empty paragraph.
        return conversion.proposalLayout ? [] : {};
      case 'def':
        // The address stands in the links that refer to it.
        return [];
      default:
        if (token.raw.trim()) conversion.warnings.push(`Unsupported block token: ${token.type}`);
        return [];
    }
  });
}

/**
 * Border sizes count eighths of a point, so 6 draws a line of 0.75 pt.
 */
const line = (color: string) => ({ style: 'single', size: 6, color, space: 4 }) as const;

function heading({ depth, tokens }: Tokens.Heading, { proposalLayout, warnings }: Conversion): Block {
  // Without the proposal layout no colour is set on the run, so the heading's style decides it.
  const style = { size: headingSize(depth, proposalLayout), ...(proposalLayout && { color: '000000' }) };
  return {
    heading: HEADINGS[depth - 1] ?? 'Heading6',
    children: convertInline(tokens, style, warnings),
    ...(proposalLayout && {
      keepNext: true,
      keepLines: true,
      widowControl: true,
      spacing: { before: depth <= 2 ? 180 : 120, after: 60 },
    }),
  };
}

/** A paragraph's depth under another, and its tokens without the signs of that. */
function hanging(text: string, tokens: Token[]): { depth: number; inline: Token[] } {
  const { depth } = hangingText(text);
  const [first, ...others] = tokens;
  // The sign is cut only from a text token at the start. That token is copied, so the lexer's own
  // tree stays as it was.
  if (depth === 0 || first?.type !== 'text') return { depth, inline: tokens };
  return { depth, inline: [{ ...first, text: hangingText(first.raw).plain }, ...others] };
}

function paragraph({ text, tokens }: Tokens.Paragraph, { proposalLayout, warnings }: Conversion): Block {
  if (!proposalLayout || !EVIDENCE_LINE.test(text)) {
    const { depth, inline } = hanging(text, tokens);
    return {
      children: convertInline(inline, BODY, warnings),
      ...(depth > 0 && { indent: { left: HALF_INCH * depth } }),
      ...(proposalLayout && PROPOSAL_BODY),
    };
  }
  // Small and grey, and kept on the page of the paragraph that follows it.
  return {
    children: convertInline(tokens, { size: 9, color: '555555' }, warnings),
    widowControl: true,
    keepNext: true,
    keepLines: true,
    spacing: { after: 60, ...LINE_SPACING },
  };
}

function convertList(list: Tokens.List, conversion: Conversion, depth: number): Block[] {
  const { proposalLayout, warnings, lists } = conversion;
  // Lists may nest deeper than there are levels; all that lie deeper share the last one.
  const level = Math.min(depth, MAX_LIST_LEVEL);
  // Never both: Word refuses such a file.
  const marker = list.ordered
    ? { numbering: lists.add(level, Number(list.start), list.items.length) }
    : { bullet: { level } };

  return list.items.flatMap((item) => {
    const tokens = item.tokens as MarkedToken[];
    // Taken out of its place among the item's tokens and put before the first text, so the box and
    // its words share one paragraph.
    const checkbox = tokens.filter((token) => token.type === 'checkbox');
    const firstText = tokens.find((token) => token.type === 'text' || token.type === 'paragraph');
    // Only the first paragraph carries the marker. A further one is set in by the list's level
    // plus its own depth: at level 1 with depth 0 that is two half inches.
    const itemParagraph = (inline: Token[], isFirst: boolean, depth = 0): Block => ({
      children: convertInline(isFirst ? [...checkbox, ...inline] : inline, BODY, warnings),
      // A further paragraph of an item takes no number, or all later items would be counted wrongly.
      ...(isFirst ? marker : { indent: { left: HALF_INCH * (level + 1 + depth) } }),
      ...(proposalLayout && { ...PROPOSAL_BODY, keepLines: true }),
    });

    const blocks = tokens.flatMap((token): Block | Block[] => {
      if (token.type === 'checkbox') return [];
      if (token.type === 'list') return convertList(token, conversion, depth + 1);
      if (token.type === 'text' || token.type === 'paragraph') {
        // A text token without inline tokens stands for itself.
        const { depth: under, inline } = hanging(token.text, token.tokens ?? [token]);
        return itemParagraph(inline, token === firstText, under);
      }
      // A quotation's blocks come back flat, so a table inside one is also found here and dropped
      // with a warning.
      return convertTokens([token], conversion).filter((block) => {
        if (block instanceof Table) warnings.push('Skipped table inside a list item');
        return !(block instanceof Table);
      });
    });
    // An item without text, such as a bare "-", still gets an empty paragraph with its marker.
    // Otherwise its bullet or number would be missing, and later numbers would move up.
    return firstText ? blocks : [itemParagraph([], true), ...blocks];
  });
}

function convertTable({ header, rows }: Tokens.Table, { warnings }: Conversion): Table {
  // The header is measured with the rows, so the widths allow for the names of the columns too.
  const columns = paperColumns([header, ...rows]);
  // No row is split between two pages, and the header row is repeated on each page that the table
  // reaches.
  const row = (cells: Tokens.TableCell[], isHeader: boolean) =>
    new TableRow({
      ...(isHeader && { tableHeader: true }),
      cantSplit: true,
      children: cells.map(({ tokens, align }, index) => {
        const children = convertInline(tokens, isHeader ? { ...BODY, bold: true } : BODY, warnings);
        return new TableCell({
          children: [
            new Paragraph({
              children,
              alignment: align ?? (columns[index]?.isOfAmounts ? 'right' : 'left'),
              // The names of the columns stay with the first row.
              keepNext: isHeader,
            }),
          ],
          ...(isHeader && { shading: shaded('F2F2F2') }),
        });
      }),
    });
  // The shares become whole numbers: a share of 0.25 gives a column of 2250.
  return new Table({
    width: { size: 100, type: 'pct' },
    columnWidths: columns.map(({ share }) => Math.floor(TABLE_WIDTH * share)),
    margins: { left: 80, right: 80 },
    rows: [row(header, true), ...rows.map((cells) => row(cells, false))],
  });
}
