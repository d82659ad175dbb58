import { type CellObject, read, utils } from '@e965/xlsx';
import { headerIndex } from '#shared/documents/headerIndex.ts';
import type { PlainCell } from '#shared/spreadsheets/index.ts';
import { AGGREGATES } from '#shared/spreadsheets/engine/sheetScope.ts';
import { HIDDEN_ROW_TITLE, TOTAL_ROW } from '#shared/spreadsheets/renderings.ts';
import { MAX_WORKBOOK_CELLS } from '../limits.ts';
import { checkedArchive } from '../office/officePackage.ts';
import { hiddenParts } from './hiddenParts.ts';
import { Refusal } from '../refusals.ts';
import { dayZeroOf, valueOf } from './extractXlsx.ts';

/**
 * The JSON of one sheet's filled rows, each a record under the names in the table's first line; null when there is no such sheet.
 * A formula gives the result that the workbook has stored. Where rows are hidden, a last column says which.
 */
export function sheetRecords(bytes: Buffer, sheet: number | string): string | null {
  const workbook = read(checkedArchive(bytes), {
    cellNF: true,
    cellText: false,
    cellHTML: false,
    dense: true,
  });
  if (workbook.SheetNames.length === 0) throw new Refusal('damaged');
  const name = workbook.SheetNames.find((candidate, index) => candidate === sheet || index === sheet);
  if (name === undefined) return null;
  const worksheet = workbook.Sheets[name];
  if (!worksheet) throw new Refusal('damaged');

  const dayZero = dayZeroOf(workbook);
  const plain = (cell: CellObject | undefined): PlainCell =>
    cell && cell.v !== '' ? valueOf(cell, dayZero) : null;
  const lines = (worksheet['!data'] ?? []) as (CellObject[] | undefined)[];
  const start = headerIndex(lines.map((line) => line?.filter((cell) => plain(cell) !== null).length ?? 0));
  const [header = [], ...body] = lines.slice(start);
  const titles = Array.from(header, plain);
  const names = distinct(
    titles
      .slice(0, titles.findLastIndex((title) => title !== null) + 1)
      .map((title, index) => String(title ?? `col_${index + 1}`)),
  );
  const hiddenRows = hiddenParts(bytes).get(name)?.rows;
  const hidden = new Set(body.filter((_, index) => hiddenRows?.has(start + 1 + index)));
  const rows = body.filter((row) => row?.some((cell) => plain(cell) !== null));
  const marks = rows.some((row) => hidden.has(row));
  if (rows.length * names.length > MAX_WORKBOOK_CELLS) throw new Refusal('too_large');
  return JSON.stringify(
    rows.map((row) => ({
      ...Object.fromEntries(names.map((key, index) => [key, plain(row?.[index])])),
      ...(marks && { [HIDDEN_ROW_TITLE]: hidden.has(row) }),
      ...(row?.some((cell, at) => sumsItsColumn(cell, at, titles[at])) && { [TOTAL_ROW]: true }),
    })),
  );
}

const AGGREGATE = new RegExp(
  `^(?:${[...AGGREGATES, 'SUBTOTAL', 'AGGREGATE'].join('|')})\\((?:\\d+,)*([^(),]+)\\)$`,
  'i',
);

/** "SUM(C2:C9)" in column C, or what the total row of an Excel table has there. */
function sumsItsColumn(cell: CellObject | undefined, at: number, title: PlainCell | undefined): boolean {
  const [, summed = ''] = AGGREGATE.exec(cell?.f?.replaceAll(/[$\s]/g, '') ?? '') ?? [];
  const column = utils.encode_col(at);
  return (
    new RegExp(`^${column}\\d+:${column}\\d+$`).test(summed) ||
    summed.endsWith(`[${String(title).replaceAll(/\s/g, '')}]`)
  );
}

/** Of two columns with one name a record, or a table, could hold only one. Tables ignore the case. */
function distinct(names: string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => {
    let free = name;
    for (let number = 1; taken.has(free.toLowerCase()); number++) free = `${name}_${number}`;
    taken.add(free.toLowerCase());
    return free;
  });
}
