/*
 * Joins the columns of the spec with the rows of the outline into a calculated spreadsheet. The
 * order counts: all sheets are built first, then column references in their formulas are moved to
 * where the columns now stand, and the engine evaluates last, so that it calculates with the moved
 * references.
 */
import type { SpreadsheetOutline, SpreadsheetSpec } from '#shared/schemas/generation.ts';
import { DEFAULT_COL_WIDTH, type Cell, type SpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { moveImportedFormula } from '#shared/spreadsheets/moveImportedFormula.ts';
import { followColumns } from '#shared/spreadsheets/moveReferences.ts';
import { widthFor } from '#shared/spreadsheets/spreadsheetOfText.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';

/** The columns are those that the owner edited; rows and formulas follow them by `field`. */
export function spreadsheetOf(spec: SpreadsheetSpec, outline: SpreadsheetOutline): SpreadsheetContent {
  // Sheets are matched by their exact name. One without a match keeps its columns but gets no rows
  // and default widths.
  const outlined = (sheetName: string) => outline.sheets.find(({ name }) => name === sheetName);
  const sheets = spec.sheets.map(({ name, columns }) => {
    const { columns: written = [], rows = [] } = outlined(name) ?? {};
    const widthOf = (field: string) =>
      written.find((column) => column.field === field)?.width ?? DEFAULT_COL_WIDTH;
    // A field that a row lacks is left out of that row, and values whose column was removed are
    // dropped. The width is the larger of the outlined one and the one the heading needs.
    return {
      name,
      columns: columns.map((column) => ({
        ...column,
        headerName: column.headerName.trim(),
        width: Math.max(widthOf(column.field), widthFor(column.headerName)),
      })),
      rows: rows.map((row) =>
        Object.fromEntries(
          columns.flatMap(({ field }) => (field in row ? [[field, cellOf(row[field] ?? null)]] : [])),
        ),
      ),
    };
  });
  for (const sheet of sheets) {
    const written = outlined(sheet.name)?.columns ?? [];
    followColumns(sheets, sheet, (column) => {
      // Columns count from 1 here, array places from 0.
      const field = written[column - 1]?.field;
      // Beyond the columns that the model wrote, there is nothing to follow.
      if (field === undefined) return column;
      const place = sheet.columns.findIndex((kept) => kept.field === field);
      // With a, b, c written and c, a kept, column 3 becomes 1 and column 1 becomes 2, while
      // column 2 gives undefined because b is gone.
      return place < 0 ? undefined : place + 1;
    });
  }
  return new TavrinFormulaEngine({ sheets, activeSheet: 0 }).evaluateAll();
}

/** The model counts the headings as row 1. */
const cellOf = (value: string | number | boolean | null): Cell =>
  typeof value === 'string' && /^=./.test(value)
    ? { formula: moveImportedFormula(value), value: null }
    : value;
