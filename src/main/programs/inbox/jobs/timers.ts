/** What the Inbox does by itself. Its regular checks are the room's, not these timers'. */
import { getDb, programRoomInstances as rooms } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomBackgroundChecksEffective } from '#main/rooms/jobs/index.ts';
import { INBOX_PRUNE_INTERVAL_MS, INBOX_SHADOW_INTERVAL_MS } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { onWorkChanged } from '../cards/cardSync.ts';
import { inboxCardsOn, inboxLedgerJobsOn } from '../common.ts';
import { inboxLedgerHealth } from '../views/health.ts';
import { runInboxCycle, type InboxDeps } from './cycle.ts';
import { pruneInboxLedger } from './retention.ts';
import { verifiedConnectionId } from '../views/connection.ts';

const log = createLogger('inbox');

/** Time for the connections to come back. */
const LAUNCH_DELAY_MS = 20_000;

const inboxWorkspaces = (): string[] =>
  getDb()
    .selectDistinct({ workspaceId: rooms.workspaceId })
    .from(rooms)
    .all()
    .map(({ workspaceId }) => workspaceId)
    .filter(inboxLedgerJobsOn);

/** With cards on, it only catches up at launch. Without them, a cycle syncs and sorts, and places nothing. */
export async function runInboxShadowTick(
  trigger: 'schedule' | 'launch',
  deps: InboxDeps = {},
): Promise<void> {
  for (const workspaceId of inboxWorkspaces()) {
    try {
      if (!verifiedConnectionId(workspaceId)) continue;
      const isDue =
        !inboxCardsOn(workspaceId) ||
        (trigger === 'launch' && roomBackgroundChecksEffective(workspaceId, INBOX_PROGRAM_ID));
      if (isDue) await runInboxCycle({ ...deps, workspaceId, trigger });
    } catch (err) {
      log.warn({ err, workspaceId }, 'Inbox ledger cycle threw');
    }
  }
}

function pruneInbox(): void {
  try {
    pruneInboxLedger();
  } catch (err) {
    log.warn({ err }, 'Inbox ledger prune failed');
  }
}

/** Not at the start: it counts the mails of years while the owner begins to work. */
function logInboxHealth(): void {
  try {
    for (const workspaceId of inboxWorkspaces()) {
      const health = inboxLedgerHealth(workspaceId);
      if (!health) continue;
      const { total, onWork, needYou, couldNotRead, unsorted, lastSyncAt } = health;
      log.info({ workspaceId, total, onWork, needYou, couldNotRead, unsorted, lastSyncAt }, health.line);
    }
  } catch (err) {
    log.warn({ err }, 'Inbox ledger health log failed');
  }
}

function runInboxDailyChores(): void {
  pruneInbox();
  logInboxHealth();
}

/** Returns what stops them. */
export function startInboxJobs(): () => void {
  const tick = (trigger: 'schedule' | 'launch') => () =>
    void runInboxShadowTick(trigger).catch((err: unknown) => log.warn({ err }, 'Inbox ledger cycle threw'));
  eventBus.on('program.room.work_changed', onWorkChanged);
  const timers = [
    setInterval(tick('schedule'), INBOX_SHADOW_INTERVAL_MS).unref(),
    setInterval(runInboxDailyChores, INBOX_PRUNE_INTERVAL_MS).unref(),
    setTimeout(tick('launch'), LAUNCH_DELAY_MS).unref(),
  ];
  pruneInbox();
  return () => {
    for (const timer of timers) clearTimeout(timer);
    eventBus.off('program.room.work_changed', onWorkChanged);
  };
}
