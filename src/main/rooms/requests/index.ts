export {
  acceptedSetupRevision,
  automaticCaseMayStart,
  getProgramRoomQueueState,
  quickBooksCompanyOf,
  READY_MADE_SETUP,
  roomQuickBooksCompany,
  selectedRoomQuickBooksBinding,
  setProgramRoomQueueProcessing,
} from './caseQueue.ts';
export { listRoomConversation } from './conversation.ts';
export { resolveRoomConversationSource } from './conversationSource.ts';
export { resolveProgramRoomRequestScope } from './executionScope.ts';
export { captureRoomExecutionSelection, listRoomExecutionChoices } from './executionSelection.ts';
export { getRoomRunSetup, saveRoomRunSetup } from './firstTask.ts';
export { coarseRunPhase, openCardRun, requestAndRun, requestOfRun, runInput } from './requestRows.ts';
export { isApprovedExpenseCommit, roomQueueEnabled } from './roomQueue.ts';
export { followRoomRun, getRoomRunSnapshot } from './runSnapshot.ts';
export { listProgramRoomRequests } from './servedRequest.ts';
export { stableId } from './stableId.ts';
export {
  dismissStoppedRoomRequest,
  resumeBudgetPausedRoomRuns,
  resumeStoppedRoomRequest,
  stopRoomRequest,
} from './stoppedRequests.ts';
export { recordRoomRequest, submitProgramRoomRequest } from './submitRequest.ts';
