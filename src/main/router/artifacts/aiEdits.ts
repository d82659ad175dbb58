/*
 * Passes requests for model edits to the documents module once their input fits a schema. Asking
 * for help and applying a block edit are mutations, while a preview is a query.
 */
import { z } from 'zod';
import { aiAssist, applyBlockEdit, previewEdit } from '#main/documents/index.ts';
import { AiAssistInputSchema, BlockEditInputSchema } from '#shared/schemas/aiAssist.ts';
import { procedure } from '../procedure.ts';

/**
 * The patch may have any keys and values here; previewEdit receives them unchecked.
 */
const EditSchema = z.object({ target: z.string(), patch: z.record(z.string(), z.unknown()) });

/** A model's rewrite of a document, and the owner's acceptance of one. */
export const aiEditProcedures = {
  aiAssist: procedure.input(AiAssistInputSchema).mutation(({ input }) => aiAssist(input)),
  applyBlockEdit: procedure.input(BlockEditInputSchema).mutation(({ input }) => applyBlockEdit(input)),
  previewEdit: procedure.input(EditSchema).query(({ input }) => previewEdit(input)),
};
