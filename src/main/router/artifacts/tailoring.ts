/*
 * Carries the steps of tailoring from client to documents module: bring in requirements and a base
 * document, analyse them, clone the base, run the stream, then apply, verify, confirm or reject by
 * check. Each resolver only forwards checked input, and the order of the steps is left to the
 * caller. The stream is a subscription and receives the client's abort signal.
 */
import { z } from 'zod';
import {
  createComplianceMatrix,
  createTailorClone,
  extractRequirementsFile,
  importBaseDocument,
  tailorAnalyze,
  tailorApplyChange,
  tailorApplyChanges,
  tailorConfirmCheck,
  tailorRejectChange,
  tailorStream,
  tailorVerifyCheck,
} from '#main/documents/index.ts';
import {
  TailorChangeSchema,
  TailorProvenanceSchema,
  TailorStreamInputSchema,
} from '#shared/schemas/tailoring.ts';
import { procedure } from '../procedure.ts';

/**
 * Extended per call with the fields it needs. Analysing and cloning do not build on this, because
 * they name their document baseArtifactId.
 */
const ofDocument = procedure.input(z.object({ artifactId: z.string() }));
/**
 * Adds checkId to artifactId, so a check is addressed together with its document.
 * tailorConfirmCheck requires confirm on top, where false is an answer in its own right and not a
 * missing value.
 */
const ofCheck = ofDocument.input(z.object({ checkId: z.string() }));

/** Fitting a copy of a document to requirements. */
export const tailoringProcedures = {
  extractRequirementsFile: procedure.mutation(() => extractRequirementsFile()),
  importBaseDocument: procedure
    .input(z.object({ workspaceId: z.string() }))
    .mutation(({ input }) => importBaseDocument(input.workspaceId)),
  tailorAnalyze: procedure
    .input(z.object({ baseArtifactId: z.string(), workspaceId: z.string(), requirementsText: z.string() }))
    .mutation(({ input }) => tailorAnalyze(input)),
  createTailorClone: procedure
    .input(
      z.object({
        baseArtifactId: z.string(),
        name: z.string().trim().min(1),
        provenance: TailorProvenanceSchema,
      }),
    )
    .mutation(({ input }) => createTailorClone(input)),
  tailorStream: procedure
    .input(TailorStreamInputSchema)
    .subscription(({ input, signal }) => tailorStream(input, signal)),
  tailorApplyChange: ofDocument
    .input(z.object({ change: TailorChangeSchema }))
    .mutation(({ input }) => tailorApplyChange(input)),
  tailorApplyChanges: ofDocument
    .input(z.object({ changes: z.array(TailorChangeSchema), passCheckIds: z.array(z.string()).optional() }))
    .mutation(({ input }) => tailorApplyChanges(input)),
  tailorVerifyCheck: ofCheck.mutation(({ input }) => tailorVerifyCheck(input)),
  tailorConfirmCheck: ofCheck
    .input(z.object({ confirm: z.boolean() }))
    .mutation(({ input }) => tailorConfirmCheck(input)),
  tailorRejectChange: ofCheck.mutation(({ input }) => tailorRejectChange(input)),
  createComplianceMatrix: ofDocument.mutation(({ input }) => createComplianceMatrix(input.artifactId)),
};
