export { extractIntoGraph } from './extraction/extractIntoGraph.ts';
export { knowledgeCore } from './graph/knowledgeCore.ts';
export { lifecycleService } from './upkeep/lifecycleService.ts';
export {
  changeKnowledgeApplicability,
  deleteKnowledgeApplicability,
  getKnowledgeApplicability,
  type KnowledgeApplicability,
  listApplicableKnowledgeDocs,
  listKnowledgeApplicabilityForTargets,
  listProgramOriginKnowledgeDocs,
  requireTarget,
  writeKnowledgeApplicability,
} from './docs/applicability.ts';
export {
  addKnowledgeDoc,
  getKnowledgeDoc,
  type KnowledgeDoc,
  writeKnowledgeDocContent,
} from './docs/docStore.ts';
export { projectKnowledgeContent } from './docs/docText.ts';
export { dayOfDoc, isTableFile, listPapers, type Paper } from './docs/listPapers.ts';
export { bestSectionFor, bestWindow } from './docs/rankSections.ts';
export { type KnowledgeDocText, readingModelFor } from './docs/readingModel.ts';
export {
  describeDoc,
  FULL_READ_CHARS,
  type KnowledgeReadRequest,
  readKnowledgeDoc,
} from './docs/readKnowledgeDoc.ts';
export { InvalidKnowledgeContentError, toStoredKnowledgeContent } from './docs/storedContent.ts';
export { computeContextCoverage, listStateByCategory } from './company/coverage.ts';
export {
  dismissedSuggestionIds,
  listStateEvents,
  onStateChange,
  recordStateImpact,
  type StateChange,
} from './company/ledger.ts';
export {
  ensureOrganizationEntity,
  listOrganizationFactCandidates,
  listOrganizationFacts,
  normalizeFactKey,
  ORGANIZATION_FACTS_CAP,
  organizationFactLabels,
  organizationFactsBudget,
  ownOrganizationEntityId,
  renderOrganizationFactsBlock,
  retireOrganizationFact,
  saveOrganizationFact,
} from './company/organizationFacts.ts';
export {
  captureStateEntity,
  CompanyStateEditError,
  confirmStateEntity,
  deprecateStateEntity,
  editStateEntity,
  moveStateEntity,
} from './company/stateEntities.ts';
export { candidateClaim, confirmProposedFact, rejectProposedFact } from './company/stateFacts.ts';
export { dismissSuggestion, listOrganicSuggestions, listStateCandidates } from './company/suggestions.ts';
export { claimsFromCapturedMemories } from './memory/compatAdapter.ts';
export { forgetByMessage, forgetRoomReply, memoriesFromRoomSource } from './memory/forgetting.ts';
export { memoryDistiller } from './memory/memoryDistiller.ts';
export {
  findMemoryItem,
  insertMemoryItem,
  listMemoryItems,
  memoryText,
  type MemoryItem,
} from './memory/memoryItems.ts';
export {
  asksToRemember,
  datedFact,
  factsAbout,
  factsSince,
  factsFor,
  factsNumbered,
  factsRepeatedIn,
  isAboutSame,
  isOwnersStatement,
  lastingFacts,
  listKnownFacts,
  shareSaidIn,
  whenTold,
} from './memory/lastingFacts.ts';
export { createExchangeMemory, type Told, type ToldFact } from './memory/toldFacts.ts';
export { describeOwner, ownersIdentity } from './memory/ownersIdentity.ts';
export { getMemoryOverview, getMemoryProfile } from './memory/memoryProfile.ts';
export {
  createMemory,
  deleteMemory,
  quickCapture,
  rateMemories,
  recordCorrection,
  updateMemory,
} from './memory/ownerMemories.ts';
export { deletePatternItems, mirrorPatternItem, pruneStalePatterns } from './memory/patternMemories.ts';
export { runMemory } from './memory/runMemory.ts';
export { getUserProfile, isProfileInvitation, upsertUserProfile } from './memory/userProfile.ts';
export { draftContextFile, improveIngest, KNOWLEDGE_DRAFT_TASK } from './docs/authoring.ts';
export { moveArtifactToKnowledge, MoveToKnowledgeError, uploadKnowledgeFile } from './docs/bringIn.ts';
export { createFromTemplate, domainCoverage } from './docs/coverage.ts';
export {
  createKnowledgeDoc,
  deleteKnowledgeDoc,
  deleteKnowledgeFolder,
  duplicateKnowledgeDoc,
  listKnowledgeDocs,
  listKnowledgeFolders,
  renameKnowledgeFolder,
  updateKnowledgeDoc,
} from './docs/library.ts';
export { urlSyncService } from './docs/urlSync.ts';
export {
  followVaultImports,
  followVaultSyncProgress,
  importFolder,
  startFolderImport,
  startVaultUpkeep,
  syncVault,
} from './folders/syncVault.ts';
export { takeFileText } from './folders/takeFileText.ts';
export { vaultInsights } from './folders/vaultInsights.ts';
export { disconnectVault, listUnreadFiles } from './folders/vaults.ts';
export {
  captureConfirmedCompanyFacts,
  confirmedByCategory,
  writeProductProfileSections,
} from './company/guidelineSections.ts';
export { captureRoomMessageFacts } from './company/landCandidates.ts';
export { MAX_DOCS_PER_RUN, startResearch } from './company/research.ts';
export { failInterruptedResearch, getSetupState, type SetupState } from './company/setupState.ts';
export { knowledgeDocText } from './docs/docText.ts';
export {
  CHANNEL_KNOWLEDGE_MAX_ITEM_CHARS,
  type ChannelKnowledgeSnapshot,
  ChannelKnowledgeSnapshotSchema,
  renderChannelKnowledgeSnapshot,
} from './retrieval/channelSnapshot.ts';
export { claimTitle, freshProjections } from './retrieval/liveKnowledge.ts';
export {
  buildChannelKnowledgeSnapshot,
  type ChannelAgentScope,
  validateChannelAgentScope,
  validateProjectKnowledgeOwner,
} from './retrieval/projectKnowledge.ts';
export { buildRetrievalQuery, formatRelevantContext } from './retrieval/promptText.ts';
export { originOf } from './retrieval/originOf.ts';
export type { Found } from './retrieval/ranking.ts';
export {
  LATER_PAPERS_CHARS,
  type LaterPapers,
  moreLaterPapers,
  papersAfter,
  papersAfterFound,
} from './retrieval/laterPapers.ts';
export { tellClaims } from './retrieval/tellClaims.ts';
export { type RelevantKnowledge, retrieveKnowledge } from './retrieval/retrieveKnowledge.ts';
export { isMemoryOn, isMemoryTrue } from './retrieval/switchedOn.ts';
export { type IsWanted, retrieveRelevantContext } from './retrieval/retrieveRelevantContext.ts';
export {
  retrieveWritingContext,
  standingKnowledge,
  type WritingContext,
} from './retrieval/retrieveWritingContext.ts';
export { listDocsByApplicability } from './docs/applicability.ts';
export { answerGap, dismissGap } from './gaps/gapCards.ts';
export { openGapRunIds } from './gaps/gapRecords.ts';
export { recordGapSignal } from './gaps/recordGapSignal.ts';
export type { GapSignalInput } from './gaps/signals.ts';
export {
  affirmClaims,
  getGraph,
  getKnowledgeStats,
  getWikiPage,
  listClaims,
  listEntities,
  listProjections,
} from './graph/graphViews.ts';
export { buildGraph, getBuildStatus } from './refresh/graphRefresh.ts';
export { startKnowledgeUpkeep } from './upkeep/startKnowledgeUpkeep.ts';
export { wikiGenerator } from './wiki/wikiGenerator.ts';
export { listLearntFacts, removeLearntFact } from './company/learntFacts.ts';
export { listCompanyFacts } from './company/listCompanyFacts.ts';
export { queryTerms, stemOf } from './retrieval/queryTerms.ts';
export { isVouchedFor } from './company/stateEntities.ts';
export { snapshotOf } from './retrieval/channelSnapshot.ts';
