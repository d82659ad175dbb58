import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, isNotNull, isNull, lt, or, sql } from 'drizzle-orm';
import { feedRanking } from '#main/contracts/feed.ts';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { classifyFeedCategory } from '#shared/feed/index.ts';

const log = createLogger('feed');

const DAY_MS = 86_400_000;

/** Asks for a ranking and does not wait for it. Until it comes, cards stand by their importance. */
export function requestRank(workspaceId: string): void {
  void feedRanking.rankFeedSafe(workspaceId);
}

/** What the owner says of one card changes the order of the others. */
function respond(id: string, response: Partial<typeof feedItems.$inferInsert>): boolean {
  const changed = getDb()
    .update(feedItems)
    .set(response)
    .where(eq(feedItems.id, id))
    .returning({ workspaceId: feedItems.workspaceId })
    .all();
  log.debug({ id, ...response, changes: changed.length }, 'The owner responded to a card');
  for (const { workspaceId } of changed) requestRank(workspaceId);
  return changed.length > 0;
}

export const dismissFeedItem = (id: string): boolean =>
  respond(id, { state: 'dismissed', dismissedAt: timestamp() });

export const feedbackFeedItem = (id: string, feedback: 'more' | 'less' | null): boolean =>
  respond(id, { feedback });

/** It is true for the first opening alone. */
export const markFeedItemOpened = (id: string): boolean =>
  getDb()
    .update(feedItems)
    .set({ openedAt: timestamp() })
    .where(and(eq(feedItems.id, id), isNull(feedItems.openedAt)))
    .run().changes > 0;

export const markFeedItemActed = (id: string): boolean =>
  getDb().update(feedItems).set({ actedAt: timestamp() }).where(eq(feedItems.id, id)).run().changes > 0;

/** How Home puts its cards in order, and how long it keeps them. */
export const feedRankConfig = () => ({
  /** The cards that one pass shows to the model. */
  batchSize: 120,
  /** "observe" only logs what the model says. */
  mode: process.env.TAVRIN_FEED_RANK_MODE === 'observe' ? ('observe' as const) : ('tiered' as const),
  /** The order then follows from the cards themselves and from what the owner reads. */
  disabled: process.env.TAVRIN_DISABLE_FEED_RANK === '1',
  /** Less than the time between two looks at what waits for the owner, or the pass would never come. */
  debounceMs: 5000,
  /** Between passes that nobody asked for. */
  pauseMs: 5 * 60_000,
  coolDownMs: 15 * 60_000,
  profileWindowDays: 60,
  /** For news, and for cards that the owner has dealt with. */
  archiveAfterDays: 30,
});

const LOOKED_THROUGH_AT_ONCE = 250;

/**
 * News is old by then. Anything else goes only once the owner has dealt with it. Returns how many. After a year in which
 * nothing was archived that takes a while.
 */
export async function archiveStaleFeedItems(workspaceId: string): Promise<number> {
  const { state, createdAt, recordType, actedAt, dismissedAt } = feedItems;
  const oldest = timestamp(Date.now() - feedRankConfig().archiveAfterDays * DAY_MS);
  const isStale = and(
    lt(createdAt, oldest),
    or(isNull(recordType), isNotNull(actedAt), isNotNull(dismissedAt)),
  );
  let count = 0;
  for (const shown of ['active', 'dismissed'] as const) {
    const isShown = and(eq(feedItems.workspaceId, workspaceId), eq(state, shown));
    for (let last = 0; ; await nextTurn()) {
      const db = getDb();
      const cards = db
        .select({ rowid: sql<number>`rowid` })
        .from(feedItems)
        .where(and(isShown, sql`rowid > ${last}`))
        .orderBy(sql`rowid`)
        .limit(LOOKED_THROUGH_AT_ONCE)
        .all();
      const end = cards.at(-1)?.rowid;
      if (end === undefined) break;
      const isNext = sql`rowid > ${last} AND rowid <= ${end}`;
      count += db
        .update(feedItems)
        .set({ state: 'archived' })
        .where(and(isShown, isNext, isStale))
        .run().changes;
      last = end;
    }
  }
  return count;
}

const CLASSIFIED_AT_ONCE = 50;

/** Gives every card of the installation that has no category one; returns how many. Thousands take a while. */
export async function backfillFeedItemCategories(): Promise<number> {
  const { id, topic, headline, teaser } = feedItems;
  let count = 0;
  for (let last = 0; ; await nextTurn()) {
    const db = getDb();
    const cards = db
      .select({ rowid: sql<number>`rowid`, id, topic, headline, teaser })
      .from(feedItems)
      .where(and(isNull(feedItems.category), sql`rowid > ${last}`))
      .orderBy(sql`rowid`)
      .limit(CLASSIFIED_AT_ONCE)
      .all();
    if (cards.length === 0) break;
    db.transaction(() => {
      for (const card of cards) {
        const category = classifyFeedCategory(card.topic, card.headline, card.teaser);
        db.update(feedItems).set({ category }).where(eq(id, card.id)).run();
      }
    });
    count += cards.length;
    last = cards.at(-1)?.rowid ?? last;
  }
  if (count > 0) log.info({ count }, 'backfilled feed item categories');
  return count;
}
