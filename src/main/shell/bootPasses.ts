import { provideAuthoring, startAuthoring } from '#main/authoring/index.ts';
import { getSqlite } from '#main/db/index.ts';
import { startExecutionEngine, startHooks, startOwnerGates } from '#main/engine/index.ts';
import { cleanupOrphanedTempFiles } from '#main/files/index.ts';
import { provideFeedRanking } from '#main/home/index.ts';
import { failInterruptedResearch } from '#main/knowledge/index.ts';
import { runBlocknoteContentMigration } from '#main/lib/index.ts';
import { storeOfflineKeys } from '#main/models/index.ts';
import { reconcileInstalledPacks } from '#main/packs/index.ts';
import { provideExpenses, recoverExpenses } from '#main/programs/expenses/index.ts';
import { recoverInboxLedger, registerInboxProgram } from '#main/programs/inbox/index.ts';
import { provideRfp, recoverRfp } from '#main/programs/rfp/index.ts';
import { provideRooms, recoverRooms } from '#main/rooms/index.ts';
import { AgentRuntime } from '#main/runtime/index.ts';
import {
  finishInterruptedDeletions,
  recoverDeadChatTurns,
  registerContractObservers,
} from '#main/services/index.ts';
import type { GuardedStep } from './guardedSteps.ts';

/** What picks up interrupted work once the database is open, before the window stands. In order. */
export const bootPasses: readonly GuardedStep[] = [
  {
    // Before anything takes up the work of a workspace that is gone.
    warning: 'The deletion of a project could not be finished (tried again at the next start)',
    run: finishInterruptedDeletions,
  },
  {
    // Early, so that whatever follows finds texts in today's format.
    warning: 'Content migration failed (non-fatal)',
    run: () => void runBlocknoteContentMigration(getSqlite()),
  },
  {
    warning: 'Unfinished uploads could not be removed (non-fatal)',
    run: () => void cleanupOrphanedTempFiles(),
  },
  { warning: 'Interrupted company research could not be closed (non-fatal)', run: failInterruptedResearch },
  { warning: 'Installed packs could not be brought up to date (non-fatal)', run: reconcileInstalledPacks },
  {
    warning: 'The keys of the stood-in AI models could not be stored',
    run: () => {
      if (process.env.TAVRIN_OFFLINE === '1') storeOfflineKeys(process.env);
    },
  },
  { warning: 'Agents cannot ask for approval or answers', run: () => void startOwnerGates() },
  { warning: 'Home cannot put its cards in order', run: provideFeedRanking },
  { warning: 'Rooms cannot work', run: provideRooms },
  { warning: 'Interrupted writes to Gmail could not be settled (non-fatal)', run: recoverInboxLedger },
  { warning: 'The Inbox will not sort email (non-fatal)', run: registerInboxProgram },
  { warning: 'The search for bids cannot work', run: provideRfp },
  { warning: 'Expenses can be neither read nor posted', run: provideExpenses },
  { warning: 'Agents cannot be given their tools', run: provideAuthoring },
  // Before the runs, because they tell their hook how they end.
  { warning: 'Events will not start work by themselves (non-fatal)', run: startHooks },
  {
    warning: 'Interrupted and queued runs could not be taken up (non-fatal)',
    run: () => startExecutionEngine({ createRuntime: () => new AgentRuntime() }),
  },
  { warning: 'Interrupted work of the rooms could not be settled (non-fatal)', run: recoverRooms },
  { warning: 'Interrupted searches for bids could not be taken up (non-fatal)', run: recoverRfp },
  { warning: 'Interrupted imports into QuickBooks could not be settled (non-fatal)', run: recoverExpenses },
  { warning: 'Refused tool calls will not be recorded (non-fatal)', run: registerContractObservers },
  { warning: 'Workflows cannot be drafted or tested', run: startAuthoring },
  {
    warning: 'Interrupted chat turns could not be recovered (non-fatal)',
    run: async () => {
      await recoverDeadChatTurns();
    },
  },
];
