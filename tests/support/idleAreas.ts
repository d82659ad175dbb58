import { agentRuntime } from '#main/contracts/agents.ts';
import { connectionHealthWatcher } from '#main/contracts/authoringHealth.ts';
import { authoringTurns } from '#main/contracts/authoringTurns.ts';
import { browserDownloads } from '#main/contracts/browserDownloads.ts';
import { browserHost } from '#main/contracts/browserHost.ts';
import { credentialVault } from '#main/contracts/credentials.ts';
import { dependencyReceipts } from '#main/contracts/deletedRuns.ts';
import { appWindows } from '#main/contracts/desktop.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { finalizationCritic } from '#main/contracts/finalizationCritic.ts';
import { inputGates, sessionWatchers } from '#main/contracts/inputGates.ts';
import { toolTraceLimits } from '#main/contracts/models.ts';
import { lifecycleObservers } from '#main/contracts/observers.ts';
import { patternMemory } from '#main/contracts/patternMemory.ts';
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';

const nothing = () => {};

/** Only the named members exist: a test that reaches any other has to start the real area. */
const idle = <Area extends object>(handle: Area, members: Partial<Area>) =>
  void provide(handle, members as Area);

/**
 * The application provides these at start-up. A test or measurement of one area finds the others as they are
 * while nothing happens: no window, no sign-in, no run, no chat, no hook.
 */
export function provideIdleAreas(): void {
  idle(appWindows, { all: () => [] });
  idle(credentialVault, {
    readCredentialRow: () => null,
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
  });
  idle(browserHost, { closeHost: async () => {}, deleteProfile: async () => {} });
  idle(browserDownloads, { folderOf: () => null });
  idle(toolTraceLimits, { getMaxTracePayloadCharsForTool: () => 2000 });
  idle(patternMemory, { pruneStalePatterns: async () => {} });
  idle(finalizationCritic, { criticCall: async () => ({ unsupported: [] }) });
  idle(agentRuntime, { abortChat: async () => false, isChatSessionActive: () => false });
  idle(inputGates, { hasPending: () => false, recordChatAnswer: () => false, provide: () => false });
  idle(sessionWatchers, { watch: () => nothing });
  idle(lifecycleObservers, { observeBefore: () => ({ after: nothing, error: nothing }) });
  idle(executionEngine, {
    cancelRun: nothing,
    wakeQueuedRuns: nothing,
    regainPlace: async () => {},
    inputAnswered: nothing,
    isToolAutoApprovedForRun: () => false,
  });
  idle(playbookRuns, {
    decideRunOutputDocument: () => ({ save: true, reason: 'idle' }),
    summarizeRunEvidence: () => ({
      totalToolCalls: 0,
      structuralResults: 0,
      rawResults: 0,
      unknownResults: 0,
      failedResults: 0,
      deniedResults: 0,
      recentFailures: [],
    }),
  });
  idle(planAuthoring, {
    computeAuthoringAgenda: () => undefined,
    formatSemanticIrSessionSnapshot: () => undefined,
    formatRequiredToolPromptSection: () => '',
    applyAuthoringPlannerToolExposure: (tools) => tools,
    workedExample: '{}',
  });
  idle(authoringTurns, {
    deriveRequiredToolManifest: () => [],
    hasSingleBus: () => undefined,
    recordDraftAttempt: nothing,
    confirmDraft: nothing,
  });
  idle(connectionHealthWatcher, { notifyConnectionHealthFlip: async () => {} });
  idle(playbookTriggers, { syncPlaybookTrigger: nothing });
  idle(dependencyReceipts, { markRunDeleted: nothing });
  idle(scheduler, { reload: nothing });
}
