/** Spreadsheets as search and a language model read them. */
import { isRecord } from '../isRecord.ts';
import {
  cellOf,
  getCellDisplayValue,
  type Sheet,
  sheetsOf,
  type SpreadsheetContent,
  withoutMidnight,
} from './content.ts';

const DEFAULT_MAX_ROWS = 20;

export function spreadsheetToPlaintext(content: SpreadsheetContent): string {
  return sheetsOf(content)
    .flatMap((sheet) => [
      `Sheet: ${sheet.name}`,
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
      const heading = sheets.length > 1 ? [`### ${sheet.name}`] : [];
      if (sheet.columns.length === 0) return [...heading, '(empty sheet)'];
      const rows = filledRows(sheet);
      return [
        ...heading,
        line(headers(sheet)),
        line(sheet.columns.map(() => '---')),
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
  sheetsOf(content).map((sheet) => ({ name: sheet.name, rows: [headers(sheet), ...filledRows(sheet)] }));

const headers = ({ columns }: Sheet): string[] => columns.map(({ headerName }) => headerName);

function filledRows({ columns, rows }: Sheet): string[][] {
  return rows
    .map((row) =>
      columns.map((column) => {
        const value = getCellDisplayValue(cellOf(row, column)) ?? '';
        return isRecord(value) ? JSON.stringify(value) : withoutMidnight(String(value));
      }),
    )
    .filter((cells) => cells.some((text) => text !== ''));
}
