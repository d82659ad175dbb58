import { type CellObject, read, SSF, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import {
  columnLetter,
  DEFAULT_COL_WIDTH,
  type FormulaCell,
  type PlainCell,
  serializeSpreadsheetContent,
  type Sheet,
  type SheetRow,
  type SpreadsheetContent,
  spreadsheetToPlaintext,
} from '#shared/spreadsheets/index.ts';
import { moveImportedFormula } from '#shared/spreadsheets/moveImportedFormula.ts';
import { spreadsheetToTextSheets } from '#shared/spreadsheets/renderings.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { toWorkbookText } from '#shared/spreadsheets/workbookText.ts';
import type { Extraction } from '../formats.ts';
import { MAX_WORKBOOK_CELLS } from '../limits.ts';
import { checkedArchive } from '../office/officePackage.ts';
import { Refusal } from '../refusals.ts';

const DAY_MS = 86_400_000;
/** Workbooks count days from here, or, when they come from an old Mac, from four years later. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_ZERO_1904 = Date.UTC(1904, 0, 1);

export const dayZeroOf = (workbook: WorkBook): number =>
  workbook.Workbook?.WBProps?.date1904 ? DAY_ZERO_1904 : DAY_ZERO;

interface Reading {
  dayZero: number;
  cellsLeft: number;
  /** The formulas whose results the workbook shows as dates. */
  dateFormulas: FormulaCell[];
}

export function extractXlsx(bytes: Buffer): Extraction {
  const content = readWorkbook(bytes);
  return { content: serializeSpreadsheetContent(content), indexText: spreadsheetToPlaintext(content) };
}

export const workbookTextOf = (bytes: Buffer): string =>
  toWorkbookText(spreadsheetToTextSheets(readWorkbook(bytes)));

/** A workbook as spreadsheet content. The first row of each sheet becomes its column headers. */
function readWorkbook(bytes: Buffer): SpreadsheetContent {
  // Without stubs a formula that has no stored result would vanish.
  const workbook = read(checkedArchive(bytes), {
    sheetStubs: true,
    cellNF: true,
    cellText: false,
    cellHTML: false,
  });
  if (workbook.SheetNames.length === 0) throw new Refusal('damaged');
  const reading: Reading = {
    dayZero: dayZeroOf(workbook),
    cellsLeft: MAX_WORKBOOK_CELLS,
    dateFormulas: [],
  };
  const sheets = workbook.SheetNames.map((name, index) => {
    const worksheet = workbook.Sheets[name];
    // The reader passes over a sheet that it cannot read.
    if (!worksheet) throw new Refusal('damaged');
    return { name, ...readSheet(worksheet, definedNames(workbook, index), reading) };
  });

  const content = { sheets, activeSheet: 0 };
  try {
    new TavrinFormulaEngine(content).evaluateImported();
  } catch {
    // The results that the workbook had stored stay.
  }
  for (const cell of reading.dateFormulas) {
    if (typeof cell.value === 'number') cell.value = asDate(cell.value, DAY_ZERO);
  }
  return content;
}

/** A sheet's own names hide those of the workbook. */
function definedNames(workbook: WorkBook, sheetIndex: number): Map<string, string> {
  const names = workbook.Workbook?.Names ?? [];
  const visible = [undefined, sheetIndex].flatMap((scope) => names.filter((name) => name.Sheet === scope));
  return new Map(visible.map(({ Name, Ref }) => [Name.toLowerCase(), Ref]));
}

function readSheet(worksheet: WorkSheet, names: Map<string, string>, reading: Reading): Omit<Sheet, 'name'> {
  // The cells decide on the size, not the range that a sheet declares: mere formatting makes that a million rows.
  const cells = Object.keys(worksheet)
    .filter((address) => !address.startsWith('!'))
    .map((address) => ({ at: utils.decode_cell(address), cell: worksheet[address] as CellObject }))
    .filter(({ cell }) => cell.f || (cell.t !== 'z' && cell.v !== undefined && cell.v !== ''));
  const width = cells.reduce((most, { at }) => Math.max(most, at.c + 1), 0);
  const height = cells.reduce((most, { at }) => Math.max(most, at.r + 1), 0);
  reading.cellsLeft -= width * height;
  if (reading.cellsLeft < 0) throw new Refusal('too_large');

  const columns = Array.from({ length: width }, (_, index) => {
    const field = columnLetter(index);
    return { field, headerName: field, width: DEFAULT_COL_WIDTH };
  });
  const rows = Array.from({ length: height - 1 }, (): SheetRow => ({}));
  for (const { at, cell } of cells) {
    const column = columns[at.c];
    if (!column) continue;
    const row = rows[at.r - 1];
    const value = valueOf(cell, reading.dayZero);
    if (!row) {
      if (String(value ?? '').trim()) column.headerName = String(value);
    } else if (cell.f) {
      const formula = { formula: moveImportedFormula(`=${cell.f}`, names), value };
      if (showsDate(cell)) reading.dateFormulas.push(formula);
      row[column.field] = formula;
    } else {
      row[column.field] = value;
    }
  }
  return { columns, rows };
}

export function valueOf(cell: CellObject, dayZero: number): PlainCell {
  const { t: type, v: value } = cell;
  if (type === 'z' || value === undefined) return null;
  if (type === 'e') return utils.format_cell(cell);
  if (value instanceof Date) return value.toISOString();
  return typeof value === 'number' && showsDate(cell) ? asDate(value, dayZero) : value;
}

const dateFormats = new Map<string, boolean>();

/** Also a time of day, but not elapsed time such as "[h]:mm", which stays a number of days. */
function showsDate({ z }: CellObject): boolean {
  const format = String(z ?? 'General');
  const isDate = dateFormats.get(format) ?? (SSF.is_date(format) && !/\[(?:h+|m+|s+)\]/i.test(format));
  dateFormats.set(format, isDate);
  return isDate;
}

/** The wall clock as UTC, whatever the machine's zone. A number that is no date stays as it is. */
const asDate = (days: number, dayZero: number): string | number =>
  new Date(dayZero + Math.round(days * DAY_MS)).toJSON() ?? days;
