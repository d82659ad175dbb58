/*
 * Shows an owner what a proposed edit would do, as passages before and after, without storing
 * anything. The patch leads to a stored document; its draft or content, with the list of
 * operations, then goes to the branch for its kind. Sheets, decks and block documents are really
 * edited in memory, and their passages come from that result, while those of a web page are built
 * from what the operations quote. Errors from the same run travel beside the changes, so a partly
 * refused edit still shows the part that works.
 */
import { getKnowledgeDoc } from '#main/knowledge/index.ts';
import { withValuesWrittenOut } from '#main/lib/index.ts';
import type { EditableKind } from '#main/tools/index.ts';
import type { EditChange } from '#shared/approval/index.ts';
import { parseDocumentJson } from '#shared/documents/index.ts';
import { fieldText } from '#shared/editResult.ts';
import { isRecord } from '#shared/isRecord.ts';
import { readSlideContentForEditing } from '#shared/slides/index.ts';
import { sheetsOf } from '#shared/spreadsheets/content.ts';
import { parseSpreadsheetForEditing } from '#shared/spreadsheets/index.ts';
import { getArtifact } from '../record/readArtifacts.ts';
import { editBlocks } from './editBlocks.ts';
import { deckChanges, documentChanges } from './editChanges.ts';
import {
  editableKind,
  newNameOf,
  normalizeOperationsEnvelope,
  readBlocks,
  type ArtifactTarget,
} from './editTargets.ts';
import { changeSheets, NO_SPREADSHEET } from './sheetChanges.ts';
import { applyEditSlidesOperations } from './slideOperations.ts';
import { applyPlainTextOperations } from './textOperations.ts';

export interface EditPreview {
  /** Each passage before and after. */
  changes: EditChange[];
  /** Of the operations that can't be done. */
  errors: string[];
}

/** Makes the edit on a copy of the text, so that what is told of it is what will happen. */
export function previewOperations(
  kind: EditableKind,
  text: string,
  operations: readonly unknown[],
  /** Whose sourced figures the owner is to see. */
  workspaceId: string,
): EditPreview {
  // Only the name changes.
  if (operations.length === 0) return { changes: [], errors: [] };
  switch (kind) {
    case 'spreadsheet': {
      const stored = parseSpreadsheetForEditing(text);
      // Text that can't be read as a spreadsheet gives one error and no changes.
      if (!stored) return { changes: [], errors: [NO_SPREADSHEET] };
      const changes: EditChange[] = [];
      const { errors } = changeSheets(sheetsOf(stored), operations, {
        removeRows(_, sheet, rows) {
          // Row numbers start at 1 and indexes at 0: rows [2] of three drops index 1. One pass
          // removes them all, so no number shifts while others still wait.
          sheet.rows = sheet.rows.filter((_row, index) => !rows.includes(index + 1));
        },
        onChange: (change) => void changes.push(change),
      });
      return { changes, errors };
    }
    case 'slides': {
      const { newContent, errors } = applyEditSlidesOperations(text, operations);
      const [before, after] = [text, newContent].map(
        (content) => readSlideContentForEditing(content)?.presentation,
      );
      // A deck that can't be read has nothing to compare; the errors then say why.
      return { changes: before && after ? deckChanges(before, after) : [], errors };
    }
    case 'web_page': {
      const { errors } = applyPlainTextOperations(text, operations);
      return { changes: operations.flatMap(quotedChange), errors };
    }
    case 'document': {
      // The blocks as read, not the raw text, are the base of the comparison, so what reading
      // alone alters is not shown as a change.
      const before = readBlocks(text);
      const { newContent, errors } = editBlocks(before, operations);
      const shown = (content: string) => parseDocumentJson(withValuesWrittenOut(content, workspaceId));
      return { changes: documentChanges(shown(JSON.stringify(before)), shown(newContent)), errors };
    }
  }
}

/** Of a text without parts: the passage that an operation quotes, and what will stand there. */
function quotedChange(operation: unknown): EditChange[] {
  if (!isRecord(operation)) return [];
  const [before, content] = [fieldText(operation.find), fieldText(operation.content)];
  // With find "Total" and content " cost", the owner sees "Total" become "Total cost".
  if (operation.op === 'insert_after') return [{ label: 'Add text', before, after: before + content }];
  if (operation.op === 'insert_before') return [{ label: 'Add text', before, after: content + before }];
  // A replacement by empty text counts as a removal too.
  return [{ label: content ? 'Change text' : 'Remove text', before, after: content }];
}

/** For the owner, whose unsaved changes it goes by as the edit itself will. */
export function previewEdit({
  target,
  patch,
}: {
  target: string;
  patch: Record<string, unknown>;
}): EditPreview {
  const id = fieldText(patch.artifactId);
  const document = target === 'context_file' ? getKnowledgeDoc(id) : getArtifact(id);
  const operations = normalizeOperationsEnvelope(patch);
  if (!document || !Array.isArray(operations))
    return { changes: [], errors: ['This document is not there any more.'] };
  // An empty draft is falsy, so the content is used instead, as it is for documents that have no
  // draft field.
  const text = ('draftContent' in document && document.draftContent) || document.content;
  const kind = editableKind(target as ArtifactTarget, document);
  const { changes, errors } = previewOperations(kind, text, operations, document.workspaceId);
  // False or empty when there is no new name, and then no rename is listed. A rename comes first
  // and shows even when there are no operations.
  const after = 'name' in document && newNameOf(patch, document);
  return {
    changes: after ? [{ label: 'Rename', before: document.name, after }, ...changes] : changes,
    errors,
  };
}
