export * from './documents/index.ts';
export * from './events/index.ts';
export * from './flags.ts';
export { isIncognitoChat, isOfIncognitoChat, keepDocumentsClosed } from './incognitoChats.ts';
export * from './schedules/index.ts';
export * from './search/index.ts';
export { describeWorkspaceResources } from './describeWorkspaceResources.ts';
export { badRequest, conflict, refusal, ServiceError } from '#shared/serviceError.ts';
export { compilePattern, matchPattern } from './matchPattern.ts';
export { countRows, hasRow } from './countRows.ts';
export { liesIn, pathsIn, placesOf, realPathOf } from './filePaths.ts';
export { hashJson, sha256 } from './hash.ts';
export {
  hasCauseEnded,
  holdOf,
  holdWork,
  knowHoldCause,
  noteCauseRemoved,
  listHeldWork,
  releaseEndedHolds,
  releaseWork,
  type HeldWork,
  type NewHold,
  type Work,
} from './heldWork.ts';
export { ownersFolder } from './ownersFolder.ts';
export { keptUntilWrite } from './keptUntilWrite.ts';
export { agentForStranger, goesByProxy, isForProxyToFind } from './net/companyProxy.ts';
export { isPrivateAddress, lookUpWith, resolveAll, type Resolver } from './net/publicAddress.ts';
export {
  hasWorkReadOutside,
  holdOutsideText,
  isWebsiteMadeUp,
  markMadeUpWebsites,
  markOutsideText,
  markWork,
  outsideTextsAmong,
  passOnOutsideText,
  unmarkOutsideText,
} from './outsideTexts.ts';
export { runWorkerOnce, WorkerStopped } from './runWorkerOnce.ts';
export { runInSandbox } from './sandbox/runInSandbox.ts';
export {
  checkPromptInjection,
  MAX_USER_MESSAGE_LENGTH,
  messagesForModel,
  screenMessage,
} from './checkPromptInjection.ts';
export { fileTypeOf, isTextExtractable, withOccurrences } from './mail/attachments.ts';
export { formatSize } from './mail/attachments.ts';
export { usageScope, type UsageAttribution } from './events/EventBus.ts';
export { bindAll, type BoundTo } from './bindAll.ts';
export { type ContextRef, parseContextRefs } from './parseContextRefs.ts';
