/** Between cells and the texts that the owner types, sees and copies. */
import Papa from 'papaparse';
import { decimalCommaIn, REGION_HAS_DECIMAL_COMMA } from '#shared/decimalComma.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  type Cell,
  cellOfEntry,
  columnLetter,
  getCellDisplayValue,
  isFormulaCell,
  type SheetColumn,
  withoutMidnight,
} from '#shared/spreadsheets/index.ts';

/** Numbers are shown as they are typed: else the owner would read a thousand where he gets one. */
const LOCALE = REGION_HAS_DECIMAL_COMMA ? 'de-DE' : 'en-US';
const plainNumber = (value: number): string =>
  REGION_HAS_DECIMAL_COMMA ? String(value).replace('.', ',') : String(value);
const GROUPED = new Intl.NumberFormat(LOCALE, { maximumFractionDigits: 10 });

/** One for each number of decimals: making it takes longer than drawing a cell. */
const formats = new Map<string, Intl.NumberFormat>();
function withDecimals(value: number, decimals: number, style: 'decimal' | 'percent'): string {
  const key = `${style}${decimals}`;
  const format =
    formats.get(key) ??
    new Intl.NumberFormat(LOCALE, {
      style,
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
    });
  formats.set(key, format);
  return format.format(value);
}

/** Both numbers count from 0. */
export const addressOf = (row: number, col: number): string => `${columnLetter(col)}${row + 1}`;

/** What has to be typed to get this cell. */
export function entryOf(cell: Cell | undefined, type?: SheetColumn['type']): string {
  if (isFormulaCell(cell)) return cell.formula;
  if (type === 'percent' && typeof cell === 'number')
    return `${plainNumber(Number((cell * 100).toPrecision(12)))}%`;
  const text = textOf(getCellDisplayValue(cell));
  return typeof cell === 'string' && text !== '' && cellOfEntry(text) !== text ? `'${text}` : text;
}

/** The cell that a typed text gives in its column. Where shares stand as percentages, 42 means 42%. */
export function cellOfTyped(text: string, type?: SheetColumn['type']): Cell {
  const cell = cellOfEntry(text);
  const isPercentage =
    type === 'percent' && typeof cell === 'number' && Math.abs(cell) >= 1 && !text.includes('%');
  return isPercentage ? Number(`${cell}e-2`) : cell;
}

/** Numbers are grouped only in a column of numbers: elsewhere one may be a year. `decimals`: of money and percentages. */
export function textOf(value: unknown, type?: SheetColumn['type'], decimals = 2): string {
  if (typeof value === 'string') return withoutMidnight(value);
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (typeof value === 'number') {
    return type === 'currency'
      ? withDecimals(value, decimals, 'decimal')
      : type === 'percent'
        ? withDecimals(value, decimals, 'percent')
        : type === 'number'
          ? GROUPED.format(value)
          : plainNumber(value);
  }
  if (Array.isArray(value))
    return value
      .flat()
      .map((one) => textOf(one))
      .join(', ');
  return isRecord(value) ? JSON.stringify(value) : '';
}

export const toClipboardText = (cells: (Cell | undefined)[][]): string =>
  cells
    .map((row) =>
      row
        .map((cell) => textOf(getCellDisplayValue(cell)))
        .map((text) => (/^"|[\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text))
        .join('\t'),
    )
    .join('\n');

/** Tab-separated lines, as spreadsheets put them on the clipboard. */
export function fromClipboardText(text: string): Cell[][] {
  const lines = text.replaceAll(/\r\n?/g, '\n').replace(/\n$/, '');
  const { data, errors } = Papa.parse<string[]>(lines, { delimiter: '\t', newline: '\n' });
  // A quotation mark that is never closed is the cell's own.
  const rows =
    errors.length > 0 || data.length === 0 ? lines.split('\n').map((line) => line.split('\t')) : data;
  // What was copied elsewhere may be written otherwise than here.
  const hasDecimalComma = decimalCommaIn(rows.flat());
  return rows.map((row) => row.map((cell) => cellOfEntry(cell, hasDecimalComma)));
}

const ACTION =
  /^(?:please\s+)?(?:sort|remove|delete|insert|rename|fill|move|filter|clear|clean|split|merge|format|highlight|dedup\w*|add (?:an? |\d+ )?(?:new )?(?:column|row|sheet)s?)\b/i;
const CALCULATION =
  /^=|\b(?:formula|sum|total|add|average|avg|mean|median|max(?:imum)?|min(?:imum)?|largest|smallest|highest|lowest|count|how (?:many|much)|percent(?:age)?|ratio|margin|difference|multiply|divided?|subtract|times|plus|minus|round|v?look ?up|concatenate|calculate|compute|if|days (?:between|since|until))\b|\b[a-z]{1,2}\d+\s*[-+*/:]/i;

/** Whether one formula in one cell can answer it. Anything else is work for the chat. */
export const looksLikeFormulaRequest = (request: string): boolean =>
  !ACTION.test(request) && CALCULATION.test(request);
