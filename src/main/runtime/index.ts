export { AgentRuntime } from './AgentRuntime.ts';
export { askAgain, type WaitingCall } from './chat/askAgain.ts';
export {
  chatHistory,
  getChatMessages,
  getChatMessageTrace,
  hasArrived,
  isOnPrivateRoute,
  type ListedChatMessage,
} from './chat/chatMessages.ts';
export {
  createChatFromRun,
  createChatSession,
  deleteChatSession,
  listChatSessions,
  updateChatSession,
  type ChatSession,
  type ListedChatSession,
} from './chat/chatSessions.ts';
export { followChat, followWaitingChats } from './chat/followChat.ts';
export { incognitoChatStore } from './chat/IncognitoChatStore.ts';
export { routeAgent, type RoutedAgent } from './chat/routeAgent.ts';
export { saveCutOffAnswers } from './chat/saveCutOffAnswers.ts';
export { sendChatMessage, type ChatMessageInput } from './chat/sendChatMessage.ts';
export {
  injectCredentials,
  type InjectionOptions,
  type InjectionResult,
} from './credentials/injectCredentials.ts';
export { redactValue, restoreSecrets } from './events/secrets.ts';
export { foldEvent, redactTraceForPersistence } from './events/traceForSaving.ts';
export {
  allowFromNowOn,
  isAllowedMessage,
  listAllowedMessages,
  offerToAllow,
  withdrawAllowedMessages,
} from './guards/dispatch/allowedMessages.ts';
export {
  isWrittenText,
  reachesPeople,
  RECIPIENT_FIELDS,
  recipientsIn,
  valuesOf,
} from './guards/dispatch/messageRecipients.ts';
export { isMarkedWork } from './guards/markedWork.ts';
export { whoGets } from './guards/dispatch/whoGets.ts';
export { coerceToolArgs } from './turn/tools/coerceToolArgs.ts';
export { closedSteps } from './guards/workflow/workflowSteps.ts';
export { generateFollowupSuggestions } from './judges/generateFollowupSuggestions.ts';
export { runJudgeLLM, type JudgeCall, type JudgeResult } from './judges/runJudgeLLM.ts';
export * from './library/index.ts';
export { startAgentRuntime } from './startAgentRuntime.ts';
export { deriveQueryClass } from './trackers/repeats/deriveQueryClass.ts';
export { type Approval, readApproval } from './turn/askOwner.ts';
export { haveThingsChanged, knownOfCall } from './turn/knownOfCall.ts';
export { noteOwnerChanges, ownersAnswer } from './turn/ownerChanges.ts';
export { pendingProgramWorkSessionId } from './turn/pendingProgramWorkSessionId.ts';
export { toolDenier } from './desk/toolDenier.ts';
export { approvesAllTools, whoIsThere, whyAsked } from './turn/tools/approveTool.ts';
export { markDraftedWorkflow } from './guards/markDraftedWorkflow.ts';
export { QUIT_NOTE, QUIT_REASON } from './turn/runTurn.ts';
export { executeRehearsalStep } from './turn/tools/executeRehearsalStep.ts';
export { listBrowserSignIns, removeBrowserSignIn, saveBrowserSignIn } from './guards/browserSignIns.ts';
export { disabledBuiltInTools, setBuiltInToolEnabled } from './context/offer/disabledBuiltInTools.ts';
export { rfpTaskCapability } from './guards/rfpTaskScope.ts';
export { observeBefore, registerObserver, type LifecycleEvent } from './turn/tools/lifecycleObservers.ts';
export { agentRuntime } from './theRuntime.ts';
