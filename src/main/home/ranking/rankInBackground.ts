/** Who asks for a ranking needs only this: the ranker itself reads the cards that ask for it, and loads later. */
import { feedRanking } from '#main/contracts/feed.ts';
import { provide } from '#main/contracts/service.ts';
import { feedRankConfig } from '#main/feed/index.ts';
import { getHomeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('feed-rank');

const inFlight = new Set<string>();
const failedAt = new Map<string, number>();
const endedAt = new Map<string, number>();
const scheduled = new Map<string, NodeJS.Timeout>();

export const isRankingInFlight = (workspaceId: string): boolean => inFlight.has(workspaceId);

const loadRanker = () => import('./rankFeed.ts');

/** The pass that the owner asks for. Returns how many cards it judged, and fails when it does. */
export const rankNow = async (workspaceId: string): Promise<number> =>
  (await loadRanker()).rankFeed({ workspaceId });

/** One pass, unless one is under way: the next occasion ranks what has come since. Never rejects. */
export async function rankFeedSafe(workspaceId: string): Promise<void> {
  if (inFlight.has(workspaceId)) return;
  inFlight.add(workspaceId);
  try {
    const { rankFeed } = await loadRanker();
    await rankFeed({ workspaceId, onlyChanged: true });
    failedAt.delete(workspaceId);
  } catch (err) {
    failedAt.set(workspaceId, Date.now());
    log.warn({ err, workspaceId }, 'rankFeedSafe failed (non-fatal)');
  } finally {
    endedAt.set(workspaceId, Date.now());
    inFlight.delete(workspaceId);
  }
}

/**
 * For the changes in what waits for the owner. Home looks for them every few seconds, and each pass costs: so one
 * waits until they have settled, and keeps its distance from the last one.
 */
export function scheduleRankFeed(workspaceId: string): void {
  if (!getHomeFlag(workspaceId, 'home.curator')) return;
  const { debounceMs, pauseMs, coolDownMs } = feedRankConfig();
  const now = Date.now();
  if (now - (failedAt.get(workspaceId) ?? -Infinity) < coolDownMs) return;
  const pause = (endedAt.get(workspaceId) ?? -Infinity) + pauseMs - now;
  clearTimeout(scheduled.get(workspaceId));
  const timer = setTimeout(
    () => {
      scheduled.delete(workspaceId);
      void rankFeedSafe(workspaceId);
    },
    Math.max(debounceMs, pause),
  );
  scheduled.set(workspaceId, timer.unref());
}

/** Lets whatever writes or answers a card ask for a new order. What it returns drops the scheduled passes. */
export function provideFeedRanking(): () => void {
  provide(feedRanking, { rankFeedSafe });
  return () => {
    for (const timer of scheduled.values()) clearTimeout(timer);
    scheduled.clear();
  };
}
