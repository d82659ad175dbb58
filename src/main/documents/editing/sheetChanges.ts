/** The named operations by which a model changes a spreadsheet, and what the owner is told of them. */
import type { EditOperationName } from '#main/tools/index.ts';
import type { EditChange } from '#shared/approval/index.ts';
import {
  applyEach,
  DONE,
  type EditOperation,
  type EditResult,
  fieldText,
  refused,
  unknownOperation,
} from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { cellOf } from '#shared/spreadsheets/content.ts';
import {
  type Cell,
  columnLetter,
  DEFAULT_COL_WIDTH,
  getCellDisplayValue,
  isFormulaCell,
  type Sheet,
  type SheetColumn,
  type SheetRow,
} from '#shared/spreadsheets/index.ts';

export const NO_SPREADSHEET = 'The stored content is not a spreadsheet whose cells can be changed.';

/** A slip in a row's number must not fill the memory with empty rows. */
const MAX_ROWS_BEYOND_END = 1000;

/**
 * What differs between a preview and the real edit; the handlers themselves are the same for both.
 */
interface Options {
  /** Formulas follow the rows that stay, which takes their lexer. A mere look needs only the rows. */
  removeRows: (sheets: Sheet[], sheet: Sheet, rows: number[]) => void;
  /**
   * Called once for each operation that succeeds, after the sheet has been changed; refused ones
   * don't reach it.
   */
  onChange?: (change: EditChange) => void;
}

/** Says what it changed, or why it changed nothing. */
type Handler = (
  sheet: Sheet,
  operation: EditOperation,
  sheets: Sheet[],
  options: Options,
) => EditChange | string;

/**
 * A map, so that an operation called "constructor" finds no handler, as it would on a plain
 * object. The type check makes a spreadsheet operation without a handler fail to compile.
 */
const HANDLERS = new Map<string, Handler>(
  Object.entries({
    set_cells: setCells,
    append_rows: appendRows,
    delete_rows: deleteRows,
    add_column: addColumn,
    rename_column: renameColumn,
    add_sheet: addSheet,
  } satisfies Record<EditOperationName<'spreadsheet'>, Handler>),
);

/** Changes the sheets in place. */
export const changeSheets = (
  sheets: Sheet[],
  operations: readonly unknown[],
  options: Options,
): Pick<EditResult, 'applied' | 'errors'> =>
  applyEach(operations, (operation) => {
    const [op, name] = [fieldText(operation.op), fieldText(operation.sheet)];
    const handler = HANDLERS.get(op);
    if (!handler) return unknownOperation(op, [...HANDLERS.keys()]);
    // Without a sheet's name the first sheet is meant. Adding a sheet ignores the field and gets
    // the first only because a handler must be given one.
    const sheet = name && op !== 'add_sheet' ? sheets.find((other) => isSame(other.name, name)) : sheets[0];
    const change = sheet
      ? handler(sheet, operation, sheets, options)
      : `no sheet "${name}". Sheets: ${sheets.map((other) => other.name).join(', ')}`;
    // A string from a handler is a reason for refusal; an object is a change that has been made.
    if (typeof change === 'string') return refused(`${op}: ${change}`);
    // The sheet is named only where there are several to confuse. This is counted after the
    // handler ran.
    const where = sheets.length > 1 && op !== 'add_sheet' ? ` in “${sheet?.name}”` : '';
    options.onChange?.({ ...change, label: change.label + where });
    return DONE;
  });

/**
 * Names match without regard to case or outer spaces: " Budget" is "budget".
 */
const isSame = (a: unknown, b: string): boolean =>
  fieldText(a).trim().toLowerCase() === b.trim().toLowerCase();

/** By its field, else its header, else the letter of its place. */
const findColumn = ({ columns }: Sheet, name: string): SheetColumn | undefined =>
  columns.find(({ field }) => field === name) ??
  columns.find(({ headerName }) => isSame(headerName, name)) ??
  columns.find((_, index) => isSame(columnLetter(index), name));

const noColumn = ({ columns }: Sheet, name: string): string =>
  `no column "${name}". Columns: ${columns.map(({ headerName }) => headerName).join(', ')}`;

/** The cells by their columns' fields, or what is wrong with one of them. A list names the columns by its order. */
function cellsOf(sheet: Sheet, values: unknown): SheetRow | string {
  // The list [5, "x"] becomes the pairs A: 5 and B: "x", which then go the same way as named
  // cells. Anything that is neither a list nor an object becomes an empty list and is refused
  // below.
  const given: [string, unknown][] = Array.isArray(values)
    ? values.map((value: unknown, index) => [columnLetter(index), value])
    : Object.entries(isRecord(values) ? values : {});
  if (given.length === 0) return 'give the cells as { "<column>": value }';
  const cells: [string, Cell][] = [];
  for (const [name, value] of given) {
    const column = findColumn(sheet, name);
    if (!column) return noColumn(sheet, name);
    const cell = toCell(value);
    // Undefined marks a bad value, because null is a proper one: it empties the cell.
    if (cell === undefined) return `the value for "${name}" must be a text, a number, true, false or null`;
    cells.push([column.field, cell]);
  }
  // If two names lead to the same column, such as its header and its letter, the later value wins.
  return Object.fromEntries(cells);
}

/**
 * The cell for a model's value, or undefined if it can't be one.
 */
function toCell(value: unknown): Cell | undefined {
  // A formula needs something after the sign, so "=" alone stays a text. Its value is null until
  // the formula engine has run.
  if (typeof value === 'string') return /^=./s.test(value) ? { formula: value, value: null } : value;
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return value;
  if (!isRecord(value) || typeof value.sourcedClaimId !== 'string') return undefined;
  // A claim keeps only a plain cached value. A formula or another claim in its place comes back
  // from the inner call as an object and turns into null, as does a missing value.
  const cached = toCell(value.cachedValue) ?? null;
  return { sourcedClaimId: value.sourcedClaimId, cachedValue: typeof cached === 'object' ? null : cached };
}

/**
 * Refuses 0, 2.5 and "3": a row must be a whole number and not a text.
 */
const isRowUpTo = (last: number, row: unknown): row is number =>
  typeof row === 'number' && Number.isInteger(row) && row >= 1 && row <= last;

/** Cells as the owner reads them, by their columns. */
const cellLines = ({ columns }: Sheet, row: SheetRow = {}): string =>
  columns
    .flatMap((column) => {
      const cell = cellOf(row, column);
      // A formula is shown as written, not by its result. Empty cells get no line, but 0 and false
      // do, since only null and undefined become an empty text.
      const shown = isFormulaCell(cell) ? cell.formula : String(getCellDisplayValue(cell) ?? '');
      return shown === '' ? [] : [`${column.headerName}: ${shown}`];
    })
    .join('\n');

/** By its first text a row is known sooner than by its number. */
function rowName({ columns, rows }: Sheet, row: number): string {
  // The row may lie beyond the end, where it counts as empty. Numbers and formulas are passed
  // over: a row with 12 and "Rent" is "row 3 (Rent)".
  const cells = columns.map((column) => cellOf(rows[row - 1] ?? {}, column));
  const text = cells.find((cell) => typeof cell === 'string' && cell.trim() !== '');
  return `row ${row}${typeof text === 'string' ? ` (${text.trim()})` : ''}`;
}

function setCells(sheet: Sheet, { row, values }: EditOperation): EditChange | string {
  const { rows } = sheet;
  // A sheet of 20 rows takes numbers up to 1020.
  if (!isRowUpTo(rows.length + MAX_ROWS_BEYOND_END, row)) {
    return `row must be a row's number, from 1; the sheet has ${rows.length}`;
  }
  // The values are checked before any row is added, so a refused operation doesn't lengthen the
  // sheet.
  const cells = cellsOf(sheet, values);
  if (typeof cells === 'string') return cells;
  // Taken before the write, so the row is called by the text that the owner knows.
  const label = `Change ${rowName(sheet, row)}`;
  // Setting row 5 of a sheet with 3 rows adds rows 4 and 5.
  while (rows.length < row) rows.push({});
  const before = rows[row - 1];
  // Cells that the operation doesn't name stay. The row is a new object, so the old one still
  // holds the values to show as before.
  rows[row - 1] = { ...before, ...cells };
  // Narrows the columns to those that were set, so both sides list only these.
  const changed = { ...sheet, columns: sheet.columns.filter(({ field }) => Object.hasOwn(cells, field)) };
  return { label, before: cellLines(changed, before), after: cellLines(changed, cells) };
}

function appendRows(sheet: Sheet, { rows }: EditOperation): EditChange | string {
  if (!Array.isArray(rows) || rows.length === 0) return 'rows[] is required and non-empty';
  const added: SheetRow[] = [];
  // Every row is read before one is written: a fault in the third leaves the sheet without the
  // first two.
  for (const values of rows) {
    const cells = cellsOf(sheet, values);
    if (typeof cells === 'string') return cells;
    added.push(cells);
  }
  // A new sheet ends in empty rows, which are filled first.
  const end = sheet.rows.findLastIndex((row) => Object.values(row).some((cell) => (cell ?? '') !== '')) + 1;
  // With text in rows 1 and 2 and rows 3 to 5 empty, two new rows become rows 3 and 4. Past the
  // last row the same assignment lengthens the list.
  for (const [index, cells] of added.entries()) sheet.rows[end + index] = cells;
  const label = added.length === 1 ? 'Add a row' : `Add ${added.length} rows`;
  return { label, after: added.map((cells) => cellLines(sheet, cells)).join('\n\n') };
}

function deleteRows(
  sheet: Sheet,
  { rows }: EditOperation,
  sheets: Sheet[],
  { removeRows }: Options,
): EditChange | string {
  const { length } = sheet.rows;
  if (!Array.isArray(rows) || rows.length === 0 || !rows.every((row) => isRowUpTo(length, row))) {
    return `rows[] must hold numbers from 1 to ${length}`;
  }
  const label = `Delete ${rows.length === 1 ? rowName(sheet, rows[0] ?? 0) : `${rows.length} rows`}`;
  // Read before the removal, after which the numbers would point at other rows.
  const before = rows.map((row) => cellLines(sheet, sheet.rows[row - 1])).join('\n\n');
  removeRows(sheets, sheet, rows);
  return { label, before };
}

function addColumn({ columns }: Sheet, { name }: EditOperation): EditChange | string {
  const headerName = fieldText(name).trim();
  if (!headerName) return 'name is required';
  if (columns.some((column) => isSame(column.headerName, headerName)))
    return `"${headerName}" exists already`;
  // The field is the key of the cells in each row, so it must be unique. A fourth column gets "D",
  // or "D_" if another column holds that field already.
  let field = columnLetter(columns.length);
  while (columns.some((column) => column.field === field)) field += '_';
  columns.push({ field, headerName, width: DEFAULT_COL_WIDTH });
  return { label: 'Add a column', after: headerName };
}

function renameColumn(sheet: Sheet, operation: EditOperation): EditChange | string {
  const column = findColumn(sheet, fieldText(operation.column));
  if (!column) return noColumn(sheet, fieldText(operation.column));
  const headerName = fieldText(operation.name).trim();
  if (!headerName) return 'name is required';
  const before = column.headerName;
  // Only the header changes. The field stays, so the cells in the rows still belong to the column.
  column.headerName = headerName;
  return { label: 'Rename a column', before, after: headerName };
}

function addSheet(_: Sheet, operation: EditOperation, sheets: Sheet[]): EditChange | string {
  const name = fieldText(operation.name).trim();
  const { columns } = operation;
  if (!name || !Array.isArray(columns) || columns.length === 0) return 'name and columns[] are required';
  if (sheets.some((other) => isSame(other.name, name))) return `"${name}" exists already`;
  // Built apart and added only once all its columns are in, so an empty or repeated header leaves
  // the workbook without a half-made sheet.
  const sheet: Sheet = { name, columns: [], rows: [] };
  for (const header of columns) {
    const change = addColumn(sheet, { name: header });
    if (typeof change === 'string') return change;
  }
  sheets.push(sheet);
  const headers = sheet.columns.map(({ headerName }) => headerName).join(', ');
  return { label: `Add the sheet “${name}”`, after: `Columns: ${headers}` };
}
