import { service } from './service.ts';

/** Spreadsheets as a language model reads them best. */
export interface SpreadsheetTables {
  /** A markdown table for each sheet, and a line that counts the rows left out. */
  spreadsheetToMarkdownTable(spreadsheet: object, maxRows: number): string;
}

export const spreadsheetTables = service<SpreadsheetTables>('spreadsheets');
