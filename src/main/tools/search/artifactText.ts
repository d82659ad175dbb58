import { documentContent } from '#main/contracts/documentContent.ts';
import { isProvided } from '#main/contracts/service.ts';
import { plainTextOf } from '../support/plainText.ts';

/** A document as its reader sees it. */
export function artifactText(document: {
  type: string;
  content: string;
  contentFormat: string | null;
}): string {
  if (document.type !== 'spreadsheet' || !isProvided(documentContent)) {
    return plainTextOf(document.content, document.contentFormat);
  }
  return documentContent.spreadsheetToPlaintext(documentContent.parseSpreadsheetContent(document.content));
}
