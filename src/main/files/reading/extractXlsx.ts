import { type CellObject, read, SSF, utils, type WorkBook, type WorkSheet } from '@e965/xlsx';
import { headerIndex } from '#shared/documents/headerIndex.ts';
import { parseReference } from '#shared/spreadsheets/engine/references.ts';
import {
  columnLetter,
  DEFAULT_COL_WIDTH,
  type FormulaCell,
  getCellDisplayValue,
  HIDDEN_ROW,
  type PlainCell,
  serializeSpreadsheetContent,
  type Sheet,
  type SheetColumn,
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
import { type HiddenParts, hiddenParts } from './hiddenParts.ts';
import { showsDollars, showsPercentage, workbookLosses } from './workbookLosses.ts';
import {
  isFilled,
  isModule,
  readTables,
  withPlainReferences,
  type WorkbookLayout,
} from './workbookTables.ts';

const DAY_MS = 86_400_000;
/** Workbooks count days from here, or, when they come from an old Mac, from four years later. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_ZERO_1904 = Date.UTC(1904, 0, 1);

export const dayZeroOf = (workbook: WorkBook): number =>
  workbook.Workbook?.WBProps?.date1904 ? DAY_ZERO_1904 : DAY_ZERO;

interface Reading {
  dayZero: number;
  cellsLeft: number;
  layout: WorkbookLayout;
  hidden: ReadonlyMap<string, HiddenParts>;
  /** The sheets whose first row became their header line. */
  withHeader: ReadonlySet<string>;
  /** The formulas whose results the workbook shows as dates. */
  dateFormulas: FormulaCell[];
  /** Where the workbook shows a percentage. */
  percentages: { row: SheetRow; field: string }[];
}

export function extractXlsx(bytes: Buffer): Extraction {
  const workbook = openWorkbook(bytes);
  const content = readWorkbook(bytes, workbook);
  return {
    content: serializeSpreadsheetContent(content),
    indexText: spreadsheetToPlaintext(content),
    leftOut: workbookLosses(bytes, workbook, content),
  };
}

export const workbookTextOf = (bytes: Buffer): string =>
  toWorkbookText(spreadsheetToTextSheets(readWorkbook(bytes, openWorkbook(bytes), true)));

function openWorkbook(bytes: Buffer): WorkBook {
  // Without stubs a formula that has no stored result would vanish.
  const workbook = read(checkedArchive(bytes), {
    sheetStubs: true,
    cellNF: true,
    cellText: false,
    cellHTML: false,
  });
  if (workbook.SheetNames.length === 0) throw new Refusal('damaged');
  return workbook;
}

/**
 * A workbook as spreadsheet content. The first row of each sheet becomes its column headers, unless it is empty, a title
 * above the table, or calculates: a header is a fixed text.
 */
function readWorkbook(bytes: Buffer, workbook: WorkBook, isForReading = false): SpreadsheetContent {
  const reading: Reading = {
    dayZero: dayZeroOf(workbook),
    cellsLeft: MAX_WORKBOOK_CELLS,
    layout: { sheetNames: workbook.SheetNames, tables: readTables(bytes, workbook.Sheets) },
    hidden: hiddenParts(bytes),
    withHeader: new Set(workbook.SheetNames.filter((name) => hasHeaderRow(workbook.Sheets[name]))),
    dateFormulas: [],
    percentages: [],
  };
  const sheets = workbook.SheetNames.flatMap((name, index) => {
    const worksheet = workbook.Sheets[name];
    // The reader passes over a sheet that it cannot read.
    if (!worksheet && isModule(bytes, name)) return [];
    if (!worksheet) throw new Refusal('damaged');
    return { name, ...readSheet(name, worksheet, definedNames(workbook, index, reading.layout), reading) };
  });

  const content = {
    sheets,
    activeSheet: Math.max(
      0,
      sheets.findIndex(({ isHidden }) => !isHidden),
    ),
  };
  try {
    new TavrinFormulaEngine(content).evaluateImported();
  } catch {
    // The results that the workbook had stored stay.
  }
  for (const cell of reading.dateFormulas) {
    if (typeof cell.value === 'number') cell.value = asDate(cell.value, DAY_ZERO);
  }
  for (const { row, field } of isForReading ? reading.percentages : []) {
    const share = getCellDisplayValue(row[field]);
    if (typeof share === 'number') row[field] = `${Number((share * 100).toFixed(2))}%`;
  }
  return content;
}

/** A sheet's own names hide those of the workbook. */
function definedNames(workbook: WorkBook, sheetIndex: number, layout: WorkbookLayout): Map<string, string> {
  const names = workbook.Workbook?.Names ?? [];
  const visible = [undefined, sheetIndex].flatMap((scope) => names.filter((name) => name.Sheet === scope));
  return new Map(
    visible.map(({ Name, Ref }) => [Name.toLowerCase(), withPlainReferences(Ref, null, layout)]),
  );
}

function hasHeaderRow(worksheet: WorkSheet | undefined): boolean {
  const filled: number[] = [];
  for (const [address, cell] of Object.entries(worksheet ?? {})) {
    if (address.startsWith('!') || !isFilled(cell as CellObject)) continue;
    const { r: row } = utils.decode_cell(address);
    if (row === 0 && (cell as CellObject).f) return false;
    filled[row] = (filled[row] ?? 0) + 1;
  }
  return filled[0] !== undefined && headerIndex(Array.from(filled, (count) => count ?? 0)) === 0;
}

function readSheet(
  name: string,
  worksheet: WorkSheet,
  names: Map<string, string>,
  reading: Reading,
): Omit<Sheet, 'name'> {
  // The cells decide on the size, not the range that a sheet declares: mere formatting makes that a million rows.
  const cells = Object.keys(worksheet)
    .filter((address) => !address.startsWith('!'))
    .map((address) => ({ at: utils.decode_cell(address), cell: worksheet[address] as CellObject }))
    .filter(({ cell }) => isFilled(cell));
  const width = cells.reduce((most, { at }) => Math.max(most, at.c + 1), 0);
  const height = cells.reduce((most, { at }) => Math.max(most, at.r + 1), 0);
  reading.cellsLeft -= width * height;
  if (reading.cellsLeft < 0) throw new Refusal('too_large');

  const hidden = reading.hidden.get(name);
  const columns = Array.from({ length: width }, (_, index): SheetColumn => {
    const field = columnLetter(index);
    const isHidden = hidden?.columns.has(index) && { isHidden: true as const };
    return { field, headerName: field, width: DEFAULT_COL_WIDTH, ...isHidden };
  });
  const headerRows = reading.withHeader.has(name) ? 1 : 0;
  const hasHeader = (sheet: string) => reading.withHeader.has(sheet || name);
  const rows = Array.from({ length: height - headerRows }, (_, index): SheetRow =>
    hidden?.rows.has(index + headerRows) ? { [HIDDEN_ROW]: true } : {},
  );
  for (const { at, cell } of cells) {
    const column = columns[at.c];
    if (!column) continue;
    const row = rows[at.r - headerRows];
    const value = valueOf(cell, reading.dayZero);
    if (row && cell.t === 'n' && showsPercentage(cell.z))
      reading.percentages.push({ row, field: column.field });
    if (!row) {
      if (String(value ?? '').trim()) column.headerName = String(value);
    } else if (cell.f) {
      const place = { sheet: name, row: at.r + 1, col: at.c + 1 };
      const plain = withPlainReferences(cell.f, place, reading.layout);
      const moved = moveImportedFormula(`=${plain}`, names, hasHeader);
      const formula = { formula: withSeenSubtotals(moved, name, reading), value };
      if (showsDate(cell)) reading.dateFormulas.push(formula);
      row[column.field] = formula;
    } else {
      row[column.field] = value;
    }
  }
  const numbers = Map.groupBy(
    cells.filter(({ at, cell }) => at.r >= headerRows && cell.t === 'n'),
    ({ at }) => at.c,
  );
  for (const [at, column] of columns.entries()) {
    const formats = numbers.get(at)?.map(({ cell }) => cell.z) ?? [];
    if (formats.length === 0) continue;
    if (formats.every(showsDollars)) column.type = 'currency';
    else if (formats.every(showsPercentage)) column.type = 'percent';
  }
  return { columns, rows, ...(hidden?.isSheet && { isHidden: true }) };
}

const SUBTOTAL = /\bSUBTOTAL\(\s*(\d\d?)\s*,\s*((?:'(?:[^']|'')+'!)?[^\s(),]+)/gi;

/**
 * There is no filter here, only rows that are hidden. From 101 on, SUBTOTAL leaves these out too: right for a sheet that
 * is filtered, and wrong for one whose rows were hidden by hand.
 */
const withSeenSubtotals = (formula: string, ownSheet: string, { hidden }: Reading): string =>
  formula.replaceAll(SUBTOTAL, (call, kind: string, range: string) => {
    const sheet = parseReference(range, ownSheet)?.sheet ?? ownSheet;
    return hidden.get(sheet)?.isFiltered ? call.replace(kind, String(100 + Number(kind))) : call;
  });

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
