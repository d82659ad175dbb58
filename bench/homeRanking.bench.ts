/*
 * Fills a database with 9,000 runs and 30,000 cards spread over a year, then times the ranking of
 * the feed and measures how long archiving old cards blocks. Archiving comes last because it
 * changes the cards, and the ranking is meant to meet all of them.
 */
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, getSqlite, timestamp, workflowRuns } from '#main/db/index.ts';
import { archiveStaleFeedItems } from '#main/feed/feedStore.ts';
import { rankFeed } from '#main/home/ranking/rankFeed.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { measureBlocks, timed, type Figure } from './measuring.ts';

const CARDS = 30_000;
const RUNS = 9000;
const DAYS = 365;
const DAY_MS = 86_400_000;
const WORKSPACE = 'w';

/** A year of cards that nobody cleared away, most of them records with a payload. */
function addCards(): void {
  const columns = `id, workspace_id, run_id, playbook_id, item_key, topic, headline, teaser, importance, rank_score,
    ranked_at, record_type, payload, opened_at, created_at`;
  const insert = getSqlite().prepare(
    `INSERT INTO feed_items (${columns}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const now = Date.now();
  // A single transaction spares a commit for each of the 39,000 rows, and the statement for the
  // cards is prepared once and used again.
  getDb().transaction((db) => {
    for (let i = 0; i < RUNS; i++) {
      db.insert(workflowRuns)
        .values({ id: `r${i}`, workspaceId: WORKSPACE, agentId: `a${i % 20}`, startTime: timestamp() })
        .run();
    }
    for (let i = 0; i < CARDS; i++) {
      const importance = (i * 7) % 100;
      // Spreads the cards evenly back from now: card 0 is new and card 15,000 is 182.5 days old.
      const at = timestamp(now - (i / CARDS) * DAYS * DAY_MS);
      // Two cards in three are records with a payload of some 1,500 characters; the third has
      // neither type nor payload.
      const record = i % 3 ? ['rfp_opportunity', JSON.stringify({ text: 'x'.repeat(1500) })] : [null, null];
      const texts = [`Topic ${i % 60}`, `Headline ${i}`, 'A teaser of some length. '.repeat(6)];
      const ids = [`card-${i}`, WORKSPACE, `r${i % RUNS}`, `p${i % 40}`, `k${i}`];
      // The values go in by position and must keep the order of the column list. Every fourth card
      // has no opening time, and runs repeat after 9,000 cards: cards 0 and 9,000 share run r0.
      insert.run(...ids, ...texts, importance, importance, at, ...record, i % 4 ? null : at, at);
    }
  });
}

/** What a ranking of Home costs besides its model call: no key is stored here, so there is none. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    addCards();
    // An untimed ranking comes first, so the timed ones meet cards that have been ranked before.
    await rankFeed({ workspaceId: WORKSPACE });
    return [
      await timed('ranking of 30,000 cards', 100, () => rankFeed({ workspaceId: WORKSPACE })),
      ...(await measureBlocks('cards of a year archived', () => archiveStaleFeedItems(WORKSPACE), 50)),
    ];
  } finally {
    connection.sqlite.close();
  }
}
