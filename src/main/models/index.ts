export { isManagedRouteAvailable, managedProxyUrl, onlineServiceUrl } from './callAccess.ts';
export { computeCost } from './catalog/computeCost.ts';
export { computeCost as computeReportCost } from './catalog/costReport.ts';
export { ClassifiedError, classifyError } from './errors/classifyError.ts';
export {
  explainModelFailure,
  isKeyFailure,
  isTooLong,
  modelFailureIn,
} from './errors/explainModelFailure.ts';
export {
  getLlmStreamIdleTimeoutMs,
  LLM_STREAM_IDLE_ABORT_REASON,
  withLlmStreamIdleTimeout,
} from './gateway/idleTimeout.ts';
export { llmGateway, type ProviderState } from './gateway/llmGateway.ts';
export { ImagesUnavailableError, ModelUnavailableError } from './gateway/ModelUnavailableError.ts';
export { hasAnsweredLast, vendorNameOf } from './gateway/vendorOutcomes.ts';
export type {
  LlmImage,
  LlmMessage,
  LlmStopReason,
  LlmStreamChunk,
  LlmStreamRequest,
  LlmThinking,
  LLMTool,
  LlmToolCall,
  LlmToolResult,
  LlmUsage,
} from './gateway/types.ts';
export { buildLLMHistory, reconstructAssistantTurn, type StoredChatRow } from './history/buildLLMHistory.ts';
export { describeShape } from './history/describeShape.ts';
export {
  callLLMAndParse,
  callLLMForText,
  callLLMForTextAndUsage,
  SchemaMismatchError,
  type StructuredCallOptions,
} from './text/callLLMAndParse.ts';
export { extractJsonBlock, modelJsonText, parseJsonLenient } from './text/jsonFromText.ts';
export { readApiKeyCheck } from './keys/apiKeyChecks.ts';
export {
  API_KEY_KEYS,
  API_KEY_PROVIDER_NAMES,
  API_KEY_PROVIDERS,
  deleteApiKey,
  getApiKey,
  getApiKey as getStoredApiKey,
  storeApiKey,
  type ApiKeyProvider,
  storeOfflineKeys,
} from './keys/apiKeys.ts';
export { answersAgain } from './keys/answersAgain.ts';
export { testApiKey } from './keys/testApiKey.ts';
export { ADDED_MAP_KEY, importedArmOrigins, recordArmOrigins } from './organization/armOrigins.ts';
export { parseStored } from './organization/storedJson.ts';
export { armReporter, startDesktopArmReporting } from './organization/desktopReporter.ts';
export { registerBackgroundJob } from './organization/backgroundJobs.ts';
export { classifyCompileError, type CompileHint } from './policy/compileModel.ts';
export { canReachModels, hasOwnKey, isRoutable, signInRequired } from './policy/isRoutable.ts';
export { isAnyRunPrivate, isPrivateRun, markRunPrivate, privateRuns } from './policy/privateRuns.ts';
export {
  modelSupportsThinking,
  resolveCompileModel,
  resolveFixedModel,
  resolveMode,
  resolveModelForTask,
  resolveStoredModelId,
} from './policy/resolveModelForTask.ts';
export type { TaskKind } from './policy/taskPolicy.ts';
export { ARM_PERIODS, type ArmPeriod } from './reports/armWindow.ts';
export { buildArmReport } from './reports/buildArmReport.ts';
export { buildAgentReport, buildAgentSummaryLine, buildRoomSummaryLine } from './reports/summaryLines.ts';
export * from './usage/costReports.ts';
export { lastTurnCost } from './usage/lastTurnCost.ts';
export { recordGenerationUsage, recordUsage } from './usage/recordUsage.ts';
export { checkMonthlyBudget, monthlyBudget, withinBudget } from './usage/monthlyBudget.ts';
export { currentUsageAttribution, withUsageAttribution } from './usage/usageAttribution.ts';
export { retryWithBackoff } from './errors/retryWithBackoff.ts';
export { workspaceNameOf } from './organization/reportingCycle.ts';
export { draftWithModel, modelForDrafts } from './text/draftWithModel.ts';
export { roomsOfRequestedRuns, roomsOfResponsibilities } from './reports/rooms.ts';
export { askModel } from './askModel.ts';
