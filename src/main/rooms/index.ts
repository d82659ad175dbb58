export { roomTools } from './roomTools.ts';
export { provideRooms, recoverRooms, startRoomWork } from './startRooms.ts';
export { dismissRoomAppProblem } from './cards/rules/appProblems.ts';
export { expenseAttemptOpen, expenseFacts } from './cards/rules/expenseFacts.ts';
export { recoverRoomItem } from './cards/rules/recovery.ts';
export {
  getProgramRoomQueueState,
  selectedRoomQuickBooksBinding,
  setProgramRoomQueueProcessing,
} from './requests/caseQueue.ts';
export { listRoomConversation } from './requests/conversation.ts';
export { resolveRoomConversationSource } from './requests/conversationSource.ts';
export { captureRoomExecutionSelection, listRoomExecutionChoices } from './requests/executionSelection.ts';
export { renderRecentRoomConversation, roomHistoryBoundary } from './requests/history.ts';
export { coarseRunPhase, openCardRun } from './requests/requestRows.ts';
export { listProgramRoomRequests } from './requests/servedRequest.ts';
export {
  dismissStoppedRoomRequest,
  resumeStoppedRoomRequest,
  stopRoomRequest,
} from './requests/stoppedRequests.ts';
export { submitProgramRoomRequest } from './requests/submitRequest.ts';
export {
  addAgentToProgramCrew,
  deleteAgentUnlessRoomsNeedIt,
  removeAgentFromProgramCrew,
} from './workspace/crew/crewChanges.ts';
export {
  directAgentMembership,
  listCrewDirectory,
  listDirectAgentsOutsidePrograms,
} from './workspace/crew/crewDirectory.ts';
export {
  closeDirectThread,
  getOrCreateDirectAgentSession,
  listDirectThreads,
  markDirectThreadViewed,
} from './workspace/crew/directThreads.ts';
export { getProgramMachinery } from './workspace/crew/machinery.ts';
export { resolveProgramIdForPlaybook } from './workspace/crew/playbookPrograms.ts';
export { getProgramDefinition } from './definitions/programs.ts';
export { submitRoomResultAnswers } from './cards/answers/submitAnswers.ts';
export {
  acknowledgeRoomRecord,
  closeRoomCardCopies,
  closeRoomRecordFromSource,
  completeRoomRecord,
  deferRoomRecord,
  editRoomRecord,
  reopenRoomRecord,
  takeUpRoomRecord,
} from './cards/owner/cardOperations.ts';
export { listCards, listOlderRoomResults, listRoomResults } from './cards/owner/listRoomResults.ts';
export { gmailCardDedupKey, roomCardActions } from './cards/publishing/cardSource.ts';
export { markRoomRecordRead } from './cards/replies/markRead.ts';
export { sendRoomRecordChecked } from './cards/replies/sendReply.ts';
export {
  beforeSourceWrite,
  callGmailTool,
  selectedGmailConnection,
} from './cards/replies/sourceConnection.ts';
export { checkRoomRecordReply, resolveUnconfirmedRoomRecord } from './cards/replies/unconfirmed.ts';
export { cardLiveRun, cardOwnerWork, cardOwnerWorkNow, roomDraftHashOf } from './cards/store/ownerWork.ts';
export { changeRoomRecord, getRoomRecord, listRoomRecords } from './cards/store/records.ts';
export {
  afterActivatedSetupBindingChange,
  finishRoomResponsibilityActivation,
} from './setup/creation/activation.ts';
export { createCustomProgram } from './setup/creation/createCustomProgram.ts';
export { createFromIntent, proposeFromIntent, reviseRoomSetupGoal } from './setup/creation/fromIntent.ts';
export { improveDraftGuardrails, improveGuardrails } from './setup/creation/improveGuardrails.ts';
export {
  getWorkspaceProgram,
  listArchivedPrograms,
  listWorkspacePrograms,
  setStoredProgramStatus,
} from './setup/creation/programListings.ts';
export { getProgramRoomBudget, setProgramRoomBudget } from './jobs/budget/roomBudget.ts';
export { spentRoomBudget } from './jobs/budget/budgetHolds.ts';
export {
  addInstalledProgramRoomConnector,
  selectProgramRoomSetupConnection,
  verifyProgramRoomSetupConnection,
} from './setup/bindings.ts';
export { getActivatedProgramRoomSetup, getProgramRoomSetup, saveRoomSetupPlan } from './setup/drafts.ts';
export { markRoomFirstUse } from './setup/firstUse.ts';
export { getProgramRoomSetupReadiness } from './setup/readiness.ts';
export { listProgramSourceBindings } from './setup/sources.ts';
export { bindPackSources } from './setup/packSources.ts';
export { listMaterials } from './workspace/materials.ts';
export { resumeBudgetPausedRoomRuns } from './requests/stoppedRequests.ts';
export { isProgramPaused } from './definitions/charterRow.ts';
export { applyWorkProviderAction, promoteProgramWorkMember } from './reviews/digestActions.ts';
export { executeRoomProposedActionFast, executeWorkLineAction } from './reviews/fastActions.ts';
export {
  completeProgramWorkDeliverable,
  openProgramWorkDeliverable,
  proposeProgramWorkRule,
  recordProgramWorkCorrection,
  resolveProgramWorkRule,
} from './reviews/followUps.ts';
export { listRoomSenderCards } from './reviews/roomSenderCards.ts';
export { rankProgramWorkCandidates } from './reviews/rules/ranking.ts';
export {
  displayNameForAddress,
  groupBySender,
  hasDisplayName,
  ownerSenderPreferences,
} from './reviews/rules/senders.ts';
export { listProgramWorkSessions } from './reviews/sessionStore.ts';
export { getProgramCharter, saveProgramCharterAsOwner, setProgramPaused } from './definitions/charter.ts';
export { verifyEmailSource, verifyOnlyInbox } from './definitions/emailSource.ts';
export { getRoomSession } from './definitions/openRoom.ts';
export { registerProgramModule, type ProgramModule } from './definitions/programModules.ts';
export { inventoryProgramRoom, purgeEveryRoom, removeProgramRoom } from './definitions/removeRoom.ts';
export { resetProgramRoom } from './definitions/resetRoom.ts';
export { addMaterial, removeMaterial, roomsKeepingMaterial } from './workspace/materials.ts';
export {
  captureRoomReply,
  claimsFromRoomSource,
  correctRoomReply,
  forgetRoomSource,
  memoriesGivenToRoomReply,
} from './workspace/replyMemory.ts';
export { readRoomExtras } from './workspace/roomExtras.ts';
export { readProgramSource } from './workspace/roomSources.ts';
export {
  listProgramKnowledge,
  removeProgramKnowledge,
  saveProgramKnowledge,
} from './workspace/savedKnowledge.ts';
export { pinWallTab, unpinWallTab } from './workspace/wallTabs.ts';
export { getRoomRunSetup, saveRoomRunSetup } from './requests/firstTask.ts';
export { followRoomRun, getRoomRunSnapshot } from './requests/runSnapshot.ts';
export { activateProgramRoomResponsibilities, reactivateRoomResponsibility } from './jobs/activateJobs.ts';
export { roomJobRecord } from './jobs/jobRecord.ts';
export { jobsForRuns } from './jobs/jobRows.ts';
export { listProgramRoomResponsibilities, setProgramRoomResponsibilityPaused } from './jobs/jobStatus.ts';
export { answerWorkflowWebAccess } from './jobs/webAccess.ts';
export { addRoomService, handOverRoomJob } from './workspace/jobAdministration.ts';
export { attachRoomDoc, detachRoomDoc, listRoomDocs, roomDocCandidates } from './workspace/roomDocs.ts';
export { checkRoomBackground } from './jobs/background/check.ts';
export { configureRoomBackground } from './jobs/background/configure.ts';
export { roomBackgroundChecksEffective } from './jobs/background/scope.ts';
export { getRoomBackground } from './jobs/background/view.ts';
export { cancelRoomGoalTask, listRoomGoalTasks } from './jobs/planned/goalTasks.ts';
export { cancelRoomNextAction, listRoomNextActions } from './jobs/planned/nextActions.ts';
export { computeProgramIndex } from './workspace/activity/programIndex.ts';
export { listRoomActivity, listUpcomingRoomActivity } from './workspace/activity/roomActivity.ts';
export { computeHubStatus, computeRecentScans, isActiveRun, newestRuns } from './workspace/activity/scans.ts';
export { programModule } from './definitions/programModules.ts';
export {
  acceptRoomSetupSettings,
  listDraftedRoomJobs,
  startDraftedRoomJobs,
  startFirstSourceReview,
} from './setup/interview/acceptSettings.ts';
export { companyFactsWaiting, confirmCompanyFactsCard } from './setup/interview/companySetup.ts';
export {
  completeRoomSetupConnection,
  declineRoomSetupConnection,
  dismissRoomSetupItem,
  keepRoomMaterial,
  skipRoomSetup,
  isRoomSetupAhead,
  startRoomSetup,
  submitOwnerRequest,
} from './setup/interview/flow.ts';
export { roomSetupInterviewState } from './setup/interview/state.ts';
export {
  getRoomArtifactForRun,
  listRoomArtifacts,
  readRoomArtifactForRevision,
} from './artifacts/roomArtifacts.ts';
export { cardContentKey, currentCardActionSets } from './cards/actions/actionSets.ts';
export { offerCardActions } from './cards/actions/generateCardActions.ts';
export { runCardAction } from './cards/actions/runCardAction.ts';
export { listRoomTools, revokeRoomToolGrant } from './workspace/listRoomTools.ts';
export { readRoomMoments } from './moments/composeRoomMoments.ts';
export {
  dismissRoomBackgroundCard,
  dismissRoomSourcesCard,
  pinRoomSourcesCard,
} from './moments/statusMoments.ts';
export { countStagedBySource } from './moments/scanMoments.ts';
export type { MomentFacts } from './moments/templates.ts';
export { requestOfRun } from './requests/requestRows.ts';
export { programForRoomSession, roomRowById } from './definitions/roomBinding.ts';
export { listAllPrograms } from './definitions/programs.ts';
export { localProgramDefinition } from './definitions/programs.ts';
export { usesOfConnection } from './definitions/usesOfConnection.ts';
export { programRoomCreditsForUsd } from './jobs/budget/reservations.ts';
export { roomRow } from './definitions/roomBinding.ts';
export { clipLine } from './reviews/rules/texts.ts';
export { compareText } from './reviews/rules/texts.ts';
export { announceCard, cardField, findRoomRecord, openCardIds, recordOf } from './cards/store/records.ts';
export { changeCard } from './cards/store/changeCard.ts';
export { idUnderKey, storeNewCard } from './cards/publishing/writeRoomCard.ts';
export { sameSourceContent } from './cards/publishing/republication.ts';
export { connectionRow } from './cards/replies/sourceConnection.ts';
export { getProgramSourceBinding } from './setup/sources.ts';
export { renderProgramKnowledge } from './workspace/knowledgeBlock.ts';
export { findProgramWorkSession, recentSessions } from './reviews/sessionRows.ts';
export {
  type ProgramCycleSummary,
  type SourceWriteGuard,
  type SourceWriteRequest,
} from './definitions/programModules.ts';
export { pauseRoom } from './jobs/pauseRoom.ts';
export { setRoomJobSchedule } from './jobs/planEdits.ts';
export { addStandingRule } from './workspace/standingRules.ts';
export { previewWorkflowFromMessage, saveWorkflowFromMessage } from './learned/learnWorkflow.ts';
export { cardsWithLiveRun } from './cards/store/ownerWork.ts';
export { buttonsOfCard } from './cards/actions/actionSets.ts';
export { owningRoom } from './cards/store/owningRoom.ts';
export { listDemoRecords } from './definitions/demoRecords.ts';
export type { PipelineModule } from './definitions/programModules.ts';
export { accountCause, companyIn, findAccount, probeAccount, SETUP_PROBES } from './setup/accounts.ts';
export { listSetupBindings } from './setup/drafts.ts';
export { freeCard, persistRoomResolutionBlocker } from './cards/rules/blockers.ts';
export { canonicalRoomResultBinding } from './cards/answers/binding.ts';
export { resolveProgramRoomRequestScope } from './requests/executionScope.ts';
export { isApprovedExpenseCommit, roomQueueEnabled } from './requests/roomQueue.ts';
export { programRoomIncludesAgent } from './definitions/roomAgents.ts';
export { stableId } from './requests/stableId.ts';
export { registerCardModule } from './cards/store/cardModules.ts';
export { listProgramRoomAgentIds } from './definitions/roomAgents.ts';
export { requestAndRun } from './requests/requestRows.ts';
export { runInput } from './requests/requestRows.ts';
export { listRoomRows } from './definitions/roomBinding.ts';
export { readStoredRoom } from './workspace/readStoredRoom.ts';
export { upsertProgramSourceBinding } from './setup/sources.ts';
export { recordRoomRequest } from './requests/submitRequest.ts';
export { publishRoomArtifact } from './artifacts/publishRoomArtifact.ts';
export { listInstalledPrograms } from './workspace/crew/installedPrograms.ts';
export {
  acceptedSetupRevision,
  automaticCaseMayStart,
  quickBooksCompanyOf,
  READY_MADE_SETUP,
  roomQuickBooksCompany,
} from './requests/caseQueue.ts';
export { renderCharterBlock } from './definitions/renderCharterBlock.ts';
