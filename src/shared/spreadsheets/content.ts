/** What a document of type "spreadsheet" stores. */
import { isRecord } from '../isRecord.ts';

export const DEFAULT_COL_COUNT = 10;
export const DEFAULT_ROW_COUNT = 50;
export const DEFAULT_COL_WIDTH = 120;

/** A date is its ISO 8601 text. */
export type PlainCell = string | number | boolean | null;

export interface FormulaCell {
  /** Begins with "=". */
  formula: string;
  /** Of the last evaluation; a formula that gives a range has a list of rows. */
  value: PlainCell | PlainCell[][];
  error?: string;
  /** The formula cannot be computed here: `value` is what the imported workbook had stored. */
  isFrozen?: true;
  /** The frozen cell from which `value` comes, in part at least: "B4". */
  restsOn?: string;
}

export interface SourcedClaimCell {
  sourcedClaimId: string;
  cachedValue: PlainCell;
}

export type Cell = PlainCell | FormulaCell | SourcedClaimCell;

/** Stands in a row that its workbook hides, beside the cells. No column is called so. */
export const HIDDEN_ROW = '#hidden';

/** The cells of a row by their columns' `field`. */
export type SheetRow = Record<string, Cell | undefined>;

export interface SheetColumn {
  field: string;
  headerName: string;
  width: number;
  /** Says how values are shown: 42% is still the number 0.42. */
  type?: 'text' | 'number' | 'date' | 'currency' | 'percent' | 'boolean' | 'select' | 'status' | 'person';
  options?: string[];
  description?: string;
  /** Its workbook hides it. */
  isHidden?: true;
}

export interface Sheet {
  name: string;
  columns: SheetColumn[];
  /** The first is row 1 of a reference: the header line is not a row. */
  rows: SheetRow[];
  /** Its workbook hides it. */
  isHidden?: true;
}

export interface SpreadsheetContent {
  sheets: Sheet[];
  activeSheet: number;
}

export const isFormulaCell = (cell: unknown): cell is FormulaCell =>
  isRecord(cell) && typeof cell.formula === 'string';

export const isSourcedClaimCell = (cell: unknown): cell is SourcedClaimCell =>
  isRecord(cell) && typeof cell.sourcedClaimId === 'string';

export function getCellDisplayValue(cell: Cell | undefined): FormulaCell['value'] {
  if (isFormulaCell(cell)) return cell.error ?? cell.value ?? null;
  return (isSourcedClaimCell(cell) ? cell.cachedValue : cell) ?? null;
}

/** A stored day without its midnight, as it is written and read. */
export const withoutMidnight = (text: string): string =>
  text.replace(/^(\d{4}-\d\d-\d\d)T00:00:00(?:\.000)?Z$/, '$1');

/** A for position 0, Z for 25, AA for 26. */
export function columnLetter(index: number): string {
  return (
    (index < 26 ? '' : columnLetter(Math.floor(index / 26) - 1)) + String.fromCharCode(65 + (index % 26))
  );
}

export function createEmptySpreadsheet(): SpreadsheetContent {
  const columns = Array.from({ length: DEFAULT_COL_COUNT }, (_, index) => {
    const letter = columnLetter(index);
    return { field: letter, headerName: letter, width: DEFAULT_COL_WIDTH };
  });
  const rows = Array.from({ length: DEFAULT_ROW_COUNT }, () => ({}));
  return { sheets: [{ name: 'Sheet1', columns, rows }], activeSheet: 0 };
}

/**
 * For whoever writes the content back: null when the text is neither blank nor a spreadsheet, and must then
 * not be replaced.
 */
export function parseSpreadsheetForEditing(text: string | null | undefined): SpreadsheetContent | null {
  if (!text?.trim()) return createEmptySpreadsheet();
  try {
    const content: unknown = JSON.parse(text);
    const hasSheets = isRecord(content) && Array.isArray(content.sheets) && content.sheets.length > 0;
    return hasSheets ? (content as unknown as SpreadsheetContent) : null;
  } catch {
    return null;
  }
}

/** For showing and searching. Never fails: a text that is no spreadsheet gives an empty one. */
export const parseSpreadsheetContent = (text: string | null | undefined): SpreadsheetContent =>
  parseSpreadsheetForEditing(text) ?? createEmptySpreadsheet();

export const serializeSpreadsheetContent = (content: SpreadsheetContent): string => JSON.stringify(content);

/**
 * The sheets, at their places, in a shape that can be relied on: an agent may have stored a sheet without
 * rows, or a row that is null. The rows are the stored ones, not copies.
 */
export function sheetsOf(content: SpreadsheetContent): Sheet[] {
  const records = (list: unknown) =>
    Array.isArray(list) ? list.map((entry: unknown) => (isRecord(entry) ? entry : {})) : [];
  return records(content.sheets).map(({ name, columns, rows, isHidden }) => ({
    name: typeof name === 'string' ? name : '',
    columns: records(columns) as unknown as SheetColumn[],
    rows: records(rows) as SheetRow[],
    ...(isHidden === true && { isHidden }),
  }));
}

/** Own keys only: a column may be called "constructor". */
export const cellOf = (row: SheetRow, { field }: SheetColumn): Cell | undefined =>
  Object.hasOwn(row, field) ? row[field] : undefined;
