/**
 * The content of a workbook that is kept as a file: for each sheet a line "## <name>", then its rows as
 * comma-separated values. The folder's index leaves it out, since it brings the CSV library along.
 */
import Papa from 'papaparse';
import { columnLetter, DEFAULT_COL_WIDTH, type SpreadsheetContent } from './content.ts';

export interface TextSheet {
  name: string;
  /** The first holds the headers. */
  rows: string[][];
}

export function toWorkbookText(sheets: TextSheet[]): string {
  return sheets
    .map(({ name, rows }) => {
      // A cell must not pass for the beginning of a sheet.
      const values = Papa.unparse(rows, { newline: '\n', quotes: (cell) => String(cell).startsWith('## ') });
      return `## ${name}\n${values.replaceAll('\n## ', '\n ## ')}`;
    })
    .join('\n\n');
}

/** A text without any heading is one sheet. Sheets without a name or without values are left out. */
export function parseSheets(text: string, maxRows = 0): TextSheet[] {
  const [whole = '', ...rest] = text.split(/(?:^|\n)## ([^\n]*)/);
  const pieces = rest.length > 0 ? rest : ['Sheet1', whole];
  const sheets: TextSheet[] = [];
  for (let at = 0; at < pieces.length; at += 2) {
    const name = pieces[at]?.trim();
    const values = pieces[at + 1]?.trim();
    if (!name || !values) continue;
    sheets.push({ name, rows: Papa.parse<string[]>(values, { delimiter: ',', preview: maxRows }).data });
  }
  return sheets;
}

/** For editing. Only what reads the same as a number becomes one: "007" stays a text. */
export function sheetsToSpreadsheet(sheets: TextSheet[]): SpreadsheetContent {
  const asCell = (text: string) => (String(Number(text)) === text && Number.isFinite(+text) ? +text : text);
  return {
    activeSheet: 0,
    sheets: sheets.map(({ name, rows }) => ({
      name,
      columns: Array.from(
        { length: rows.reduce((widest, row) => Math.max(widest, row.length), 0) },
        (_, at) => ({
          field: columnLetter(at),
          headerName: rows[0]?.[at] || columnLetter(at),
          width: DEFAULT_COL_WIDTH,
        }),
      ),
      rows: rows
        .slice(1)
        .map((row) => Object.fromEntries(row.map((text, at) => [columnLetter(at), asCell(text)]))),
    })),
  };
}
