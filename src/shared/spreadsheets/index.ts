// TavrinFormulaEngine.ts and moveImportedFormula.ts bring large libraries with them, so they are not named
// here: load them on first use, or in a worker.
export { cellOfEntry } from './cellOfEntry.ts';
export {
  type Cell,
  columnLetter,
  createEmptySpreadsheet,
  DEFAULT_COL_COUNT,
  DEFAULT_COL_WIDTH,
  DEFAULT_ROW_COUNT,
  type FormulaCell,
  getCellDisplayValue,
  HIDDEN_ROW,
  isFormulaCell,
  isSourcedClaimCell,
  parseSpreadsheetContent,
  parseSpreadsheetForEditing,
  type PlainCell,
  serializeSpreadsheetContent,
  type Sheet,
  type SheetColumn,
  type SheetRow,
  type SourcedClaimCell,
  type SpreadsheetContent,
  withoutMidnight,
} from './content.ts';
export { spreadsheetToMarkdownTable, spreadsheetToPlaintext } from './renderings.ts';
export { shownDecimals } from './shownDecimals.ts';
