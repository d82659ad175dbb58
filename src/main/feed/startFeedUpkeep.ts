import { feedItems, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { archiveStaleFeedItems } from './feedStore.ts';

const log = createLogger('feed');

const DAY_MS = 24 * 60 * 60_000;

async function archive(): Promise<void> {
  try {
    const workspaces = getDb().selectDistinct({ id: feedItems.workspaceId }).from(feedItems).all();
    for (const { id } of workspaces) await archiveStaleFeedItems(id);
  } catch (err) {
    log.warn({ err }, 'Old cards of Home could not be archived (non-fatal)');
  }
}

/** Archives the old cards that their owner has dealt with, now and once a day. Returns what stops it. */
export function startFeedUpkeep(): () => void {
  void archive();
  const timer = setInterval(() => void archive(), DAY_MS).unref();
  return () => clearInterval(timer);
}
