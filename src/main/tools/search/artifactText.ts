import { claimValues, withValuesWrittenOut } from '#main/lib/index.ts';
import { parseSpreadsheetForEditing, spreadsheetToPlaintext } from '#shared/spreadsheets/index.ts';
import { slidesText } from '#shared/slides/index.ts';
import { plainTextOf } from '#shared/documents/index.ts';

/** A document as its reader sees it, with its sourced figures. */
export function artifactText({
  type,
  content,
  contentFormat,
  workspaceId,
}: {
  type: string;
  content: string;
  contentFormat: string | null;
  workspaceId: string;
}): string {
  if (type === 'slides') return slidesText(content);
  // Null also for a table that an agent saved as plain text.
  const spreadsheet = type === 'spreadsheet' ? parseSpreadsheetForEditing(content) : null;
  if (!spreadsheet) return plainTextOf(withValuesWrittenOut(content, workspaceId), contentFormat);
  claimValues(workspaceId).fillCells(spreadsheet);
  return spreadsheetToPlaintext(spreadsheet);
}
