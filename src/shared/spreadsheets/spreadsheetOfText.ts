/** Brings large libraries with it: load it on first use. */
import { decimalCommaIn, withDecimalPoint } from '../decimalComma.ts';
import { isTableLine, isTableSeparator, tableCells } from '../documents/tableLines.ts';
import { cellOfEntry } from './cellOfEntry.ts';
import type { SheetRow, SpreadsheetContent } from './content.ts';
import { typeColumnsByFormulas } from './engine/unitOf.ts';
import { moveImportedFormula } from './moveImportedFormula.ts';
import { TavrinFormulaEngine } from './TavrinFormulaEngine.ts';
import { parseSheets, sheetsToSpreadsheet, type TextSheet } from './workbookText.ts';

const WIDEST = 320;

/** It leaves room for the column's letter before the text. */
export const widthFor = (header: string): number => 50 + header.length * 8;
const widthForCell = (text: string): number => (text.startsWith('=') ? 0 : 24 + text.length * 8);

/**
 * The spreadsheet that a text of markdown tables or comma-separated values describes. Whoever wrote its formulas
 * counted the header line as row 1.
 */
export function spreadsheetOfText(text: string): SpreadsheetContent {
  const plain = text.replaceAll(/^```.*\n?/gm, '');
  const tables = tablesOf(plain);
  const content = sheetsToSpreadsheet(withDecimalPoints(tables.length > 0 ? tables : parseSheets(plain)));
  for (const { columns, rows } of content.sheets) {
    // A note below the table runs on over the empty cells beside it.
    const isNote = (row: SheetRow) => columns.length > 1 && Object.values(row).filter(Boolean).length === 1;
    const records = rows.filter((row) => !isNote(row));
    for (const column of columns) {
      const textsOf = (some: SheetRow[]) =>
        some.map((row) => row[column.field]).filter((cell) => typeof cell === 'string');
      const texts = textsOf(rows);
      if (texts.some((cell) => /^-?\$\d/.test(cell))) column.type = 'currency';
      else if (texts.some((cell) => /^-?[\d.]+%$/.test(cell))) column.type = 'percent';
      const widths = [column.width, widthFor(column.headerName), ...textsOf(records).map(widthForCell)];
      column.width = Math.min(
        widths.reduce((most, width) => Math.max(most, width)),
        WIDEST,
      );
    }
    for (const row of rows) {
      for (const [field, cell] of Object.entries(row)) {
        if (typeof cell !== 'string') continue;
        row[field] = cellOfEntry(cell.startsWith('=') ? moveImportedFormula(cell) : cell, false);
      }
    }
  }
  typeColumnsByFormulas(content.sheets);
  return new TavrinFormulaEngine(content).evaluateAll();
}

/** Whoever answers in the owner's language may write its numbers, too. */
const withDecimalPoints = (sheets: TextSheet[]): TextSheet[] =>
  decimalCommaIn(sheets.flatMap(({ rows }) => rows.flat()))
    ? sheets.map(({ name, rows }) => ({ name, rows: rows.map((row) => row.map(withDecimalPoint)) }))
    : sheets;

/** Each table is a sheet under the heading above it. Other lines stand below the table that they are next to. */
function tablesOf(text: string): TextSheet[] {
  const tables: (TextSheet & { notes: string[] })[] = [];
  const before: string[] = [];
  let heading = '';
  let isInTable = false;
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const wasInTable = isInTable;
    isInTable = isTableLine(line);
    if (isInTable) {
      if (!wasInTable) {
        const isFree = heading !== '' && tables.every(({ name }) => name !== heading);
        tables.push({ name: isFree ? heading : `Sheet${tables.length + 1}`, rows: [], notes: [] });
      }
      if (!isTableSeparator(line)) tables.at(-1)?.rows.push(tableCells(line).map(withoutBold));
    } else if (line.startsWith('#')) heading = withoutBold(line.replace(/^#+\s*/, ''));
    else if (line) (tables.at(-1)?.notes ?? before).push(line);
  }
  tables[0]?.notes.unshift(...before);
  return tables.map(({ name, rows, notes }) => ({
    name,
    rows: notes.length > 0 ? [...rows, [], ...notes.map((note) => [withoutBold(note)])] : rows,
  }));
}

const withoutBold = (text: string): string => text.replaceAll('**', '');
