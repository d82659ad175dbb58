import {
  getAuthSessionGeneration,
  orgFetch,
  signedInUser,
  startConnections,
} from '#main/connections/index.ts';
import { startDatasetUpkeep } from '#main/datasets/index.ts';
import { startAuditUpkeep } from '#main/db/index.ts';
import { finishExports } from '#main/documents/index.ts';
import { startEmailChannelWorker } from '#main/email/index.ts';
import { hookScheduler, keepHeldMessages, keepHeldWork, webhookServer } from '#main/engine/index.ts';
import { startFeedUpkeep } from '#main/feed/index.ts';
import { tellWhileAway } from '#main/home/index.ts';
import { startKnowledgeUpkeep, startVaultUpkeep, urlSyncService } from '#main/knowledge/index.ts';
import { startDesktopArmReporting } from '#main/models/index.ts';
import { startAnalytics } from '#main/analytics/index.ts';
import { keepMailboxAddresses } from '#main/plans/index.ts';
import { startExpenseWork } from '#main/programs/expenses/index.ts';
import { startRfpWork } from '#main/programs/rfp/index.ts';
import { startRoomWork } from '#main/rooms/index.ts';
import { startWorkbenchUpkeep } from '#main/tools/index.ts';
import type { GuardedStep } from './guardedSteps.ts';
import { migrateEveryWorkspace } from './runDataMigrations.ts';
import { initAutoUpdater } from './updates/index.ts';

const account = {
  userId: () => signedInUser()?.id ?? null,
  sessionGeneration: getAuthSessionGeneration,
  fetch: orgFetch,
};

/** What starts half a second after the window first shows. In order. */
export const backgroundServices: readonly GuardedStep[] = [
  // First, so that exports have the time in which all else stops.
  { warning: 'Exports will not be finished when Tavrin ends', run: () => finishExports },
  // Before the connections, of which it may add some.
  { warning: 'Data migrations failed (non-fatal)', run: migrateEveryWorkspace },
  { warning: 'The audit log could not be kept within its limits (non-fatal)', run: startAuditUpkeep },
  { warning: 'Old evidence and staged records could not be removed (non-fatal)', run: startWorkbenchUpkeep },
  { warning: 'Expired datasets could not be removed (non-fatal)', run: startDatasetUpkeep },
  { warning: 'Old cards of Home could not be archived (non-fatal)', run: startFeedUpkeep },
  {
    warning: 'Organization reporting could not initialize; local work is unaffected',
    run: () => startDesktopArmReporting(account),
  },
  { warning: 'Analytics init failed (non-fatal)', run: startAnalytics },
  { warning: 'URL sync start failed (non-fatal)', run: () => urlSyncService.start() },
  { warning: 'Interrupted folder syncs could not be marked (non-fatal)', run: startVaultUpkeep },
  { warning: 'The knowledge base will not be kept up to date (non-fatal)', run: startKnowledgeUpkeep },
  { warning: 'Auto-updater init failed (non-fatal)', run: () => initAutoUpdater() },
  { warning: 'The connections could not be brought back (non-fatal)', run: startConnections },
  { warning: "The owner's own addresses may not be known (non-fatal)", run: keepMailboxAddresses },
  // After the connections, which the work needs.
  { warning: 'Rooms will not work in the background (non-fatal)', run: startRoomWork },
  { warning: 'The room for bids will not work in the background (non-fatal)', run: startRfpWork },
  { warning: 'Schedules will not start any work (non-fatal)', run: () => hookScheduler.start() },
  { warning: 'Held work will not go on by itself (non-fatal)', run: keepHeldWork },
  { warning: 'Answers that are no longer wanted will go on waiting (non-fatal)', run: keepHeldMessages },
  { warning: 'Webhooks will not start any work (non-fatal)', run: () => webhookServer.start() },
  {
    warning: 'Accounting rooms will not read their expenses by themselves (non-fatal)',
    run: startExpenseWork,
  },
  { warning: 'Rooms will not read or send email (non-fatal)', run: startEmailChannelWorker },
  { warning: 'Nothing will be told while the window is closed (non-fatal)', run: tellWhileAway },
];
