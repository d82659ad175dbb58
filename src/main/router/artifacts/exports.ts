/*
 * Hands requests for files, printouts and thumbnails to the documents module. The inputs build on
 * each other, from a bare id to an id with content and then a format.
 */
import { z } from 'zod';
import { exportArtifact, getSlideThumbnail, printArtifact } from '#main/documents/index.ts';
import { ExportFormatSchema } from '#shared/documents/index.ts';
import { procedure } from '../procedure.ts';

const ofDocument = procedure.input(z.object({ id: z.string() }));
/**
 * Content is optional: a caller can send the state it shows, saved or not.
 */
const asShown = ofDocument.input(z.object({ content: z.string().optional() }));

/** Documents as files, on paper and as pictures. */
export const exportProcedures = {
  export: asShown
    .input(z.object({ format: ExportFormatSchema }))
    .mutation(({ input }) => exportArtifact(input)),
  print: asShown.mutation(({ input }) => printArtifact(input)),
  getSlideThumbnail: ofDocument.query(({ input }) => getSlideThumbnail(input.id)),
};
