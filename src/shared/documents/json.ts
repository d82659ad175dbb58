import { z } from 'zod';
import { parseRecord } from '../parseJson.ts';
import { type BlockDocument, DocumentSchema } from './schema.ts';

/** Whether a stored text claims to be a block document. Its blocks are not looked at. */
export function isBlockNoteDocumentJson(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const { schemaVersion, blocks } = parseRecord(value);
  return schemaVersion === 1 && Array.isArray(blocks);
}

/** Throws when the text is not JSON or not a block document. */
export function parseDocumentJson(json: string): BlockDocument {
  const result = DocumentSchema.safeParse(JSON.parse(json));
  if (result.success) return result.data;
  throw new Error(`This text is not a stored document: ${z.prettifyError(result.error)}`, {
    cause: result.error,
  });
}
