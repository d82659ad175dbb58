/*
 * Compares a workbook with the content made from it and names in plain words what that content
 * leaves out. One pass over the package gathers the part names and the XML of the sheets, which
 * show charts, pictures, comments and conditional colours. The parsed cells, each joined with the
 * type of its column, show links and lost number formats.
 */
import { type CellObject, utils, type WorkBook } from '@e965/xlsx';
import type { SpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { openPackage } from '../office/officePackage.ts';

const PARTS: [string, RegExp][] = [
  ['charts', /^xl\/charts\/chart/i],
  ['pictures', /^xl\/media\//i],
  ['comments', /^xl\/(?:threaded)?comments/i],
];

/** What a workbook shows and a spreadsheet here has no place for, as the owner calls it. */
export function workbookLosses(bytes: Buffer, workbook: WorkBook, content: SpreadsheetContent): string[] {
  // Filled by the filter below as it is asked about each part, so the package must be opened
  // before PARTS is tested.
  const names: string[] = [];
  const sheets = openPackage(bytes, (name) => {
    names.push(name);
    return /^xl\/worksheets\/[^/]+\.xml$/i.test(name);
  });
  const someSheetHas = (...marks: string[]) =>
    [...sheets.values()].some((sheet) => {
      // A view of the same memory; the offset and length keep the search within this sheet's
      // bytes.
      const xml = Buffer.from(sheet.buffer, sheet.byteOffset, sheet.byteLength);
      return marks.some((mark) => xml.includes(mark));
    });
  const cells = content.sheets.flatMap(({ name, columns }) =>
    Object.entries(workbook.Sheets[name] ?? {}).flatMap(([address, cell]) =>
      address.startsWith('!')
        ? []
        : [{ ...(cell as CellObject), kept: columns[utils.decode_cell(address).c]?.type }],
    ),
  );
  // A typed column is left out, so a "0%" format counts as lost only where the column has no type.
  const numbers = cells.filter(({ t, kept }) => t === 'n' && !kept);
  return [
    ...(Object.values(workbook.Sheets).some((sheet) => sheet['!merges']?.length) ? ['merged cells'] : []),
    ...PARTS.flatMap(([what, part]) => (names.some((name) => part.test(name)) ? [what] : [])),
    ...(someSheetHas('<conditionalFormatting') ? ['conditional colours'] : []),
    ...(cells.some(({ l }) => l) ? ['links'] : []),
    ...(numbers.some(({ z }) => showsPercentage(z)) ? ['percent signs'] : []),
    ...(numbers.some(({ z }) => showsDollars(z) || CURRENCY.test(String(z))) ? ['currency signs'] : []),
  ];
}

/**
 * "[$CHF]" matches, while "[$]" and "[$-409]" do not.
 */
const CURRENCY = /[€£¥]|\[\$[^\]-]/;

export const showsPercentage = (format: CellObject['z']): boolean => String(format).includes('%');

/** The one currency that a column here can have. What only names a language, "[$-409]", is none. */
export const showsDollars = (format: CellObject['z']): boolean =>
  String(format)
    .replaceAll(/\[\$(?:US)?\$[^\]]*\]/g, '$')
    .replaceAll(/\[[^\]]*\]/g, '')
    .includes('$');
