/** Spreadsheets as search and a language model read them. */
import { isRecord } from '../isRecord.ts';
import {
  cellOf,
  getCellDisplayValue,
  HIDDEN_ROW,
  type Sheet,
  sheetsOf,
  type SpreadsheetContent,
  withoutMidnight,
} from './content.ts';

const DEFAULT_MAX_ROWS = 20;

export function spreadsheetToPlaintext(content: SpreadsheetContent): string {
  return sheetsOf(content)
    .flatMap((sheet) => [
      `Sheet: ${titleOf(sheet)}`,
      ...(sheet.columns.length > 0 ? [headers(sheet).join('\t')] : []),
      ...filledRows(sheet).map((cells) => cells.join('\t')),
      '',
    ])
    .join('\n')
    .trim();
}

/** A table for each sheet, and a line that counts the rows left out. */
export function spreadsheetToMarkdownTable(content: SpreadsheetContent, maxRows = DEFAULT_MAX_ROWS): string {
  const sheets = sheetsOf(content);
  const line = (cells: string[]) =>
    `| ${cells.map((text) => text.replaceAll(/\s*\n\s*/g, ' ').replaceAll('|', '\\|')).join(' | ')} |`;
  return sheets
    .flatMap((sheet) => {
      const heading = sheets.length > 1 ? [`### ${titleOf(sheet)}`] : [];
      if (sheet.columns.length === 0) return [...heading, '(empty sheet)'];
      const rows = filledRows(sheet);
      return [
        ...heading,
        line(headers(sheet)),
        line(headers(sheet).map(() => '---')),
        ...rows.slice(0, maxRows).map(line),
        ...(rows.length > maxRows ? [`... (${rows.length - maxRows} more rows)`] : []),
        '',
      ];
    })
    .join('\n')
    .trim();
}

/** Each sheet as the texts that its cells show, the headers first. */
export const spreadsheetToTextSheets = (content: SpreadsheetContent): { name: string; rows: string[][] }[] =>
  sheetsOf(content).map((sheet) => ({ name: titleOf(sheet), rows: [headers(sheet), ...filledRows(sheet)] }));

const titleOf = ({ name, isHidden }: Sheet): string => (isHidden ? `${name} (hidden sheet)` : name);

/** Names a column that says which rows the workbook hides, where it hides any. */
export const HIDDEN_ROW_TITLE = 'Hidden row';

/** Marks a record that a workbook works out from the others, on its way to a dataset. */
export const TOTAL_ROW = '#total';

const hidesRows = ({ rows }: Sheet): boolean => rows.some((row) => row[HIDDEN_ROW] === true);

const headers = (sheet: Sheet): string[] => [
  ...sheet.columns.map(({ headerName, isHidden }) =>
    isHidden ? `${headerName} (hidden column)` : headerName,
  ),
  ...(hidesRows(sheet) ? [HIDDEN_ROW_TITLE] : []),
];

function filledRows(sheet: Sheet): string[][] {
  const { columns, rows } = sheet;
  const marks = hidesRows(sheet);
  return rows.flatMap((row) => {
    const cells = columns.map((column) => {
      const value = getCellDisplayValue(cellOf(row, column)) ?? '';
      return isRecord(value) ? JSON.stringify(value) : withoutMidnight(String(value));
    });
    if (cells.every((text) => text === '')) return [];
    return [marks ? [...cells, row[HIDDEN_ROW] === true ? 'yes' : ''] : cells];
  });
}
