/*
 * Turns a Word file into Markdown by way of HTML: mammoth writes the HTML, and toMarkdown converts
 * that in pieces and joins the results with blank lines. Tables go their own way. The converter
 * finishes inner elements before outer ones, so the rule for a cell stores its text and returns
 * nothing, and the rule for the table then picks the stored texts up and sets them on a grid.
 */
import mammoth from 'mammoth';
import { asTableCell, createMarkdownConverter } from '#shared/documents/htmlToMarkdown.ts';
import type { Extraction } from '../formats.ts';
import { checkedArchive } from '../office/officePackage.ts';
import { settleLists } from '../word/settleLists.ts';
import { withListNumbers } from '../word/withListNumbers.ts';

/** The most that Word lets a table have. */
const MAX_COLUMNS = 63;

export async function extractDocx(bytes: Buffer): Promise<Extraction> {
  const input = { buffer: checkedArchive(bytes, undefined, withListNumbers) };
  const html = await mammoth.convertToHtml(input, {
    convertImage: mammoth.images.imgElement(() => Promise.resolve({ src: '' })),
    includeEmbeddedStyleMap: false,
    transformDocument: settleLists,
  });
  return { content: toMarkdown(html.value) };
}

function toMarkdown(html: string): string {
  const cellTexts = new WeakMap<Node, string>();
  const converter = createMarkdownConverter()
    .remove(['script', 'style'])
    .addRule('struck', { filter: ['s', 'del'], replacement: (content) => `~~${content}~~` })
    .addRule('numbered', {
      filter: ({ nodeName, parentNode }) => nodeName === 'LI' && parentNode?.nodeName === 'OL',
      // Its text begins with the number that Word shows.
      replacement: (content, item) =>
        `${item.previousSibling ? '\n' : ''}${content
          .trim()
          .replace(/^(\d+)\\?\./, '$1.')
          .replaceAll(/\n(?!\n|$)/g, '\n    ')}`,
    })
    .addRule('cell', {
      filter: ['td', 'th'],
      replacement(content, cell) {
        cellTexts.set(cell, asTableCell(content));
        return '';
      },
    })
    .addRule('table', {
      filter: 'table',
      replacement: (_content, table) => `\n\n${markdownTable(gridOf(table, cellTexts))}\n\n`,
    });
  return Array.from(inPieces(html), (piece) => converter.turndown(piece))
    .filter(Boolean)
    .join('\n\n');
}

/** The converter's time grows with the square of a text's length, so it gets a few outer elements at a time. */
function* inPieces(html: string): Generator<string> {
  const pieceLength = 20_000;
  let depth = 0;
  let start = 0;
  for (const { 0: tag, index } of html.matchAll(/<[^>]*>/g)) {
    if (!tag.endsWith('/>')) depth += tag.startsWith('</') ? -1 : 1;
    const end = index + tag.length;
    // A cut needs depth 0 and at least 20,000 characters, so no element is split; one long table
    // stays a single piece.
    if (depth > 0 || end - start < pieceLength) continue;
    yield html.slice(start, end);
    start = end;
  }
  // What is left may be an empty string, which the filter in toMarkdown drops.
  yield html.slice(start);
}

/** A merged cell leaves empty ones in the places that it covers, so that each value stays under its heading. */
function gridOf(table: HTMLElement, cellTexts: WeakMap<Node, string>): string[][] {
  const rows = Array.from(table.children).flatMap((child) =>
    child.localName === 'tr' ? [child] : Array.from(child.children),
  );
  const grid = rows.map((): string[] => []);
  rows.forEach((row, rowIndex) => {
    let column = 0;
    for (const cell of Array.from(row.children)) {
      // Places that a cell from above covers already hold an empty string, not undefined. Under a
      // first cell with a rowspan of 2, the next row's first cell thus lands in column 1.
      while (grid[rowIndex]?.[column] !== undefined) column++;
      // A span that is missing, zero or no number counts as 1.
      const span = (name: string) => Math.max(1, Number(cell.getAttribute(name)) || 1);
      const width = Math.min(span('colspan'), MAX_COLUMNS);
      // These lines are the grid's own arrays, so writing to them fills later rows too; slice ends
      // a rowspan at the table's last row.
      grid.slice(rowIndex, rowIndex + span('rowspan')).forEach((line, down) => {
        for (let across = 0; across < width; across++) {
          line[column + across] = down + across === 0 ? (cellTexts.get(cell) ?? '') : '';
        }
      });
    }
  });
  return grid;
}

/** The first row is the header: few Word tables mark one. */
function markdownTable(grid: string[][]): string {
  const width = grid.reduce((widest, row) => Math.max(widest, row.length), 0);
  const line = (cells: string[]) =>
    `| ${Array.from({ length: width }, (_, i) => cells[i] ?? '').join(' | ')} |`;
  const [header = [], ...body] = grid;
  return [header, Array<string>(width).fill('---'), ...body].map(line).join('\n');
}
