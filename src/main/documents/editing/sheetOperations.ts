/** Applies a model's operations to a spreadsheet. Brings the formula engine: load it on first use. */
import { type EditResult, unedited } from '#shared/editResult.ts';
import { sheetsOf } from '#shared/spreadsheets/content.ts';
import { parseSpreadsheetForEditing, serializeSpreadsheetContent } from '#shared/spreadsheets/index.ts';
import { removeRows } from '#shared/spreadsheets/moveReferences.ts';
import { TavrinFormulaEngine } from '#shared/spreadsheets/TavrinFormulaEngine.ts';
import { NO_OPERATIONS } from './blockOperations.ts';
import { changeSheets, NO_SPREADSHEET } from './sheetChanges.ts';

export function applyEditSpreadsheetOperations(text: string, operations: unknown): EditResult {
  if (!Array.isArray(operations) || operations.length === 0) return unedited(text, NO_OPERATIONS);
  const stored = parseSpreadsheetForEditing(text);
  if (!stored) return unedited(text, NO_SPREADSHEET);
  // Fields that only the stored sheet has are kept beneath those of the sheet to be edited. The
  // content holds this very list, so sheets added to it are serialized too.
  const sheets = sheetsOf(stored).map((sheet, index) => ({ ...stored.sheets[index], ...sheet }));
  const content = { ...stored, sheets };
  // Must be taken before the operations run, because they change the sheets in place.
  const before = serializeSpreadsheetContent(content);
  const { applied, errors } = changeSheets(sheets, operations, { removeRows });
  // Operations may succeed and yet alter nothing, such as setting a cell to the value it has. They
  // still count as applied.
  if (serializeSpreadsheetContent(content) === before) return { ...unedited(text, ...errors), applied };
  // Gives new formulas their values, which were null until now.
  const newContent = serializeSpreadsheetContent(new TavrinFormulaEngine(content).evaluateAll());
  return { newContent, applied, errors, changed: true };
}
