/**
 * Formulas of a workbook that name its tables, or one place on a run of sheets, in the words of plain
 * references: nothing else is computed here or stands in an export.
 */
import { isRange, parseStructRef, type Token, tokenize, tokenTypes } from '@borgar/fx';
import { type CellObject, utils, type WorkSheet } from '@e965/xlsx';
import { columnLetter } from '#shared/spreadsheets/index.ts';
import { AGGREGATES } from '#shared/spreadsheets/engine/sheetScope.ts';
import { openPackage, type OfficePackage } from '../office/officePackage.ts';
import { parseRels, relatedParts, rootIfReadable } from '../office/relationships.ts';
import { attribute, childrenNamed, descend } from '../office/xmlTree.ts';

/**
 * Rows and columns are those of the whole sheet; top and bottom take in the header and totals
 * rows.
 */
interface Table {
  name: string;
  sheet: string;
  columns: string[];
  /** All from 1. */
  left: number;
  top: number;
  bottom: number;
  headerRows: number;
  totalsRows: number;
  /** Whether nothing stands below it, so that what is written there belongs to it. */
  mayGrow: boolean;
}

/**
 * Where a formula stands; row and col count from 1, as they are compared with a table's edges.
 */
interface Place {
  sheet: string;
  row: number;
  col: number;
}

/**
 * The sheet names must be in the workbook's order, since a run of sheets is cut from between two
 * of them.
 */
export interface WorkbookLayout {
  sheetNames: string[];
  tables: Table[];
}

/**
 * Goes from the workbook to each sheet's part, and through that part's relationships to its
 * tables. The worksheets, by sheet name, serve to see what stands below a table.
 */
export function readTables(bytes: Buffer, worksheets: Record<string, WorkSheet>): Table[] {
  const parts = openPackage(bytes, (name) => /^xl\/(?:workbook\.xml|tables\/.+|.*_rels\/.+)$/i.test(name));
  // Without a table part there is nothing to follow, so the XML is left unparsed.
  if (![...parts.keys()].some((name) => /^xl\/tables\//i.test(name))) return [];
  const sheets = childrenNamed(descend(rootIfReadable(parts, 'xl/workbook.xml'), 'sheets'), 'sheet');
  const sheetParts = parseRels(parts, 'xl/workbook.xml');
  return sheets.flatMap((sheet) => {
    const part = sheetParts.get(attribute(sheet, 'r:id') ?? '')?.target;
    const tables = part ? relatedParts(parseRels(parts, part), 'table') : [];
    const name = attribute(sheet, 'name') ?? '';
    return tables.flatMap((table) => tableIn(parts, table, name, worksheets[name]) ?? []);
  });
}

/** A macro's module stands among the sheets, and names no part of the file. */
export function isModule(bytes: Buffer, sheetName: string): boolean {
  const parts = openPackage(bytes, (name) => name === 'xl/workbook.xml');
  return childrenNamed(descend(rootIfReadable(parts, 'xl/workbook.xml'), 'sheets'), 'sheet').some(
    (sheet) => attribute(sheet, 'name') === sheetName && attribute(sheet, 'r:id') === '',
  );
}

/**
 * Gives undefined for a table without a name or a range, which the caller then drops.
 */
function tableIn(
  parts: OfficePackage,
  part: string,
  sheet: string,
  worksheet: WorkSheet = {},
): Table | undefined {
  const root = rootIfReadable(parts, part);
  const name = attribute(root, 'displayName') ?? attribute(root, 'name');
  const ref = attribute(root, 'ref');
  if (!name || !ref) return undefined;
  const { s: start, e: end } = utils.decode_range(ref);
  const totalsRows = Number(attribute(root, 'totalsRowCount') ?? 0);
  // Any filled cell further down in the table's own columns counts, not just one in the next row.
  // For a table in A1:C9, B20 counts and D10 does not.
  const isBelow = (address: string) => {
    const { c, r } = utils.decode_cell(address);
    return r > end.r && c >= start.c && c <= end.c && isFilled(worksheet[address] as CellObject);
  };
  // decode_range counts from 0, hence the added ones: "B2:D9" gives left 2, top 2, bottom 9. A
  // missing headerRowCount means one header row, a missing totalsRowCount none.
  return {
    name,
    sheet,
    columns: childrenNamed(descend(root, 'tableColumns'), 'tableColumn').map((column) =>
      // Line breaks and the like are written as _x000a_.
      (attribute(column, 'name') ?? '').replaceAll(/_x([\da-f]{4})_/gi, (_, code: string) =>
        String.fromCharCode(Number.parseInt(code, 16)),
      ),
    ),
    left: start.c + 1,
    top: start.r + 1,
    bottom: end.r + 1,
    headerRows: Number(attribute(root, 'headerRowCount') ?? 1),
    totalsRows,
    mayGrow: totalsRows === 0 && !Object.keys(worksheet).some((key) => !key.startsWith('!') && isBelow(key)),
  };
}

/**
 * A formula fills its cell even when it has no stored value; a stub of type "z" or an empty string
 * does not.
 */
export const isFilled = (cell: CellObject): boolean =>
  Boolean(cell.f) || (cell.t !== 'z' && cell.v !== undefined && cell.v !== '');

/** What cannot be said in this way stays as it is. */
export function withPlainReferences(
  formula: string,
  /** Null for a name's meaning, which stands nowhere. */
  place: Place | null,
  layout: WorkbookLayout,
): string {
  // With tables present even a formula without brackets or colons must be read, as a bare word may
  // be a table's name.
  if (!/[[:]/.test(formula) && layout.tables.length === 0) return formula;
  const tokens = tokenize(formula);
  // The calls open around the current token, innermost last. A bracket that only groups pushes an
  // empty name, so that each ")" takes off its own entry.
  const calls: string[] = [];
  return tokens
    .map((token, at) => {
      if (token.value === '(') calls.push(nameOfCall(tokens[at - 1]));
      if (token.value === ')') calls.pop();
      const call = calls.at(-1) ?? '';
      // A run of sheets becomes a list of arguments, which fits only directly inside one of the
      // aggregates; elsewhere the text stays.
      if (isRange(token))
        return (AGGREGATES.includes(call) && onEachSheet(token.value, layout)) || token.value;
      const isTable = token.type === tokenTypes.REF_STRUCT || token.type === tokenTypes.REF_NAMED;
      return (isTable && rangeOfTable(token.value, place, layout, call)) || token.value;
    })
    .join('');
}

const nameOfCall = (token: Token | undefined) =>
  token?.type === tokenTypes.FUNCTION ? token.value.toUpperCase() : '';

/**
 * An apostrophe within a quoted sheet name is written twice: Year's end becomes 'Year''s end'!.
 */
const quoted = (sheet: string) => `'${sheet.replaceAll("'", "''")}'!`;

/** `Jan:Mar!B3` as the three cells that it means. */
function onEachSheet(reference: string, { sheetNames }: WorkbookLayout): string | undefined {
  // Splits at the last "!": the sheets stand before it, the cells after it.
  const [, run, cells] = /^(.+)!([^!]+)$/.exec(reference) ?? [];
  const plain = run?.startsWith("'") ? run.slice(1, -1).replaceAll("''", "'") : run;
  const [first, last] = (plain?.split(':') ?? []).map((name) =>
    sheetNames.findIndex((sheet) => sheet.toLowerCase() === name.toLowerCase()),
  );
  // A reference to one sheet has no second name, and an unknown sheet gives -1; both are left as
  // written.
  if (first === undefined || last === undefined || first < 0 || last < 0) return undefined;
  // The two ends may be named in either order. With Jan, Feb and Mar in the workbook the result is
  // 'Jan'!B3,'Feb'!B3,'Mar'!B3.
  return sheetNames
    .slice(Math.min(first, last), Math.max(first, last) + 1)
    .map((sheet) => quoted(sheet) + cells)
    .join(',');
}

/** These answer by how many cells there are, filled or not. */
const COUNTS_CELLS = new Set(['ROWS', 'COUNTBLANK']);

/**
 * Finds the table, then the columns, then the rows; undefined at any of these steps leaves the
 * reference as it was.
 */
function rangeOfTable(
  reference: string,
  place: Place | null,
  { tables }: WorkbookLayout,
  call: string,
): string | undefined {
  // What does not parse as a structured reference is taken for a bare table name.
  const {
    table: tableName,
    columns = [],
    sections: parts = [],
  } = parseStructRef(reference) ?? { table: reference };
  // Serves references that name no table and so mean the one around the formula. Without a place
  // there is none.
  const isInside = ({ sheet, top, bottom, left, columns }: Table) =>
    place !== null &&
    sheet === place.sheet &&
    top <= place.row &&
    place.row <= bottom &&
    left <= place.col &&
    place.col < left + columns.length;
  const table = tableName
    ? tables.find(({ name }) => name.toLowerCase() === tableName.toLowerCase())
    : tables.find(isInside);
  if (!table) return undefined;

  const columnAt = (name: string) =>
    table.columns.findIndex((column) => column.toLowerCase() === name.toLowerCase());
  // One unknown column gives up the whole reference. With no columns named, the range spans the
  // table's full width.
  const named = columns.map(columnAt);
  if (named.includes(-1)) return undefined;
  const left = table.left + (named[0] ?? 0);
  const right = table.left + (named.at(-1) ?? table.columns.length - 1);
  const from = `$${columnLetter(left - 1)}`;
  const to = `$${columnLetter(right - 1)}`;
  // A formula on the table's own sheet needs no sheet name; a defined name, having no place,
  // always gets one.
  const sheet = place?.sheet === table.sheet ? '' : quoted(table.sheet);

  const firstData = table.top + table.headerRows;
  const lastData = table.bottom - table.totalsRows;
  // For top 1, bottom 10, one header and one totals row: headers 1 to 1, data 2 to 9, totals 10 to
  // 10. A section that the table lacks comes out with its first row after its last, as [1, 0] does
  // on purpose.
  const rowsOf: Record<string, [number, number]> = {
    all: [table.top, table.bottom],
    headers: [table.top, firstData - 1],
    data: [firstData, lastData],
    totals: [lastData + 1, table.bottom],
    'this row': place ? [place.row, place.row] : [1, 0],
  };
  const sections = parts.length > 0 ? parts : ['data'];
  const spans = sections.map((section): [number, number] => rowsOf[section.toLowerCase()] ?? [1, 0]);
  if (spans.some(([first, last]) => first > last)) return undefined;
  // Several sections become one block from the highest to the lowest row: headers with data gives
  // 1 to 9 above.
  const top = Math.min(...spans.map(([first]) => first));
  const bottom = Math.max(...spans.map(([, last]) => last));
  if (sections.includes('this row')) return `${sheet}${from}${top}${left === right ? '' : `:${to}${top}`}`;
  // A table takes in what is written below its last row, and so must what adds it up.
  const grows = table.mayGrow && bottom === table.bottom && !COUNTS_CELLS.has(call);
  // The second column of a table in A1:C9 becomes $B$2:$B while it may grow, and $B$2:$B$9
  // otherwise.
  return `${sheet}${from}$${top}:${to}${grows ? '' : `$${bottom}`}`;
}
