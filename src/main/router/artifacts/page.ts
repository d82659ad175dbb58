/*
 * Offers two calls on one document: a subscription that streams drafted sections and is handed the
 * client's abort signal, and a mutation that attaches an image given as a data URL.
 */
import { z } from 'zod';
import { attachImage, draftSections } from '#main/documents/index.ts';
import { procedure } from '../procedure.ts';

const ofDocument = procedure.input(z.object({ artifactId: z.string() }));

/** What the owner adds to an open text besides typing. */
export const pageProcedures = {
  draftSections: ofDocument
    .input(z.object({ sectionId: z.string().optional() }))
    .subscription(({ input, signal }) => draftSections(input, signal)),
  attachImage: ofDocument
    .input(z.object({ dataUrl: z.string() }))
    .mutation(({ input }) => attachImage(input.artifactId, input.dataUrl)),
};
