/*
 * Turns a stored artifact into the text that a model reads before it edits. The row's content
 * decides the form: blocks become an outline with addresses, sheets become rows with column
 * letters, and decks become slides with element ids, each together with the operations for its
 * kind. The checks run from the most specific to the plainest, and what fits none of them is
 * returned as it is stored.
 */
import { and, eq } from 'drizzle-orm';
import { artifacts, getDb } from '#main/db/index.ts';
import {
  documentToAddressableOutline,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import { readSlideContent } from '#shared/slides/index.ts';
import { cellOf, HIDDEN_ROW, sheetsOf } from '#shared/spreadsheets/content.ts';
import {
  columnLetter,
  getCellDisplayValue,
  isFormulaCell,
  parseSpreadsheetForEditing,
  type Sheet,
} from '#shared/spreadsheets/index.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { noteShownBlocks } from '../support/shownBlocks.ts';
import { describeEditOperations, type EditableKind } from './editOperations.ts';
import type { EntityDetails } from './entityDetails.ts';

/**
 * A document as an edit will find it, the owner's unsaved changes included, with an address for each of its parts and
 * the operations that it takes. One that is kept as a Word file is changed by a tool of its own, which is then at hand.
 */
export function readForEditing(
  { task, workspaceId, takeUp }: ToolExecutionContext,
  id: string,
): EntityDetails | undefined {
  const row = getDb()
    .select()
    .from(artifacts)
    .where(and(eq(artifacts.id, id), eq(artifacts.workspaceId, workspaceId)))
    .get();
  if (!row) return undefined;
  const { name, type, fileFormat } = row;
  // Only null or undefined falls back to the saved content; a draft that was emptied still counts
  // as the draft.
  const text = row.draftContent ?? row.content;
  const editable = (kind: EditableKind) => ({ name, type, operations: describeEditOperations(task, kind) });
  // This comes before the check of the file format, so block content gets its outline whatever
  // format or type the row names.
  if (isBlockNoteDocumentJson(text)) {
    // Records for this task which blocks it has been shown, from the same text that the outline is
    // made of.
    noteShownBlocks(task, id, text);
    return { ...editable('document'), content: documentToAddressableOutline(parseDocumentJson(text)) };
  }
  if (fileFormat) {
    // The tool is taken up only for a Word file. If none is handed back, patch is undefined and
    // the note is left out, so the answer does not name a tool that the task lacks.
    const [patch] = isKeptAsWordFile(row) ? takeUp(['patch_document'], []) : [];
    const note = patch && `It is kept as a Word file. Change it with ${patch.name}, which you have now.`;
    return { name, type, fileFormat, ...(note && { note }), content: text };
  }
  // If the text does not parse as a spreadsheet, this is falsy and the text goes out unchanged at
  // the end, with the operations of a document.
  const spreadsheet = type === 'spreadsheet' && parseSpreadsheetForEditing(text);
  if (spreadsheet) {
    return { ...editable('spreadsheet'), content: sheetsOf(spreadsheet).map(sheetOutline).join('\n\n') };
  }
  if (type === 'slides') return { ...editable('slides'), content: deckOutline(text) };
  return { ...editable(type === 'html' ? 'web_page' : 'document'), content: text };
}

function sheetOutline({ name, columns, rows, isHidden }: Sheet): string {
  const hidden = (mark: unknown) => (mark === true ? ', hidden' : '');
  const headers = columns.map(
    (column, index) => `${columnLetter(index)}${hidden(column.isHidden)}: ${column.headerName}`,
  );
  const lines = rows.flatMap((row, index) => {
    const cells = columns.map((column) => {
      const cell = cellOf(row, column);
      const shown = String(getCellDisplayValue(cell) ?? '');
      return isFormulaCell(cell) ? `${cell.formula} → ${shown}` : shown;
    });
    // Empty rows are left out, but the others keep their numbers: if the second of three rows is
    // empty, the outline shows [row 1] and [row 3], so an address still fits the sheet.
    return cells.some(Boolean) ? [`[row ${index + 1}${hidden(row[HIDDEN_ROW])}] ${cells.join(' | ')}`] : [];
  });
  return [`Sheet${hidden(isHidden)}: ${name}`, headers.join(' | '), ...lines].join('\n');
}

function deckOutline(text: string): string {
  const { presentation, convertedFromMarp } = readSlideContent(text);
  // Its ids would be other ones at the next reading.
  if (convertedFromMarp && presentation.slides.length > 0) {
    // The raw text is given instead of made-up addresses, because an edit that used them would not
    // find them again.
    return `Its slides have no ids yet. An edit with add_slide or change_theme gives them some.\n\n${text}`;
  }
  const lines = presentation.slides.flatMap(({ id, elements }, index) => [
    `[${id}] slide at index ${index}`,
    ...elements.map(({ id: elementId, type, role, rect, content }) => {
      // Elements of other kinds have no words and show just their type, role and place.
      const paragraphs = content.kind === 'text' ? content.paragraphs : [];
      const words = paragraphs.map(({ runs }) => runs.map((run) => run.text).join('')).join('\n');
      const place = [rect.x, rect.y, rect.w, rect.h].map(Math.round).join(',');
      // JSON.stringify writes line breaks as \n, so an element with several paragraphs still takes
      // one line of the outline.
      return `  [${elementId}] ${type}${role ? ` ${role}` : ''} x,y,w,h=${place}${words && `: ${JSON.stringify(words)}`}`;
    }),
  ]);
  return [`Theme: ${presentation.theme.id}`, ...lines].join('\n');
}
