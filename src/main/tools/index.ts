export { builtInTools } from './builtInTools.ts';
export { resolveCredentialBucketName, resolveCredentialField } from './credentials/findCredential.ts';
export { verifyCredential, type CredentialGrade } from './credentials/verifyCredential.ts';
export { customToolRegistry } from './customTools/CustomToolRegistry.ts';
export {
  generateCustomTool,
  ToolGenerateStreamInputSchema,
  type ProposedTool,
  type ToolGenerationEvent,
} from './customTools/generateCustomTool.ts';
export {
  createCustomTool,
  deleteCustomTool,
  listCustomTools,
  updateCustomTool,
} from './customTools/storedTools.ts';
export { ToolParametersSchema } from './customTools/toolParameters.ts';
export { isMadeUpRecord } from './evidence/isMadeUpRecord.ts';
export { normalizeUrl } from './evidence/normalizeUrl.ts';
export { resolveScope, type EvidenceScope } from './evidence/resolveScope.ts';
export {
  addressesIn,
  findUrls,
  holdsAddress,
  holdsLongerAddress,
  isStrippableUrl,
  STRIPPED_URL_MARKER,
  stripUrl,
  websiteOf,
  websitesMadeUpIn,
} from './evidence/urlsInText.ts';
export { JUDGMENT_WRITER } from './judgment/llmJudgment.ts';
export { getOutputKindUserOnlyInputs, mockOutputId } from './output/outputTool.ts';
export { TODO_FIELDS } from './output/outputTodo.ts';
export { randomAvatar } from './output/randomAvatar.ts';
export {
  evaluateMcpPermission,
  evaluatePermission,
  type PermissionDecision,
} from './permissions/agentPermissions.ts';
export { assertTaskProjectBindings } from './permissions/assertTaskProjectBindings.ts';
export type { PermissionCategory } from './permissions/permissionCategories.ts';
export { defineTool, type DeclaredTool } from './registry/defineTool.ts';
export { sideEffectToClass } from './registry/sideEffectClasses.ts';
export { toolSchemaOf } from './registry/toolSchemaOf.ts';
export type {
  AuthoringMode,
  SideEffectClass,
  ToolDefinition,
  ToolExecutionContext,
  ToolInput,
  ToolReliability,
} from './registry/toolDefinition.ts';
export { toolRegistry, type ToolOfferOptions, editDistance } from './registry/ToolRegistry.ts';
export { getMaxTracePayloadCharsForTool, isReadOnlyModeTool } from './registry/toolRules.ts';
export { connectionState, waitWhileReconnecting, type RoomConnectionState } from './rooms/connectionState.ts';

export { resolveRoomRunTools, type RoomRunTools } from './rooms/resolveRoomRunTools.ts';
export {
  programRoomCanUseTool,
  roomRunAllowsTool,
  roomToolAccess,
  type RoomRunScope,
} from './rooms/roomRunAccess.ts';
export {
  PROGRAM_ROOM_BUILTIN_TOOLS,
  PROGRAM_ROOM_SESSION_TOOLS,
  PROGRAM_ROOM_SETUP_TOOLS,
  PROGRAM_ROOM_WORKFLOW_TOOLS,
} from './rooms/roomTools.ts';
export { coerceStep } from './runs/coerceStep.ts';
export {
  describeEditOperations,
  EDIT_OPERATIONS,
  isEditOperation,
  knowsEditOperations,
  type EditableKind,
  type EditOperationName,
} from './search/editOperations.ts';
export { GET_ENTITY_TYPES, getEntity } from './search/getEntity.ts';
export { searchWorkspace, type WorkspaceHit } from './search/searchWorkspace.ts';
export { startToolRegistry } from './startToolRegistry.ts';
export type { VerificationResult, VerificationWarning } from './verification/findings.ts';
export { downgradeIssuesToWarnings } from './verification/repair.ts';
export { verify, type VerificationRequest } from './verification/verify.ts';
export { announceEntity, emitTraced } from './support/emitTraced.ts';
export { REHEARSES_ITSELF } from './support/rehearsesItself.ts';
export { isBeforeOwner, originOf } from './output/outputKinds.ts';
export { resolveText } from './workspace/compareArtifacts.ts';
export { FORBIDDEN } from './workspace/saveLearning.ts';
export { chatOfTodo, followDoneInChats, todoOfChat } from './workspace/todoOfChat.ts';
export { saveArtifactVersion, saveFileVersion } from './workspace/saveArtifactVersion.ts';
export { runWorkbench, type EvidenceSummary, type EvidenceText } from './evidence/runWorkbench.ts';
export { UnsupportedFilterError, type RecordFilter } from './records/fieldConditions.ts';
export { runStaging, type StagedRecord } from './records/runStaging.ts';
export { CHAT_SEND_STREAM_PREFIX, SEND_STREAM_PREFIX } from './records/seenItems.ts';
export { markItemsSeen } from './records/seenTools.ts';
export { tryExtractStructuredOutput } from './records/normalizeJson.ts';
export { repairNearJson } from './records/repairNearJson.ts';
export { startWorkbenchUpkeep } from './startWorkbenchUpkeep.ts';
export { declaredEmitContracts, enforceEmitContracts } from './records/emitContracts.ts';
export { changedSinceShown, noteShownBlocks } from './support/shownBlocks.ts';
export {
  anyObject,
  count,
  number,
  oneOf,
  oneOfOrNone,
  optionalText,
  orNull,
  parseInput,
  partlyShown,
  requiredText,
  textOrEmpty,
  texts,
  textsOrOne,
  wantedText,
  wholeNumber,
} from './support/parseInput.ts';
export { artifactText } from './search/artifactText.ts';
export { fetchWeb } from './web/fetchWeb.ts';
export { delegationRefusal, executionRefusal, hasLimitsOfItsOwn } from './permissions/agentLimits.ts';
export { isAgentOf } from './support/isInWorkspace.ts';
export { decideRunOutputDocument, keepsDocuments } from './output/decideRunOutputDocument.ts';
export { summarizeRunEvidence, type RunEvidenceSummary } from './runs/summarizeRunEvidence.ts';
