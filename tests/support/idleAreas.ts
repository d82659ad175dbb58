import { connectionHealthWatcher } from '#main/contracts/authoringHealth.ts';
import { browserDownloads } from '#main/contracts/browserDownloads.ts';
import { browserHost } from '#main/contracts/browserHost.ts';
import { credentialVault } from '#main/contracts/credentials.ts';
import { appWindows } from '#main/contracts/desktop.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { roomBudgets, toolTraceLimits } from '#main/contracts/models.ts';
import { patternMemory } from '#main/contracts/patternMemory.ts';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { feedRanking, programReporting, rfpRecords } from '#main/contracts/feed.ts';
import { roomBindings } from '#main/contracts/roomBindings.ts';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import { roomReplyUpkeep } from '#main/contracts/startupWork.ts';
import { roomUsageSource } from '#main/contracts/usageSources.ts';

/**
 * For members whose result nobody uses. Where a promise is expected, an async function stands
 * instead, so that a caller can await it.
 */
const nothing = () => {};

/** Only the named members exist: a test that reaches any other has to start the real area. */
const idle = <Area extends object>(handle: Area, members: Partial<Area>) =>
  void provide(handle, members as Area);

/**
 * The application provides these at start-up. A test or measurement of one area finds the others as they are
 * while nothing happens: no window, no sign-in, no run, no chat, no hook.
 */
export function provideIdleAreas(): void {
  // A fresh empty list: taking its first element gives undefined, the case that callers must
  // handle before a window exists.
  idle(appWindows, { all: () => [] });
  // The three answers agree with each other: no stored row, not signed in, and a token request
  // that resolves to null instead of rejecting.
  idle(credentialVault, {
    readCredentialRow: () => null,
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
  });
  idle(browserHost, { closeHost: async () => {}, deleteProfile: async () => {} });
  idle(browserDownloads, { folderOf: () => null });
  // The same limit whichever tool is asked about.
  idle(toolTraceLimits, { getMaxTracePayloadCharsForTool: () => 2000 });
  idle(patternMemory, { pruneStalePatterns: async () => {} });
  idle(inputGates, { hasPending: () => false, recordChatAnswer: () => false, provide: () => false });
  idle(executionEngine, {
    cancelRun: nothing,
    dequeueNext: nothing,
    wakeQueuedRuns: nothing,
    // Resolves at once, so a run that awaits its place goes on without queueing.
    regainPlace: async () => {},
    inputAnswered: nothing,
    // False for each tool, so nothing passes as approved unless a test arranges it.
    isToolAutoApprovedForRun: () => false,
  });
  idle(planAuthoring, {
    computeAuthoringAgenda: () => undefined,
    formatSemanticIrSessionSnapshot: () => undefined,
    formatRequiredToolPromptSection: () => '',
    // Hands back the very list it was given, so the caller's tools stay as they were.
    applyAuthoringPlannerToolExposure: (tools) => tools,
    workedExample: '{}',
    deriveRequiredToolManifest: () => [],
    hasSingleBus: () => undefined,
    recordDraftAttempt: nothing,
    confirmDraft: nothing,
  });
  idle(connectionHealthWatcher, { notifyConnectionHealthFlip: async () => {} });
  idle(playbookTriggers, { syncPlaybookTrigger: nothing });
  idle(roomBindings, {
    invalidateProgramRoomSetupBindingsForConnection: nothing,
    forgetConnectionInRooms: nothing,
  });
  idle(roomBudgets, { reserveForCall: () => undefined });
  idle(roomUsageSource, { listRooms: () => [] });
  // The zero counts fit the empty room list above.
  idle(roomReplyUpkeep, { checkUnconfirmedRoomReplies: async () => ({ checked: 0, completed: 0 }) });
  idle(programDirectory, { hasProgram: () => false, roomName: () => undefined });
  idle(rfpCollection, {
    beginSearch: () => undefined,
    modelAllowance: () => undefined,
    stageAnswer: () => null,
    milestones: () => null,
  });
  idle(feedRanking, { rankFeedSafe: async () => {} });
  idle(programReporting, { reportsThroughRecords: () => false });
  idle(rfpRecords, { admitRfpCard: () => undefined, promoteRfpFeedItem: nothing });
  idle(rfpCandidates, { resolve: () => undefined, project: () => undefined, isAssessed: () => false });
  idle(scheduler, { reload: nothing });
}
