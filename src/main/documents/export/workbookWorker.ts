/** The thread in which spreadsheet content becomes an Excel file. */
import { parentPort, workerData } from 'node:worker_threads';
import writeXlsxFile, { type CellObject } from 'write-excel-file/node';
import { escapeHtml } from '#shared/escapeHtml.ts';
import {
  type Cell,
  cellOf,
  columnLetter,
  DEFAULT_COL_WIDTH,
  getCellDisplayValue,
  HIDDEN_ROW,
  isFormulaCell,
  type SheetColumn,
  sheetsOf,
  type SpreadsheetContent,
} from '#shared/spreadsheets/content.ts';
import { isStoredDate, serialOfStoredDate } from '#shared/spreadsheets/engine/cellValues.ts';
import { cellAt } from '#shared/spreadsheets/engine/Workbook.ts';
import { shownDecimals } from '#shared/spreadsheets/shownDecimals.ts';
import {
  exportedFormula,
  namesMissingThings,
  type PlacedSheet,
  placeSheets,
  reachesOutside,
} from './workbookFormulas.ts';

const PX_PER_CHARACTER = 7;
/** Between the margins of an upright page, A4 or Letter. */
const PAGE_PX = 670;
const MAX_CELL_CHARS = 32_767;
/** Excel counts the days before March 1900 differently, and none before that year. */
const FIRST_DATE = 61;

/** As the editor shows them. */
function formatOf(sheet: PlacedSheet, column: SheetColumn): string | undefined {
  if (column.type !== 'currency' && column.type !== 'percent') return undefined;
  const decimals = shownDecimals(sheet, column);
  const fraction = decimals > 0 ? `.${'0'.repeat(decimals)}` : '';
  return column.type === 'percent' ? `0${fraction}%` : `$#,##0${fraction}`;
}

type Written = { value: string | number | boolean; format?: string };

/** Excel refuses a file with a control character or an overlong text in it. */
const cellText = (text: string) =>
  text
    .replaceAll(/(?![\t\n\r])[\p{Cc}\uFFFE\uFFFF]/gu, '')
    .slice(0, MAX_CELL_CHARS)
    .toWellFormed();

function writtenValue(cell: Cell | undefined, format?: string): Written | null {
  const shown = getCellDisplayValue(cell);
  const value = isFormulaCell(cell) && Array.isArray(shown) ? (shown[0]?.[0] ?? null) : shown;
  if (value === null || value === '') return null;
  if (typeof value === 'boolean') return { value };
  if (typeof value === 'number') {
    return { value, ...(format && { format }) };
  }
  const days = isStoredDate(value) ? serialOfStoredDate(value) : 0;
  if (days >= FIRST_DATE)
    return { value: days, format: Number.isInteger(days) ? 'yyyy-mm-dd' : 'yyyy-mm-dd hh:mm' };
  return { value: cellText(typeof value === 'string' ? value : JSON.stringify(value)) };
}

let hasOutwardFormulas = false;

function layOut(sheet: PlacedSheet, sheets: PlacedSheet[]) {
  const { columns, hasHeader } = sheet;
  const results = new Map<string, Written['value']>();
  const header = columns.map(
    // As formulas read it: a year is a number, and a column that is called by its letter has no header.
    (column, at): CellObject => ({
      ...writtenValue(cellAt(sheet, 0, at + 1)),
      fontWeight: 'bold',
      // Above its numbers.
      ...(sheet.rows.some((row) => typeof getCellDisplayValue(cellOf(row, column)) === 'number') && {
        align: 'right' as const,
      }),
    }),
  );
  const formats = columns.map((column) => formatOf(sheet, column));
  const rows = sheet.rows.map((row, down) =>
    columns.map((column, across): CellObject | null => {
      const cell = cellOf(row, column);
      const written = writtenValue(cell, formats[across]);
      if (!isFormulaCell(cell)) return written;
      // Its last known result is right; in this file the formula would fail, or add up other cells.
      if (cell.isFrozen && namesMissingThings(cell.formula, sheet, sheets)) return written;
      // A formula that cannot be read would make Excel call the whole file damaged.
      if (cell.error === '#ERROR!') return { value: cellText(cell.formula) };
      const formula = cellText(exportedFormula(cell.formula, sheet, sheets));
      if (reachesOutside(formula, sheets)) {
        hasOutwardFormulas = true;
        return { value: cellText(cell.formula) };
      }
      if (written && !cell.error)
        results.set(`${columnLetter(across)}${down + (hasHeader ? 2 : 1)}`, written.value);
      return { ...written, type: 'Formula', value: formula };
    }),
  );
  const filled = rows.slice(0, rows.findLastIndex((row) => row.some(Boolean)) + 1);
  const data = hasHeader ? [header, ...filled] : filled;
  const widths = columns.map(({ width }) => Number(width) || DEFAULT_COL_WIDTH);
  const orientation = widths.reduce((sum, width) => sum + width, 0) > PAGE_PX ? 'landscape' : 'portrait';
  const hidden = new Set([
    ...columns.flatMap(({ isHidden }, at) => (isHidden ? [`<col min="${at + 1}"`] : [])),
    ...sheet.rows.flatMap((row, at) =>
      row[HIDDEN_ROW] === true ? [`<row r="${at + (hasHeader ? 2 : 1)}"`] : [],
    ),
  ]);
  const filter = `<autoFilter ref="A1:${columnLetter(Math.max(0, columns.length - 1))}${data.length}"/>`;

  return {
    written: {
      sheet: sheet.title,
      data,
      columns: widths.map((width) => ({ width: width / PX_PER_CHARACTER })),
      ...(hasHeader && { stickyRowsCount: 1 }),
    },
    /**
     * The writer knows no filters, nothing hidden, no pages as wide as the table, and no results of formulas, without which a preview
     * shows empty cells.
     */
    finish: (xml: string) =>
      xml
        .replace(/<worksheet[^>]*>/, '$&<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>')
        .replaceAll(/<(?:col min|row r)="\d+"/g, (tag) => (hidden.has(tag) ? `${tag} hidden="1"` : tag))
        .replace('</sheetData>', hasHeader ? `$&${filter}` : '$&')
        .replace('</worksheet>', `<pageSetup orientation="${orientation}" fitToHeight="0"/>$&`)
        .replaceAll(
          /<c r="(\w+)"([^>]*)>(<f>[^<]*<\/f>)/g,
          (whole, address: string, rest: string, formula: string) => {
            const result = results.get(address);
            if (result === undefined) return whole;
            const kind =
              typeof result === 'string' ? ' t="str"' : typeof result === 'boolean' ? ' t="b"' : '';
            const text = typeof result === 'string' ? escapeHtml(result) : Number(result);
            return `<c r="${address}"${rest}${kind}>${formula}<v>${text}</v>`;
          },
        ),
  };
}

/** One sheet at least must be seen, and it must be the open one. */
function hideSheets(xml: string): string {
  const open = sheets.findIndex(({ isHidden }) => !isHidden);
  if (open < 0) return xml;
  return xml
    .replace('<workbookView', `$& firstSheet="${open}" activeTab="${open}"`)
    .replaceAll(/<sheet [^>]*sheetId="(\d+)"/g, (tag, id) =>
      sheets[Number(id) - 1]?.isHidden ? `${tag} state="hidden"` : tag,
    );
}

const sheets = placeSheets(sheetsOf(workerData as SpreadsheetContent));
const laidOut = sheets.map((sheet) => layOut(sheet, sheets));
const bytes = await writeXlsxFile(
  laidOut.map(({ written }) => written),
  {
    fontFamily: 'Arial',
    fontSize: 10,
    features: [
      {
        files: {
          transform: {
            'xl/workbook.xml': { transform: hideSheets },
            'xl/worksheets/sheet{id}.xml': {
              transform: (xml, _, { sheetIndex }) => laidOut[sheetIndex]?.finish(xml) ?? xml,
            },
          },
        },
      },
    ],
  },
).toBuffer();
parentPort?.postMessage({ bytes, sheetNames: sheets.map(({ title }) => title), hasOutwardFormulas });
