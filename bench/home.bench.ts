/*
 * Fills a workspace with 20,000 feed cards, their runs, dismissals and the work of a reviewing
 * room, then times the listing of cards and the choice of what Home shows. The filling happens in
 * one transaction, and the content is checked before anything is measured. Each figure is the mean
 * of 20 calls.
 */
import { sql } from 'drizzle-orm';
import { programReporting } from '#main/contracts/feed.ts';
import { provide } from '#main/contracts/service.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { getDb, INSTALLED_PACKS_KEY, timestamp, upsertSetting } from '#main/db/index.ts';
import { listFeedItems, setHomeCardDismissed } from '#main/home/index.ts';
import { addReviewingRoom, itemOf } from '#main/rooms/reviews/review.fixture.ts';
import { composeHomeSurface, expandProgramWorkItems } from '#shared/home/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { computed, type Figure } from './measuring.ts';

const CARDS = 20_000;
const REMOVED = 2000;
const MAILS = 1000;
const TIMES = 20;

/** Years of cards that nobody removed, each with its run, beside a pack that reports through records. */
function fill(): string {
  const room = addReviewingRoom();
  const { workspaceId } = room;
  const createdEntityIds = {
    agentIds: [],
    playbookIds: ['playbook-1'],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const scout = { packId: 'scout', installedAt: timestamp(), landingPlaybookId: null, createdEntityIds };
  upsertSetting(workspaceId, INSTALLED_PACKS_KEY, JSON.stringify({ scout }));
  const db = getDb();
  // One statement counts i from 0 to 19,999 and makes a card of each. Card 7 belongs to playbook-7
  // and topic 7, has importance 7 and rank 7 % 7 * 12 = 0, is 70 minutes old and, being odd, is a
  // bid record. The oldest card is about 139 days old.
  db.run(sql`
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${CARDS - 1})
    INSERT INTO feed_items (id, workspace_id, run_id, playbook_id, item_key, topic, headline, teaser, lede,
      importance, rank_score, created_at, record_type, payload, dedup_key)
    SELECT 'card-' || i, ${workspaceId}, 'feed-run-' || i, 'playbook-' || (i % 60), i, 'Topic ' || (i % 30),
      'Flour is dearer', 'Rye and spelt rise in April.', ${'A long paragraph. '.repeat(60)},
      i % 100, i % 7 * 12, strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || (i * 10) || ' minutes'),
      iif(i % 2, 'rfp_opportunity', NULL), '{"agency":"City of Mill"}', i FROM n`);
  // Takes the runs from the cards, so it must come after them. One row in fifty is given the
  // planner as its agent, the others the baker.
  db.run(sql`
    INSERT INTO workflow_runs (id, workspace_id, playbook_id, agent_id, start_time)
    SELECT run_id, workspace_id, playbook_id, iif(rowid % 50, 'baker', 'playbook-planner-w'), created_at
    FROM feed_items WHERE run_id LIKE 'feed-run-%'`);
  // Card 0 is the newest, so these 2,000 dismissals hit the top of the list, where a query for the
  // first page has to step over them.
  for (let card = 0; card < REMOVED; card++) setHomeCardDismissed(workspaceId, `feed:card-${card}`, true);

  const needing = Array.from({ length: 20 }, (_, n) => room.needing(`work-${n}`));
  const cleared = Array.from({ length: MAILS }, (_, n) => itemOf(`${n}`));
  // One run of the room finishes with 100 items: 20 that need someone and 80 cleared ones.
  room.finish(room.begin(), [...needing, ...cleared.slice(0, 80)]);
  return workspaceId;
}

/** What Home asks for every few seconds. */
export async function run(): Promise<Figure[]> {
  setConnection(createTestDatabase(), true);
  // Names playbook-1, the one listed in the installed pack above, as reporting through records.
  // The cards of that playbook have odd numbers, so they are all bid records.
  provide(programReporting, { reportsThroughRecords: (_workspace, id) => id === 'playbook-1' });
  const workspaceId = getDb().transaction(fill);
  const measure = (name: string, limit: number, work: () => unknown): Figure => {
    // The first call is not counted, so preparing statements and filling caches stays out of the
    // mean.
    work();
    const start = computed();
    for (let left = TIMES; left > 0; left--) work();
    return { name, value: (computed() - start) / TIMES, unit: 'ms', limit };
  };
  const page = (surface: 'home' | 'all', recordType?: string) =>
    listFeedItems(workspaceId, { limit: 50, offset: 0, surface, recordType });
  const { items, total } = listFeedItems(workspaceId, { limit: 200, offset: 0, surface: 'home' });
  // Guards against measuring the wrong thing: at most 18,000 cards may be left after the
  // dismissals, and the room's work must be among the 200 listed.
  if (total > CARDS - REMOVED || !items.some(({ programWork }) => programWork?.length))
    throw new Error('Home shows other cards than it should');
  return [
    measure(`Home's cards among ${CARDS}`, 20, () => page('home')),
    measure(`one kind of record among ${CARDS}`, 20, () => page('all', 'rfp_opportunity')),
    measure('choosing what Home shows of 200 cards', 2, () =>
      composeHomeSurface([], expandProgramWorkItems(items), { programs: [], budgeted: true }),
    ),
  ];
}
