/** The named operations by which a model changes a spreadsheet. Brings the formula engine: load it on first use. */
import {
  applyEach,
  DONE,
  type EditOperation,
  type EditResult,
  fieldText,
  refused,
  unedited,
  unknownOperation,
} from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { sheetsOf } from '#shared/spreadsheets/content.ts';
import {
  type Cell,
  columnLetter,
  DEFAULT_COL_WIDTH,
  parseSpreadsheetForEditing,
  serializeSpreadsheetContent,
  type Sheet,
  type SheetColumn,
  type SheetRow,
} from '#shared/spreadsheets/index.ts';
import { removeRows } from '#shared/spreadsheets/moveReferences.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { NO_OPERATIONS } from './blockOperations.ts';

/** A slip in a row's number must not fill the memory with empty rows. */
const MAX_ROWS_BEYOND_END = 1000;

/** Says why it changed nothing, or nothing. */
type Handler = (sheet: Sheet, operation: EditOperation, sheets: Sheet[]) => string | undefined;

const HANDLERS = new Map<string, Handler>([
  ['set_cells', setCells],
  ['append_rows', appendRows],
  ['delete_rows', deleteRows],
  ['add_column', addColumn],
  ['rename_column', renameColumn],
  ['add_sheet', addSheet],
]);

export function applyEditSpreadsheetOperations(text: string, operations: unknown): EditResult {
  if (!Array.isArray(operations) || operations.length === 0) return unedited(text, NO_OPERATIONS);
  const stored = parseSpreadsheetForEditing(text);
  if (!stored) return unedited(text, 'The stored content is not a spreadsheet whose cells can be changed.');
  const sheets = sheetsOf(stored).map((sheet, index) => ({ ...stored.sheets[index], ...sheet }));
  const content = { ...stored, sheets };
  const before = serializeSpreadsheetContent(content);

  const { applied, errors } = applyEach(operations, (operation) => {
    const [op, name] = [fieldText(operation.op), fieldText(operation.sheet)];
    const handler = HANDLERS.get(op);
    if (!handler) return unknownOperation(op, [...HANDLERS.keys()]);
    const sheet = name && op !== 'add_sheet' ? sheets.find((other) => isSame(other.name, name)) : sheets[0];
    const problem = sheet
      ? handler(sheet, operation, sheets)
      : `no sheet "${name}". Sheets: ${sheets.map((other) => other.name).join(', ')}`;
    return problem === undefined ? DONE : refused(`${op}: ${problem}`);
  });
  if (serializeSpreadsheetContent(content) === before) return { ...unedited(text, ...errors), applied };
  const newContent = serializeSpreadsheetContent(new TavrinFormulaEngine(content).evaluateAll());
  return { newContent, applied, errors, changed: true };
}

const isSame = (a: unknown, b: string): boolean =>
  fieldText(a).trim().toLowerCase() === b.trim().toLowerCase();

/** By its field, else its header, else the letter of its place. */
const findColumn = ({ columns }: Sheet, name: string): SheetColumn | undefined =>
  columns.find(({ field }) => field === name) ??
  columns.find(({ headerName }) => isSame(headerName, name)) ??
  columns.find((_, index) => isSame(columnLetter(index), name));

const noColumn = ({ columns }: Sheet, name: string): string =>
  `no column "${name}". Columns: ${columns.map(({ headerName }) => headerName).join(', ')}`;

/** The cells by their columns' fields, or what is wrong with one of them. */
function cellsOf(sheet: Sheet, values: unknown): SheetRow | string {
  if (!isRecord(values) || Object.keys(values).length === 0) return 'give the cells as { "<column>": value }';
  const cells: [string, Cell][] = [];
  for (const [name, value] of Object.entries(values)) {
    const column = findColumn(sheet, name);
    if (!column) return noColumn(sheet, name);
    const cell = toCell(value);
    if (cell === undefined) return `the value for "${name}" must be a text, a number, true, false or null`;
    cells.push([column.field, cell]);
  }
  return Object.fromEntries(cells);
}

function toCell(value: unknown): Cell | undefined {
  if (typeof value === 'string') return /^=./s.test(value) ? { formula: value, value: null } : value;
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return value;
  if (!isRecord(value) || typeof value.sourcedClaimId !== 'string') return undefined;
  const cached = toCell(value.cachedValue) ?? null;
  return { sourcedClaimId: value.sourcedClaimId, cachedValue: typeof cached === 'object' ? null : cached };
}

const isRowUpTo = (last: number, row: unknown): row is number =>
  typeof row === 'number' && Number.isInteger(row) && row >= 1 && row <= last;

function setCells(sheet: Sheet, { row, values }: EditOperation): string | undefined {
  const { rows } = sheet;
  if (!isRowUpTo(rows.length + MAX_ROWS_BEYOND_END, row)) {
    return `row must be a row's number, from 1; the sheet has ${rows.length}`;
  }
  const cells = cellsOf(sheet, values);
  if (typeof cells === 'string') return cells;
  while (rows.length < row) rows.push({});
  rows[row - 1] = { ...rows[row - 1], ...cells };
  return undefined;
}

function appendRows(sheet: Sheet, { rows }: EditOperation): string | undefined {
  if (!Array.isArray(rows) || rows.length === 0) return 'rows[] is required and non-empty';
  const added = rows.map((values) => cellsOf(sheet, values));
  const problem = added.find((cells) => typeof cells === 'string');
  if (problem) return problem;
  // A new sheet ends in empty rows, which are filled first.
  const end = sheet.rows.findLastIndex((row) => Object.values(row).some((cell) => (cell ?? '') !== '')) + 1;
  for (const [index, cells] of added.entries()) sheet.rows[end + index] = cells as SheetRow;
  return undefined;
}

function deleteRows(sheet: Sheet, { rows }: EditOperation, sheets: Sheet[]): string | undefined {
  const { length } = sheet.rows;
  if (!Array.isArray(rows) || rows.length === 0 || !rows.every((row) => isRowUpTo(length, row))) {
    return `rows[] must hold numbers from 1 to ${length}`;
  }
  removeRows(sheets, sheet, rows);
  return undefined;
}

function addColumn({ columns }: Sheet, { name }: EditOperation): string | undefined {
  const headerName = fieldText(name).trim();
  if (!headerName) return 'name is required';
  if (columns.some((column) => isSame(column.headerName, headerName)))
    return `"${headerName}" exists already`;
  let field = columnLetter(columns.length);
  while (columns.some((column) => column.field === field)) field += '_';
  columns.push({ field, headerName, width: DEFAULT_COL_WIDTH });
  return undefined;
}

function renameColumn(sheet: Sheet, operation: EditOperation): string | undefined {
  const column = findColumn(sheet, fieldText(operation.column));
  if (!column) return noColumn(sheet, fieldText(operation.column));
  const headerName = fieldText(operation.name).trim();
  if (!headerName) return 'name is required';
  column.headerName = headerName;
  return undefined;
}

function addSheet(_: Sheet, operation: EditOperation, sheets: Sheet[]): string | undefined {
  const name = fieldText(operation.name).trim();
  const { columns } = operation;
  if (!name || !Array.isArray(columns) || columns.length === 0) return 'name and columns[] are required';
  if (sheets.some((other) => isSame(other.name, name))) return `"${name}" exists already`;
  const sheet: Sheet = { name, columns: [], rows: [] };
  const problem = columns.map((header: unknown) => addColumn(sheet, { name: header })).find(Boolean);
  if (!problem) sheets.push(sheet);
  return problem;
}
