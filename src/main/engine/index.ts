export { backgroundSourceCheckFailure } from './checks/backgroundSourceCheckFailure.ts';
export { hasOnlyAsked, keepHeldMessages, listWaitingPeople, waitsForYes } from './checks/heldMessages.ts';
export { AUTH_PAUSE_REASON, endAsFailed, finishRun, storeCost, tellOthers } from './loop/finishRun.ts';
export { classifyNonTerminalFailure } from './recovery/failureKinds.ts';
export { engineTools } from './engineTools.ts';
export { askUserTool } from './gates/askUserTool.ts';
export { chatGateStore, type ChatGateRow } from './gates/chatGateStore.ts';
export { inputGate } from './gates/InputGate.ts';
export {
  evaluateProgramRoomActionAuthority,
  generatedCardActionRequest,
  recordProgramRoomActionDecision,
  consumeProgramRoomOneTimeApproval,
  type RoomAction,
} from './outward/roomActions.ts';
export { listProgramRoomActionGrants, revokeProgramRoomActionGrant } from './outward/roomGrants.ts';
export { registerIdentityExtractor, type IdentityExtractor } from './outward/sendIdentity.ts';
export { prepareRun } from './preparation/prepareRun.ts';
export type { PlaybookCopy, RunPreparationRequest } from './preparation/request.ts';
export { deriveDispatchTriggerKind } from './recovery/deriveDispatchTriggerKind.ts';
export {
  applyConfiguredRetryPolicy,
  collectRunToolNames,
  resolveRunRetryPolicy,
  type RunTools,
} from './outward/runRetryPolicy.ts';
export { RUN_OUTPUT_ARTIFACT_TAG, saveOutputAsDocument } from './results/autoSaveArtifact.ts';
export { summarizeEventLog } from './results/eventLogSummary.ts';
export { foundBy } from './results/notAllDone.ts';
export { runOutputBaseName, runOutputDocumentName } from './results/runOutputNames.ts';
export {
  dispatchAdHocQuickRun,
  prepareAdHocQuickRun,
  type AdHocQuickRun,
} from './specialRuns/adHocQuickRun.ts';
export { startExecutionEngine } from './startExecutionEngine.ts';
export { startOwnerGates } from './startOwnerGates.ts';
export { countWorkingRuns, hasStandingWork } from './standingWork.ts';
export { stateMachine } from './stateMachine.ts';
export {
  roomStreamEvents,
  type ReplayEntry,
  type RoomRunScope,
  type StreamNotice,
} from './streams/RoomStreamEvents.ts';
export { budgetCause, causeOfFailure } from './triggers/holds/causes.ts';
export { dispatchPlaybookRun, type DispatchOptions } from './triggers/hooks/dispatchPlaybookRun.ts';
export {
  createHook,
  deleteHook,
  listHooks,
  updateHook,
  webhookAccess,
  type Hook,
  type WebhookAccess,
} from './triggers/hooks/storedHooks.ts';
export { settleMissed } from './triggers/hooks/settleMissed.ts';
export { comesAgainSoon } from './triggers/holds/missedSchedules.ts';
export { keepHeldWork } from './triggers/holds/keepHeldWork.ts';
export { hookScheduler } from './triggers/schedules/HookScheduler.ts';
export { startHooks } from './triggers/startHooks.ts';
export { createTodo, deleteTodo, type TodoRow, updateTodo } from './triggers/todos/todoChanges.ts';
export { dispatchQuickNow } from './triggers/todos/runTodo.ts';
export { listTodos, type TodoFilter } from './triggers/todos/listTodos.ts';
export { queueItems, type QueueItem } from './triggers/todos/queueItems.ts';
export { webhookServer } from './triggers/webhooks/WebhookServer.ts';
export { insertRunCommand } from './answers/insertRunCommand.ts';
export { pendingAnswer } from './answers/runCommands.ts';
export {
  answerRun,
  approveRemainingSteps,
  approveToolPrompts,
  decideStep,
  resumeRun,
  retryStep,
  steerRun,
  stepMark,
} from './answers/ownerCommands.ts';
export { followRun } from './history/followRun.ts';
export { groundValue } from './briefing/grounding.ts';
export { costOfRun, getRehearsalDetails, getRehearsalSummary, sanitizeInputs } from './history/rehearsals.ts';
export {
  countCompletedRuns,
  countRunsByStatus,
  listBriefNotifications,
  listPendingRuns,
  isRejectedByOwner,
  listRuns,
  listRunSteps,
  markBriefNotified,
  rejectedAmong,
} from './history/runLists.ts';
export { backfillSummaries, deleteRun, resyncPlaybookNames } from './history/tidying.ts';
export { ownKeySources } from './preparation/dependencies/manifestContext.ts';
export { preflightRun, startAgain, startRun } from './preparation/manualRun.ts';
export { askAboutCard, draftReply, openSourceLink } from './replies/cardActions.ts';
export { readRun, writeRun, type RunRow } from './runs.ts';
export { readStoredRun, watchRun } from './history/watchRun.ts';
export { resolveAvailableTools } from './preparation/validation/playbookAgent.ts';
export { validatePlaybook } from './preparation/validation/validatePlaybook.ts';
export { prepareRunInputs } from './briefing/runInputs.ts';

export { programRoomPayloadRevision } from './outward/roomActions.ts';
export { dispatchMcpToolCall } from './outward/dispatchMcpToolCall.ts';
export { critiquePlaybook } from './preparation/validation/critiquePlaybook.ts';
export { registerRunHost, type HostedRun, type RunEnd, type RunHost } from './hosts.ts';
export { registerPurchaseCheck } from './outward/purchaseChecks.ts';
export { registerRunExecutor, type RunExecutor } from './specialRuns/runExecutors.ts';
export { registerSerialStages, type StageOutcome } from './specialRuns/serialStages.ts';
export {
  registerHookHost,
  type HookHost,
  type JobAdmission,
  type JobClaims,
  type ScheduleFiring,
} from './triggers/hookHosts.ts';
export type { EngineContext } from './EngineContext.ts';
export { openStep, readStepEvents, writeStep } from './loop/stepRow.ts';
export { enterRunning, storedEvents } from './specialRuns/specialRun.ts';
