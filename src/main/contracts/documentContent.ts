import { service } from './service.ts';

/** The forms in which documents of each type are stored. */
export interface DocumentContent {
  /** The stored form of a new document's text. */
  prepareArtifactContent(document: {
    type: string;
    content: string;
    fileFormat?: string | null;
    docxMode?: string | null;
  }): { content: string; contentFormat: string };
  /** Never fails: a text that is no spreadsheet gives an empty one. */
  parseSpreadsheetContent(content: string): object;
  spreadsheetToPlaintext(spreadsheet: object): string;
  marpToPresentation(markdown: string): object;
}

export const documentContent = service<DocumentContent>('the document formats');
