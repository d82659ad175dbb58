import { createLogger } from '#main/log/index.ts';
import { isProgramPaused } from '#main/rooms/definitions/index.ts';
import { isRoomSetupAhead } from '#main/rooms/setup/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { beginInboxKick, type InboxKick } from '../common.ts';
import { runInboxCycle, runInboxReviewNext } from '../jobs/cycle.ts';

const log = createLogger('inbox');

/** Starts the work of a click and does not wait for it. The work panel says that it runs, and how it ended. */
export function kickInbox(workspaceId: string, kind: InboxKick): void {
  // To look into a room that is paused, or still being set up, is no word to read mail and spend money.
  const isHeld = () =>
    isProgramPaused(workspaceId, INBOX_PROGRAM_ID) || isRoomSetupAhead(workspaceId, INBOX_PROGRAM_ID);
  if (kind === 'open' && isHeld()) return;
  const end = beginInboxKick(workspaceId, kind);
  if (!end) return;
  const work: Promise<unknown> =
    kind === 'review_next'
      ? runInboxReviewNext(workspaceId)
      : runInboxCycle({ workspaceId, trigger: kind === 'open' ? 'open' : 'manual' });
  void work
    .catch((err: unknown) => log.warn({ err, workspaceId, kind }, 'An Inbox cycle a click started failed'))
    .finally(end);
}
