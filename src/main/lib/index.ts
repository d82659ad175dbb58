export * from './documents/index.ts';
export * from './events/index.ts';
export * from './flags/index.ts';
export * from './schedules/index.ts';
export * from './search/index.ts';
export { describeWorkspaceResources } from './describeWorkspaceResources.ts';
export { ServiceError } from './ServiceError.ts';
export { compilePattern, matchPattern, type PatternOutcome } from './matchPattern.ts';
export { keptUntilWrite } from './keptUntilWrite.ts';
export { lookUpWith, resolveAll, type Resolver } from './net/lookUp.ts';
export { isPrivateAddress } from './net/publicAddress.ts';
export { runWorkerOnce, WorkerStopped } from './runWorkerOnce.ts';
export { runInSandbox, type SandboxAnswer } from './sandbox/runInSandbox.ts';
export {
  checkPromptInjection,
  MAX_USER_MESSAGE_LENGTH,
  messagesForModel,
  screenMessage,
} from './checkPromptInjection.ts';
export { isTextExtractable, withOccurrences } from './mail/attachments.ts';
export { formatSize } from './mail/attachments.ts';
export { usageScope, type UsageAttribution } from './events/usageScope.ts';
