/*
 * Routes the requests of the creation wizards to the generators in the documents module. Mutations
 * answer once, while the plans offered as subscriptions deliver their output bit by bit and hand
 * the client's abort signal on, so that generation can end when the client leaves.
 */
import { z } from 'zod';
import {
  coherencePass,
  generateDocumentPlan,
  generateSlideContent,
  generateSlidePlan,
  generateSpreadsheetPlan,
  planDocument,
} from '#main/documents/index.ts';
import {
  DocumentRequestSchema,
  GenerationRequestSchema,
  SlideContentRequestSchema,
} from '#shared/schemas/generation.ts';
import { procedure } from '../procedure.ts';

/**
 * Shared by the procedures that start from the general request; generateStream has a schema of its
 * own.
 */
const ofIntent = procedure.input(GenerationRequestSchema);

/** What a model plans and writes for the creation wizards, and the last pass over a drafted document. */
export const generationProcedures = {
  planDocument: ofIntent.mutation(({ input }) => planDocument(input)),
  generateStream: procedure
    .input(DocumentRequestSchema)
    .subscription(({ input, signal }) => generateDocumentPlan(input, signal)),
  generateSlidesStream: ofIntent.subscription(({ input, signal }) => generateSlidePlan(input, signal)),
  generateSpreadsheetStream: ofIntent.subscription(({ input, signal }) =>
    generateSpreadsheetPlan(input, signal),
  ),
  generateSlideContent: procedure
    .input(SlideContentRequestSchema)
    .mutation(({ input }) => generateSlideContent(input)),
  coherencePass: procedure
    .input(z.object({ id: z.string(), workspaceId: z.string() }))
    .mutation(({ input }) => coherencePass(input)),
};
