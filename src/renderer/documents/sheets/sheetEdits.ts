/** Changes to a workbook, in place. Rows and columns count from 0. */
import { cellOf, sheetsOf } from '#shared/spreadsheets/content.ts';
import {
  type Cell,
  columnLetter,
  createEmptySpreadsheet,
  DEFAULT_COL_WIDTH,
  isSourcedClaimCell,
  parseSpreadsheetContent,
  type Sheet,
  type SpreadsheetContent,
} from '#shared/spreadsheets/index.ts';
import {
  dropReferencesTo,
  followShift,
  isLetterField,
  lettersByPlace,
  rewriteFormulas,
} from '#shared/spreadsheets/moveReferences.ts';

/** Every column can then be named by the letter of its place, which is the one that the editor shows. */
export function readWorkbook(text: string): SpreadsheetContent {
  const stored = parseSpreadsheetContent(text);
  const sheets = sheetsOf(stored).map((sheet, at) => ({ ...stored.sheets[at], ...sheet }));
  rewriteFormulas(sheets, lettersByPlace(sheets));
  for (const sheet of sheets) reletter(sheet);
  return { ...stored, sheets, activeSheet: sheets[stored.activeSheet] ? stored.activeSheet : 0 };
}

export function cellIn(sheet: Sheet, row: number, col: number): Cell | undefined {
  const [record, column] = [sheet.rows[row], sheet.columns[col]];
  return record && column && cellOf(record, column);
}

/** The sheet grows to hold the cell. */
export function putCell(sheet: Sheet, row: number, col: number, cell: Cell): void {
  if (cell === null && cellIn(sheet, row, col) === undefined) return;
  while (sheet.columns.length <= col) sheet.columns.push(newColumn(sheet.columns.length));
  while (sheet.rows.length <= row) sheet.rows.push({});
  const field = sheet.columns[col]?.field ?? '';
  const { [field]: _old, ...others } = sheet.rows[row] ?? {};
  sheet.rows[row] = cell === null ? others : { ...sheet.rows[row], [field]: cell };
}

/** False for a sourced cell, which goes only by being unbound. */
export function writeCell(sheet: Sheet, row: number, col: number, cell: Cell): boolean {
  if (isSourcedClaimCell(cellIn(sheet, row, col))) return false;
  putCell(sheet, row, col, cell);
  return true;
}

function newColumn(at: number) {
  return { field: columnLetter(at), headerName: columnLetter(at), width: DEFAULT_COL_WIDTH };
}

/** A field that is a letter would draw references away from the column that stands at that letter. */
function reletter(sheet: Sheet): void {
  const renamed = new Map<string, string>();
  sheet.columns.forEach((column, at) => {
    if (!isLetterField(column.field) || column.field === columnLetter(at)) return;
    renamed.set(column.field, columnLetter(at));
    column.field = columnLetter(at);
  });
  if (renamed.size === 0) return;
  const taken = new Set(renamed.values());
  sheet.rows = sheet.rows.map((row) =>
    Object.fromEntries(
      Object.entries(row)
        .filter(([field]) => renamed.has(field) || !taken.has(field))
        .map(([field, cell]) => [renamed.get(field) ?? field, cell]),
    ),
  );
}

export function insertRows(sheets: Sheet[], sheet: Sheet, at: number, count: number): void {
  sheet.rows = [
    ...sheet.rows.slice(0, at),
    ...Array.from({ length: count }, () => ({})),
    ...sheet.rows.slice(at),
  ];
  followShift(sheets, sheet, 'row', at + 1, count);
}

/** Puts `count` columns in before the one at `at`, or, below zero, takes that many out. */
export function shiftColumns(sheets: Sheet[], sheet: Sheet, at: number, count: number): void {
  const unnamed = new Set(
    sheet.columns.filter(({ headerName }, place) => headerName === columnLetter(place)),
  );
  // Their letters still belong to others; `reletter` goes by place.
  const added = Array.from({ length: Math.max(count, 0) }, (_, n) => newColumn(sheet.columns.length + n));
  for (const { field } of sheet.columns.splice(at, Math.max(-count, 0), ...added)) {
    for (const row of sheet.rows) delete row[field];
  }
  sheet.columns.forEach((column, place) => {
    if (unnamed.has(column) || added.includes(column)) column.headerName = columnLetter(place);
  });
  reletter(sheet);
  followShift(sheets, sheet, 'col', at + 1, count);
}

export function addSheet(content: SpreadsheetContent): void {
  const { sheets } = content;
  let number = sheets.length + 1;
  while (sheets.some(({ name }) => name === `Sheet${number}`)) number++;
  content.activeSheet = sheets.length;
  sheets.push(...createEmptySpreadsheet().sheets.map((sheet) => ({ ...sheet, name: `Sheet${number}` })));
}

export function removeActiveSheet(content: SpreadsheetContent): void {
  const [gone] = content.sheets.splice(content.activeSheet, 1);
  content.activeSheet = Math.max(0, content.activeSheet - 1);
  if (gone && !content.sheets.some(({ name }) => name === gone.name))
    dropReferencesTo(content.sheets, gone.name);
}
