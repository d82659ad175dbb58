import { parseSpreadsheetForEditing, spreadsheetToPlaintext } from '#shared/spreadsheets/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';

/** A document as its reader sees it. */
export function artifactText(document: {
  type: string;
  content: string;
  contentFormat: string | null;
}): string {
  // Null also for a table that an agent saved as plain text.
  const spreadsheet = document.type === 'spreadsheet' ? parseSpreadsheetForEditing(document.content) : null;
  return spreadsheet
    ? spreadsheetToPlaintext(spreadsheet)
    : plainTextOf(document.content, document.contentFormat);
}
