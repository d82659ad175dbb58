/*
 * Serves the reading, saving and version history of single documents, plus the workspace list and
 * a stream of update notices. Resolvers hold no state and pass checked input on to the documents
 * module; errors thrown there reach the client as failed calls. The list is the one call that
 * joins two sources: crews from the workspace directory are flattened into one array and handed to
 * listArtifacts.
 */
import { z } from 'zod';
import * as documents from '#main/documents/index.ts';
import { listCrewDirectory } from '#main/rooms/workspace/index.ts';
import { ArtifactUpdateSchema, NewArtifactSchema } from '#shared/documents/index.ts';
import { DocumentLifecycleSchema } from '#shared/schemas/artifact.ts';
import { procedure } from '../procedure.ts';

const ofDocument = procedure.input(z.object({ id: z.string() }));
/**
 * Both ids are needed because a version is looked up within a given document: restoring with
 * another document's id fails with 'Version not found'.
 */
const ofVersion = procedure.input(z.object({ artifactId: z.string(), versionId: z.string() }));
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));

/** Reading and writing what one document says. */
export const recordProcedures = {
  getById: ofDocument.query(({ input }) => documents.getArtifactForEditor(input.id)),
  list: inWorkspace.query(({ input }) =>
    documents.listArtifacts(
      input.workspaceId,
      listCrewDirectory(input.workspaceId).flatMap(({ crew }) => crew),
    ),
  ),
  onUpdated: procedure.subscription(({ signal }) => documents.followArtifactUpdates(signal)),

  create: procedure.input(NewArtifactSchema).mutation(({ input }) => documents.createArtifact(input)),
  update: procedure.input(ArtifactUpdateSchema).mutation(({ input }) => documents.updateArtifact(input)),
  saveDraft: ofDocument
    .input(z.object({ draftContent: z.string() }))
    .mutation(({ input }) => documents.saveArtifactDraft(input.id, input.draftContent)),
  clearDraft: ofDocument.mutation(({ input }) => {
    // The flag is sent once this returns without throwing; any result of the call itself is
    // dropped.
    documents.clearArtifactDraft(input.id);
    return { success: true };
  }),
  listVersions: ofDocument.query(({ input }) => documents.listArtifactVersions(input.id)),
  compareVersion: ofVersion.query(({ input }) =>
    documents.compareArtifactVersion(input.artifactId, input.versionId),
  ),
  restoreVersion: ofVersion.mutation(({ input }) => ({
    success: true,
    content: documents.restoreArtifactVersion(input.artifactId, input.versionId),
  })),
  setLifecycle: ofDocument
    .input(z.object({ lifecycle: DocumentLifecycleSchema }))
    .mutation(({ input }) => documents.setArtifactLifecycle(input.id, input.lifecycle)),
  migrateSlideArtifact: ofDocument.mutation(({ input }) => ({
    success: true,
    ...documents.migrateSlideArtifact(input.id),
  })),
};
