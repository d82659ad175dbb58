/*
 * Offers the owner's documents, their folders, file uploads, linked vaults and model-written
 * drafts as procedures. Each checks its input and passes it on, mostly to the knowledge module;
 * moving an artifact goes to the documents module and guideline drafts to the runtime. An update
 * takes `typedOver` out of the input and passes it separately, so that it is not saved as a field.
 * Subscriptions hand their abort signal on, so the work behind them can learn that the listener
 * has gone.
 */
import { z } from 'zod';
import { moveToKnowledge } from '#main/documents/index.ts';
import * as knowledge from '#main/knowledge/index.ts';
import { draftGuideline } from '#main/runtime/index.ts';
import {
  FileTimeSchema,
  KnowledgeActivationModeSchema,
  KnowledgeDocFieldsSchema,
  KnowledgeFolderNameSchema,
  KnowledgeUploadSchema,
} from '#shared/knowledge/index.ts';
import { GuidelineGenerateStreamInputSchema } from '#shared/schemas/guideline.ts';
import { router, procedure } from './procedure.ts';

/**
 * Documents and most vault calls are addressed by id alone, without a workspace. Whatever needs to
 * know the workspace, such as vaultInsights, has to ask for it as well.
 */
const ofDoc = procedure.input(z.object({ id: z.string() }));
const ofVault = procedure.input(z.object({ vaultId: z.string() }));
const inWorkspace = procedure.input(z.object({ workspaceId: z.string() }));
/**
 * Shared by both draft streams, so a guideline and a context file are requested with the same
 * fields.
 */
const drafting = procedure.input(GuidelineGenerateStreamInputSchema);

/** The owner's reference texts, and the web pages and folders that they come from. */
export const knowledgeDocsRouter = router({
  list: inWorkspace
    .input(z.object({ active: z.boolean(), folder: z.string(), query: z.string().max(1000) }).partial())
    .query(({ input }) => knowledge.listKnowledgeDocs(input)),
  getById: ofDoc.query(({ input }) => knowledge.getKnowledgeDoc(input.id) ?? null),
  create: inWorkspace
    .input(KnowledgeDocFieldsSchema.extend({ fileMtime: FileTimeSchema }))
    .mutation(({ input }) => knowledge.createKnowledgeDoc(input)),
  update: ofDoc
    .input(KnowledgeDocFieldsSchema.extend({ typedOver: z.string().optional() }))
    .mutation(({ input: { id, typedOver, ...fields } }) =>
      knowledge.updateKnowledgeDoc(id, fields, typedOver),
    ),
  duplicate: ofDoc.mutation(({ input }) => knowledge.duplicateKnowledgeDoc(input.id)),
  delete: ofDoc.mutation(({ input }) => {
    // The result of the deletion is not passed on: `success` means that the call did not throw,
    // not that a document with this id existed.
    knowledge.deleteKnowledgeDoc(input.id);
    return { success: true };
  }),
  syncUrl: ofDoc.mutation(async ({ input }) => {
    // Has to finish before the document is read again, or the caller would get the text from
    // before the sync. If the document is gone by then, the answer is null.
    await knowledge.urlSyncService.syncOne(input.id);
    return knowledge.getKnowledgeDoc(input.id) ?? null;
  }),
  uploadFile: procedure
    .input(KnowledgeUploadSchema)
    .mutation(({ input }) => knowledge.uploadKnowledgeFile(input)),
  moveFromArtifact: inWorkspace
    .input(
      z.object({
        artifactId: z.string(),
        folder: KnowledgeFolderNameSchema,
        activationMode: KnowledgeActivationModeSchema,
      }),
    )
    .mutation(({ input: { workspaceId, artifactId, folder, activationMode } }) =>
      moveToKnowledge(workspaceId, artifactId, folder, activationMode),
    ),

  listFolders: inWorkspace.query(({ input }) => knowledge.listKnowledgeFolders(input.workspaceId)),
  renameFolder: inWorkspace
    .input(z.object({ oldName: z.string(), newName: KnowledgeFolderNameSchema }))
    .mutation(({ input }) =>
      knowledge.renameKnowledgeFolder(input.workspaceId, input.oldName, input.newName),
    ),
  deleteFolder: inWorkspace
    .input(z.object({ folder: z.string() }))
    .mutation(({ input }) => knowledge.deleteKnowledgeFolder(input.workspaceId, input.folder)),

  startFolderImport: inWorkspace.mutation(({ input }) => knowledge.startFolderImport(input.workspaceId)),
  importFolder: inWorkspace.mutation(({ input }) => knowledge.importFolder(input.workspaceId)),
  syncVault: ofVault.mutation(({ input }) => knowledge.syncVault(input.vaultId)),
  takeFileText: ofDoc.mutation(({ input }) => knowledge.takeFileText(input.id)),
  disconnectVault: ofVault.mutation(({ input }) => knowledge.disconnectVault(input.vaultId)),
  vaultInsights: inWorkspace
    .input(z.object({ vaultId: z.string() }))
    .query(({ input }) => knowledge.vaultInsights(input.workspaceId, input.vaultId)),
  onVaultSyncProgress: procedure.subscription(({ signal }) => knowledge.followVaultSyncProgress(signal)),
  onVaultImportFinished: procedure.subscription(({ signal }) => knowledge.followVaultImports(signal)),

  createFromTemplate: inWorkspace
    .input(z.object({ templateId: z.string(), folder: KnowledgeFolderNameSchema.optional() }))
    .mutation(({ input }) => knowledge.createFromTemplate(input.workspaceId, input.templateId, input.folder)),
  domainCoverage: inWorkspace.query(({ input }) => knowledge.domainCoverage(input.workspaceId)),

  improveIngest: ofDoc.mutation(({ input }) => knowledge.improveIngest(input.id)),
  generateGuidelineStream: drafting.subscription(({ input, signal }) =>
    draftGuideline(input, signal, knowledge.KNOWLEDGE_DRAFT_TASK),
  ),
  generateContextStream: drafting.subscription(({ input, signal }) =>
    knowledge.draftContextFile(input, signal),
  ),
});
