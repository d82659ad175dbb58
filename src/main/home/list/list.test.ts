/*
 * Checks which cards of the feed are listed, in what order and with which details, for Home and
 * for the surface `all`. Cards, runs and bids are written straight to the tables, or by fixtures
 * where a room and its review are needed. Most tests then compare both surfaces, since Home hides
 * more than rooms and record lists do. Unless a test gives scores, the newest card comes first.
 */
import { expect, it, onTestFinished } from 'vitest';
import { programReporting } from '#main/contracts/feed.ts';
import { provide } from '#main/contracts/service.ts';
import {
  feedItems,
  getDb,
  INSTALLED_PACKS_KEY,
  rfpOpportunities,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { addCardRow } from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { reopenOpportunity, setBidDecision } from '#main/programs/rfp/opportunities/stageMoves.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom, WORKSPACE as W } from '#main/rooms/definitions/room.fixture.ts';
import { registerProgramModule, type ProgramModule } from '#main/rooms/definitions/index.ts';
import { addReviewingRoom, itemOf } from '#main/rooms/reviews/review.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { setHomeCardDismissed } from '../cards/hiddenCards.ts';
import { listFeedItems } from './listFeedItems.ts';

useTestDatabase();

/**
 * Never reset, so every card is one millisecond younger than the card added before it, across all
 * tests. Without it, cards of equal score would have no certain order.
 */
let written = 0;
/**
 * `more` is spread last and can replace any default, the workspace included.
 */
function addItem(id: string, more: Partial<typeof feedItems.$inferInsert> = {}): string {
  const text = { itemKey: id, topic: 'Flour', headline: id, teaser: '' };
  const createdAt = timestamp(Date.parse('2026-03-01T08:00:00Z') + ++written);
  getDb()
    .insert(feedItems)
    .values({ id, workspaceId: W, ...text, createdAt, ...more })
    .run();
  return id;
}
/**
 * The agent's id has no planner prefix, so a run counts as real work unless a test says otherwise.
 */
const addRun = (id: string, more: Partial<typeof workflowRuns.$inferInsert> = {}) =>
  getDb()
    .insert(workflowRuns)
    .values({ id, workspaceId: W, playbookId: 'p', agentId: 'baker', startTime: timestamp(), ...more })
    .run();
const list = (
  surface: 'home' | 'all' = 'home',
  more: { limit?: number; offset?: number; recordType?: string } = {},
) => listFeedItems(W, { limit: 50, offset: 0, surface, ...more });
const idsOn = (...query: Parameters<typeof list>) => list(...query).items.map(({ id }) => id);

it('pages through the active cards in the order of the ranking', () => {
  addItem('unranked', { importance: 70 });
  addItem('ranked down', { importance: 95, rankScore: 40 });
  addItem('older', { importance: 10, rankScore: 90 });
  addItem('newer', { importance: 10, rankScore: 90 });
  addItem('dismissed', { state: 'dismissed' });
  addItem('elsewhere', { workspaceId: 'other' });
  addItem('record', { recordType: 'stock_position', rankScore: 0 });

  // The rank score goes before importance, which steps in only where no score is set: 90, 90, 70,
  // 40, 0. Of the two with 90 the younger leads. Seven cards were added, but the dismissed one and
  // that of the other workspace are missing from the total as well.
  expect(list('home', { limit: 3 })).toMatchObject({
    items: [{ id: 'newer', effectiveScore: 90, band: 'needs_you' }, { id: 'older' }, { id: 'unranked' }],
    total: 5,
    hasMore: true,
  });
  expect(list('home', { limit: 3, offset: 3 })).toMatchObject({
    items: [{ id: 'ranked down' }, { id: 'record' }],
    hasMore: false,
  });
  expect(list('all', { recordType: 'stock_position' })).toMatchObject({
    items: [{ id: 'record' }],
    total: 1,
  });
});

it('leaves out maintenance, and briefings on what cards already say', () => {
  const room = addRoom();
  // The kind `stewardship` is what turns the playbook `health` into maintenance; the other columns
  // only fill the row.
  getDb().run(`INSERT INTO program_room_responsibilities (id, workspace_id, program_id, room_id, setup_id,
    setup_revision, responsibility_key, kind, title, accountable_agent_id, plan_json, plan_hash, physical_plan_hash,
    playbook_id, created_at, updated_at) VALUES ('job', '${W}', 'orders', '${room.roomId}', 's', 1, 'health',
    'stewardship', 'Health', 'penny', '{}', '', '', 'health', '', '')`);
  const createdEntityIds = {
    agentIds: [],
    playbookIds: ['scout'],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  const pack = { packId: 'sled-rfp', installedAt: timestamp(), landingPlaybookId: null, createdEntityIds };
  upsertSetting(W, INSTALLED_PACKS_KEY, JSON.stringify({ 'sled-rfp': pack }));
  onTestFinished(provide(programReporting, { reportsThroughRecords: (_, id) => id === 'scout' }));
  addRun('check', { playbookId: 'health' });
  addRun('planning', { agentId: 'playbook-planner-default' });
  addRun('work');

  // The first three cards are each found by another way: by the playbook of the run, by the
  // playbook on the card itself when there is no run, and by the agent of the run although its
  // playbook is an ordinary one.
  addItem('of a check', { runId: 'check' });
  addItem('of a check that is gone', { playbookId: 'health' });
  addItem('of a planner', { runId: 'planning', playbookId: 'p' });
  addItem('narration', { playbookId: 'scout' });
  // The same playbook as the narration, but with a record type, so it is the record itself and
  // stays.
  addItem('record', { playbookId: 'scout', recordType: 'rfp_opportunity' });
  addItem('briefing', { runId: 'work', playbookId: 'p' });
  for (const surface of ['home', 'all'] as const) {
    expect(idsOn(surface)).toEqual(['briefing', 'record']);
    // The total has to leave out hidden cards too, or paging would promise cards that never come.
    expect(list(surface).total).toBe(2);
  }
});

it('leaves out what the owner removed from Home, under the key that the card names', () => {
  addItem('note');
  addItem('bid card', { recordType: 'rfp_opportunity', dedupKey: 'bridge' });
  const now = timestamp();
  // The opportunity points to its card by `feedItemId`. The key on Home names the opportunity,
  // `bid`, not the card, and hiding has to find the way back from one to the other.
  const bid = { id: 'bid', workspaceId: W, dedupKey: 'bridge', title: 'Bridge', feedItemId: 'bid card' };
  getDb()
    .insert(rfpOpportunities)
    .values({ ...bid, createdAt: now, updatedAt: now })
    .run();
  expect(list().items.map(({ homeKey }) => homeKey)).toEqual(['rfp_opportunity:bid', 'feed:note']);

  // The list is read once, before the loop, so removing the first card does not disturb the walk
  // through the rest.
  for (const { homeKey } of list().items) setHomeCardDismissed(W, homeKey, true);
  expect(list()).toEqual({ items: [], total: 0, hasMore: false });
  // Removal counts for Home alone.
  expect(idsOn('all')).toEqual(['bid card', 'note']);
});

it('shows no bid as news on which the owner has decided, until it is open again', () => {
  const now = timestamp();
  const [pursued, passed] = ['bridge', 'tunnel'].map((name) => {
    addItem(name, { recordType: 'rfp_opportunity', dedupKey: name });
    const row = { id: `${name}-bid`, workspaceId: W, dedupKey: name, title: name, feedItemId: name };
    getDb()
      .insert(rfpOpportunities)
      .values({ ...row, createdAt: now, updatedAt: now })
      .run();
    // Decisions are made on the opportunity, so its id is handed back and not that of the card.
    return row.id;
  });
  setBidDecision(pursued!, 'bid');
  setBidDecision(passed!, 'no_bid');
  expect(idsOn('home')).toEqual([]);
  expect(idsOn('all')).toEqual(['tunnel', 'bridge']);
  // Reopening brings back the passed bid only. The pursued one remains decided and hidden.
  reopenOpportunity(passed!);
  expect(idsOn('home')).toEqual(['tunnel']);
});

it('shows a room’s review on the first page, however it is ranked', () => {
  const room = addReviewingRoom();
  const review = room.begin();
  room.finish(review, [itemOf('news')]);
  // This update has no condition and lowers every card there is. The three with 90 must therefore
  // come after it.
  getDb().update(feedItems).set({ rankScore: 15 }).run();
  for (const id of ['a', 'b', 'c']) addItem(id, { rankScore: 90 });
  // The review takes one of the two places on the first page, so the next page goes on with `b`
  // and neither skips a card nor shows the review again.
  expect(idsOn('home', { limit: 2 })).toEqual([review, 'c']);
  expect(idsOn('home', { limit: 2, offset: 2 })).toEqual(['b', 'a']);
  // Elsewhere the ranking alone decides, and the review with its 15 comes last.
  expect(idsOn('all')).toEqual(['c', 'b', 'a', review]);
});

it('hands out only what can be done and opened', () => {
  const link = {
    kind: 'gmail',
    url: 'https://mail.google.com/mail/u/0/#all/t',
    label: 'Open in Gmail',
    direction: 'inbound',
    threadRef: { kind: 'gmail', threadId: 't' },
  } as const;
  // Outputs may mix plain text and links. The link among them becomes the source link of the
  // card's actions.
  addRun('run', { outputs: ['An answer', link] as never });
  addItem('second', { runId: 'run' });
  // An action of unknown type is dropped. A preview with a script address keeps its place and
  // loses only the address.
  addItem('card', {
    runId: 'run',
    actions: [{ type: 'open_source' }, { type: 'draft_reply', label: 'Answer Ana' }, { type: 'buy' }],
    previews: [
      { title: 'a', url: 'javascript:alert(1)' },
      { title: 'b', url: 'https://mill.example' },
    ],
  });
  // No run means no source link, so there is no mail to reply to and the action goes. The score of
  // 0 puts this card third.
  addItem('without a run', { actions: [{ type: 'draft_reply' }], rankScore: 0 });

  // The gap skips `second`, which is there only to make two cards of the same run.
  const [card, , other] = list().items;
  expect(card).toMatchObject({
    runSiblingCount: 2,
    whyReason: 'Worth knowing given your recent work.',
    actions: [
      { type: 'open_source', sourceLink: link },
      { type: 'draft_reply', label: 'Answer Ana', sourceLink: link },
    ],
  });
  expect(card?.previews.map(({ url }) => url)).toEqual([undefined, 'https://mill.example']);
  expect(other?.actions).toEqual([]);
});

it('shows the mail of a room once: under its senders, and as one digest', () => {
  const room = addReviewingRoom();
  const review = room.begin();
  const asking = room.needing('asks');
  room.finish(review, [asking, itemOf('news')]);
  // This card belongs to the room but to no review, so nothing covers it and it stands by itself.
  const loose = addCard(W, 'orders');

  // Sorting puts the loose card first, so the test does not depend on how the two are ranked.
  const [card, digest] = list().items.toSorted((one) => (one.id === loose ? -1 : 1));
  expect(list().total).toBe(2);
  expect(card?.id).toBe(loose);
  // On Home the part that asks for an answer is left to its sender, and only the briefing remains.
  // The raw payload is not handed out.
  expect(digest).toMatchObject({ id: review, payload: null, programWork: [{ kind: 'briefing' }] });
  // The room itself reads all of it.
  expect(idsOn('all').toSorted()).toEqual([review, asking.workItemId, loose].toSorted());
  expect(list('all', { recordType: 'program_work_session' }).items[0]?.programWork).toMatchObject([
    { kind: 'action', resultId: asking.workItemId },
    { kind: 'briefing' },
  ]);

  // The key names one part of the review. As it is the only part left on Home, the whole review
  // disappears with it.
  setHomeCardDismissed(W, `feed:${review}:${digest?.programWork?.[0]?.canonicalCardId}`, true);
  expect(idsOn('home')).toEqual([loose]);
});

it('leaves the mail of the Inbox to its senders', () => {
  addRoom({ programId: 'inbox' });
  // A program with a module shows its work by itself, so the review that names it in its payload
  // is hidden. The cast allows a module with no more than the fields given here.
  const module = { programId: 'inbox', tools: [], runCycle: () => {} } as unknown as ProgramModule;
  onTestFinished(registerProgramModule(module));
  addCardRow();
  // No mail stands behind this card, so no sender covers it and it is the one that remains.
  const loose = addCard(W, 'inbox');
  addItem('review', { recordType: 'program_work_session', payload: { programId: 'inbox' } });
  expect(idsOn('home')).toEqual([loose]);
});
