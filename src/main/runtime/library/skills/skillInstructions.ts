import { normalizeKnowledgeContent } from '#main/lib/index.ts';
import {
  type ContentFormat,
  documentToPlainText,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';

/** Instructions as skills store them, from markdown or from the JSON of a document. */
export const normalizeSkillInstructions = (instructions: string): string =>
  instructions === '' ? '' : normalizeKnowledgeContent(instructions);

/** The columns that hold a skill's instructions. */
export function storedInstructions(text: string): {
  instructions: string;
  instructionsFormat: ContentFormat;
} {
  const instructions = normalizeSkillInstructions(text);
  return { instructions, instructionsFormat: instructions === '' ? 'markdown' : 'blocknote' };
}

/** The text of stored instructions, whatever form they have. */
export function projectSkillInstructions(value: string | null | undefined): string {
  if (!value) return '';
  if (!isBlockNoteDocumentJson(value)) return value;
  try {
    return documentToPlainText(parseDocumentJson(value));
  } catch {
    return value;
  }
}
