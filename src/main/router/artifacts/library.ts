/*
 * Maps client calls about whole documents, folders and uploads onto the documents module, so what
 * stays here is input checking and the shape of each answer. Input schemas are checked before a
 * resolver runs, and input that fails them never reaches the documents module. A docx upload is
 * settled in a later call, which names it by its temp path and either confirms it with a mode or
 * cancels it.
 */
import { z } from 'zod';
import { createTextArtifact } from '#main/files/index.ts';
import * as documents from '#main/documents/index.ts';
import { DocxModeSchema } from '#shared/documents/index.ts';
import { procedure } from '../procedure.ts';

/**
 * A second input call on this builder adds fields instead of replacing them, so the resolver of
 * duplicate sees both id and nameSuffix.
 */
const ofDocument = procedure.input(z.object({ id: z.string() }));
const ofUpload = procedure.input(z.object({ tempPath: z.string() }));
/**
 * uploadFile trims the name and falls back when nothing is left, so a name of two spaces is passed
 * on as 'Untitled'. createTextArtifact refuses such a name instead, since its schema wants one
 * character after trimming.
 */
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

/** Which documents there are and where they sit: copies, folders and files from outside. */
export const libraryProcedures = {
  /** `changedAt` only tells one state of the document from another. */
  preview: ofDocument
    .input(z.object({ changedAt: z.string().optional() }))
    .query(({ input }) => documents.getArtifactPreview(input.id)),
  duplicate: ofDocument
    .input(z.object({ nameSuffix: z.string().optional() }))
    .mutation(({ input }) => documents.duplicateArtifact(input.id, input.nameSuffix)),
  delete: ofDocument.mutation(({ input }) => {
    documents.deleteArtifact(input.id);
    return { success: true };
  }),

  renameFolder: inWorkspace
    .input(z.object({ oldPath: z.string(), newName: z.string() }))
    .mutation(({ input: { workspaceId, oldPath, newName } }) => ({
      success: true,
      newPath: documents.renameFolder(workspaceId, oldPath, newName),
    })),
  deleteFolder: inWorkspace.input(z.object({ folderPath: z.string() })).mutation(({ input }) => ({
    success: true,
    deletedCount: documents.deleteFolder(input.workspaceId, input.folderPath),
  })),

  pickAndUpload: inWorkspace.mutation(({ input }) => documents.pickAndUpload(input.workspaceId)),
  createTextArtifact: inWorkspace
    .input(z.object({ name: z.string().trim().min(1), text: z.string() }))
    .mutation(({ input }) => {
      // Just id and name go back to the client, whatever else the created record holds.
      const { id, name } = createTextArtifact(input);
      return { id, name };
    }),
  uploadFile: inWorkspace
    .input(z.object({ name: z.string(), sourcePath: z.string() }))
    .mutation(({ input: { workspaceId, name, sourcePath } }) =>
      documents.uploadFiles(workspaceId, [{ name: name.trim() || 'Untitled', sourcePath }]),
    ),
  confirmDocxUpload: ofUpload
    .input(z.object({ mode: DocxModeSchema }))
    .mutation(({ input }) => documents.confirmDocxUpload(input.tempPath, input.mode)),
  cancelDocxUpload: ofUpload.mutation(({ input }) => {
    documents.cancelDocxUpload(input.tempPath);
    return { success: true };
  }),
  convertToTiptap: procedure
    .input(z.object({ artifactId: z.string() }))
    .mutation(({ input }) => documents.convertToTiptap(input.artifactId)),
  revealInFinder: procedure
    .input(z.object({ filePath: z.string() }))
    .mutation(({ input }) => documents.revealInFinder(input.filePath)),
};
