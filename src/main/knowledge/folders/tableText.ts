import { parse } from 'node:path';
import Papa from 'papaparse';
import { extractText } from '#main/files/index.ts';
import { decodeText } from '#shared/decodeText.ts';
import {
  columnLetter,
  DEFAULT_COL_WIDTH,
  parseSpreadsheetForEditing,
  type SpreadsheetContent,
  spreadsheetToMarkdownTable,
} from '#shared/spreadsheets/index.ts';

/** What is longer is for queries. So many rows say what a table is about, and a short one is there whole. */
const MAX_ROWS = 200;

/** A table file as a markdown table for each of its sheets, and a line that counts the rows left out. */
export async function tableText(file: string, ext: string, bytes: Uint8Array): Promise<string> {
  const content =
    ext === 'xlsx'
      ? parseSpreadsheetForEditing((await extractText(file, ext)).content)
      : sheetOf(decodeText(bytes), parse(file).name);
  const hasCells = content?.sheets.some(({ columns }) => columns.length > 0);
  return content && hasCells ? spreadsheetToMarkdownTable(content, MAX_ROWS) : '';
}

/** The delimiter is told by the text itself: what is called CSV is separated by semicolons in half of the world. */
function sheetOf(text: string, name: string): SpreadsheetContent {
  const [headings = [], ...lines] = Papa.parse<string[]>(text.trim(), { skipEmptyLines: 'greedy' }).data;
  const width = Math.max(headings.length, ...lines.slice(0, MAX_ROWS).map((line) => line.length));
  const columns = Array.from({ length: text.trim() ? width : 0 }, (_, index) => {
    const field = columnLetter(index);
    return { field, headerName: headings[index]?.trim() || field, width: DEFAULT_COL_WIDTH };
  });
  const rows = lines.map((line) =>
    Object.fromEntries(columns.map(({ field }, at) => [field, line[at] ?? ''])),
  );
  return { sheets: [{ name, columns, rows }], activeSheet: 0 };
}
