export { documentTools } from './documentTools.ts';
export { stripLeadingSectionHeading } from './authoring/composeSections.ts';
export {
  buildDocClarifyPrompt,
  buildDocDraftSectionTurn,
  buildDocDraftSystemPrompt,
  buildDocPhase1Prompt,
  buildDocPhase2Prompt,
} from './authoring/writingPrompts.ts';
export { buildArtifactListProjection, writeArtifactContent } from './documentRecord.ts';
export { compareArtifactVersion } from './record/compareVersion.ts';
export {
  followArtifactUpdates,
  getArtifact,
  getArtifactForEditor,
  getArtifactPreview,
  listArtifacts,
  listArtifactVersions,
  requireArtifact,
  type StoredArtifact,
} from './record/readArtifacts.ts';
export {
  assertContentUnchanged,
  clearArtifactDraft,
  createArtifact,
  migrateSlideArtifact,
  restoreArtifactVersion,
  saveArtifactDraft,
  setArtifactLifecycle,
  updateArtifact,
} from './record/writeArtifacts.ts';
export { attachImage, getAttachment, parseAttachmentUrl, putAttachment } from './record/attachments.ts';
export { duplicateArtifact } from './record/copyArtifact.ts';
export { deleteArtifact } from './record/deleteArtifacts.ts';
export { deleteFolder, renameFolder } from './record/folders.ts';
export {
  MAX_PREVIEW_CHARS,
  PREVIEW_CONTENT_SECURITY_POLICY,
  previewTokenFromUrl,
  readPreview,
  registerPreview,
  releasePreview,
} from './previews/htmlPreviews.ts';
export { importExcel, pickAndUpload, revealInFinder, uploadFiles } from './uploads/ownersFiles.ts';
export {
  cancelDocxUpload,
  confirmDocxUpload,
  convertToTiptap,
  importDocxToBlockNote,
} from './uploads/wordDocuments.ts';
export { draftSections } from './authoring/draftSections.ts';
export { applyBlockEdit } from './editing/applyBlockEdit.ts';
export { previewEdit } from './editing/previewEdit.ts';
export { applyEditDocumentOperations } from './editing/blockOperations.ts';
export { aiAssist } from './writing/aiAssist.ts';
export {
  runToolLoop,
  streamModelTurn,
  type ToolLoopOptions,
  type ToolLoopResult,
} from './writing/runToolLoop.ts';
export { formatWritingContext, resolveWritingContext } from './writing/writingContext.ts';
export { bindApp, listAppBindings, unbindApp } from './apps/appBindings.ts';
export { installLeadsApp } from './apps/installLeadsApp.ts';
export {
  exportArtifact,
  finishExports,
  plainFileName,
  printArtifact,
  renderFile,
  writeToUniquePath,
  writeWhereChosen,
} from './export/exportArtifact.ts';
export { cleanupSlideThumbnailCache, getSlideThumbnail } from './export/slideThumbnails.ts';
export { writeWorkbook } from './export/renderExport.ts';
export { generateFormula } from './writing/generateFormula.ts';
export { moveToKnowledge } from './record/moveToKnowledge.ts';
export { coherencePass } from './generation/coherencePass.ts';
export { extractSectionContent } from './generation/extractSectionContent.ts';
export {
  generateDocumentPlan,
  generateSlideContent,
  generateSlidePlan,
  generateSpreadsheetPlan,
  planDocument,
} from './generation/generatePlans.ts';
export { tailorAnalyze } from './tailoring/analyzeRequirements.ts';
export { tailorApplyChange, tailorApplyChanges } from './tailoring/applyChanges.ts';
export {
  createComplianceMatrix,
  createTailorClone,
  tailorConfirmCheck,
  tailorRejectChange,
  tailorVerifyCheck,
} from './tailoring/checks.ts';
export { extractRequirementsFile, importBaseDocument } from './tailoring/pickedFiles.ts';
export { tailorStream } from './tailoring/proposeChanges.ts';
