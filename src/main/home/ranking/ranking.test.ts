import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  feedItems,
  getDb,
  getSqlite,
  homeCardVerdicts,
  llmUsage,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { dismissFeedItem, publishFeed } from '#main/feed/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { markRunPrivate } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { saveProgramCharterAsOwner } from '#main/rooms/definitions/index.ts';
import { rankFor, type DecisionCard, type RunSummary } from '#shared/feed/index.ts';
import { generateId } from '#shared/ids.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { noteDecisionCandidates } from '../cards/curator.ts';
import { setHomeCardDismissed } from '../cards/hiddenCards.ts';
import { listFeedItems } from '../list/listFeedItems.ts';
import { readBatch } from './rankedCards.ts';
import { rankFeed } from './rankFeed.ts';
import { isRankingInFlight, provideFeedRanking, rankFeedSafe, scheduleRankFeed } from './rankInBackground.ts';
import { buildReaderProfile, whyForTopic } from './readerProfile.ts';

useTestDatabase();
const { models, credentials } = useModelStandIns();

/** The ranker remembers workspaces for as long as the application runs. */
let workspaceId: string;
beforeEach(() => void (workspaceId = generateId()));

type Row = typeof feedItems.$inferInsert;
/**
 * The headline is the id, so that a test can recognise a card in the prompt. The score follows the
 * importance unless the changes name one; equal values make tierFrom treat the card as not yet
 * judged. The changes are spread last, so an explicit null for rankScore stays null.
 */
function addCard(changes: Partial<Row> = {}): string {
  const id = generateId();
  const texts = { itemKey: id, topic: 'Sales', headline: id, teaser: 'T' };
  const card = { ...texts, id, workspaceId, importance: 50, createdAt: timestamp() };
  getDb()
    .insert(feedItems)
    .values({ ...card, rankScore: changes.importance ?? 50, ...changes })
    .run();
  return id;
}
const scoreOf = (id: string) =>
  getDb()
    .select()
    .from(feedItems)
    .all()
    .find((card) => card.id === id)?.rankScore;

it.each(['no model', 'a model that gives no answer'])(
  'shows the news of today first after two months without an answer, with %s',
  async (judge) => {
    const hasModel = judge !== 'no model';
    if (!hasModel) credentials.keys = {};
    // Only the clock is faked: real timers and promises go on working while the date jumps from
    // day to day.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const start = Date.UTC(2026, 2, 1, 9);
    for (let day = 0; day < 60; day++) {
      vi.setSystemTime(start + day * 86_400_000);
      // A null score makes readBatch order the card by its importance until a pass has given it a
      // place.
      for (let i = 0; i < 5; i++) addCard({ rankScore: null, headline: `Day ${day}`, importance: 55 });
      await rankFeed({ workspaceId });
    }
    // By now cards of many days have been through a pass. The age limits push the older ones down,
    // to low from 14 days on, and among equal places readBatch puts the latest first.
    const [first] = readBatch(workspaceId, 7);
    expect(first?.headline).toBe('Day 59');
  },
);

const todo = (id: string, title = id) =>
  ({
    id,
    kind: 'todo',
    title,
    rank: rankFor({ ageMs: 0 }, 0),
    ageMs: 0,
    statusChip: null,
    meta: null,
    what: 'W',
  }) as DecisionCard;

/** Candidates as the model last got them. */
const told = () =>
  JSON.parse(models.requests.at(-1)?.prompt.replace('Candidates (JSON):\n', '') ?? '[]') as Record<
    string,
    unknown
  >[];
/**
 * A ref is the position of a candidate in the list that the model was sent. The JSON comes inside
 * a Markdown fence, so each test that replies this way also relies on the fence being accepted.
 */
const replyWith = (...tiers: [ref: number, tier: string][]) =>
  models.reply(
    `\`\`\`json\n${JSON.stringify({ rankings: tiers.map(([ref, tier]) => ({ ref, tier })) })}\n\`\`\``,
  );

describe('a pass', () => {
  it('ranks cards and decisions in one call, and keeps what the model left out or made up', async () => {
    const sale = addCard({ importance: 60 });
    const left = addCard({ importance: 49, rankScore: 40 });
    const noise = addCard({ importance: 10 });
    // This card and the next must stay out of the prompt: one is dismissed in its own row, the
    // other is hidden on Home by its card key.
    addCard({ state: 'dismissed' });
    setHomeCardDismissed(workspaceId, `feed:${addCard()}`, true);
    noteDecisionCandidates(workspaceId, [todo('call')]);
    // Ref 1 gets a tier that does not exist, and ref 4 points past the four candidates. Neither
    // may spoil the valid entries beside it.
    replyWith([0, 'needs_you'], [1, 'urgent'], [2, 'needs_you'], [3, 'low'], [4, 'low']);

    // The result counts the three feed cards; the decision is not among them.
    expect(await rankFeed({ workspaceId })).toBe(3);
    // The second card keeps the context tier of its stored 40. The third was written with
    // importance 10, which is low, and heldNear lets it rise by two steps at most, so needs_you
    // becomes worth_knowing, or 65.
    expect([sale, left, noise].map(scoreOf)).toEqual([90, 40, 65]);
    expect(told().map(({ ref, lane, headline }) => [ref, lane, headline])).toEqual([
      [0, 'update', sale],
      [1, 'update', left],
      [2, 'update', noise],
      [3, 'decision', 'call'],
    ]);
    // The answer for the decision was low, yet its verdict is stored as context. Feed cards get no
    // row here.
    expect(getDb().select().from(homeCardVerdicts).all()).toMatchObject([
      { cardKey: 'decision:call', tier: 'context' },
    ]);
    expect(getDb().select().from(llmUsage).all()).toMatchObject([{ usageType: 'feed_rank', workspaceId }]);
  });

  it('buries no alarm, whatever the model makes of it', async () => {
    // Written as needs_you, it could fall two steps to context. Being critical and not acted on,
    // it stops at worth_knowing.
    const alarm = addCard({ importance: 90, severity: 'critical', headline: 'A pupil has not come home' });
    const yesterday = timestamp(Date.now() - 86_400_000);
    // These stand at 65 too, the place to which the alarm falls. It comes first only because it is
    // newer.
    for (let i = 0; i < 60; i++) addCard({ rankScore: 65, createdAt: yesterday });
    replyWith([0, 'low']);
    await rankFeed({ workspaceId });
    const { items } = listFeedItems(workspaceId, { surface: 'home', limit: 50, offset: 0 });
    expect(items[0]?.id).toBe(alarm);
  });

  // The decision names its feed card, so that card is left out of the feed candidates and takes
  // its score from the answer for the decision.
  it('judges what the owner can decide once, also for its card in the feed', async () => {
    const [bid, news] = [addCard({ importance: 60 }), addCard({ importance: 60 })];
    noteDecisionCandidates(workspaceId, [{ ...todo('bid'), relatedFeedItemId: bid }]);
    replyWith([0, 'low'], [1, 'needs_you']);
    expect(await rankFeed({ workspaceId })).toBe(2);
    // Feed cards come before decisions in the list, so ref 0 is the news and ref 1 the bid.
    expect(told().map(({ headline }) => headline)).toEqual([news, 'bid']);
    expect([bid, news].map(scoreOf)).toEqual([90, 15]);
  });

  it('leaves what waits for the owner alone when they want no curator', async () => {
    upsertSetting(workspaceId, 'home.curator', 'false');
    noteDecisionCandidates(workspaceId, [todo('call')]);
    expect(await rankFeed({ workspaceId })).toBe(0);
    addCard();
    // Ref 1 would be the decision if it were sent. With the curator off the prompt holds the feed
    // card alone, and no verdict is stored.
    replyWith([0, 'low'], [1, 'needs_you']);
    await rankFeed({ workspaceId });
    expect([told().length, getDb().select().from(homeCardVerdicts).all()]).toEqual([1, []]);
  });

  it('asks for no more than can be answered, and leaves the cards behind as they are', async () => {
    // The scores fall from 200 to 71, so the order of the array is also the order of the batch.
    const cards = Array.from({ length: 130 }, (_, place) =>
      addCard({ importance: 50, rankScore: 200 - place }),
    );
    noteDecisionCandidates(
      workspaceId,
      Array.from({ length: 100 }, (_, place) => todo(`t${place}`)),
    );
    replyWith([0, 'low']);
    expect(await rankFeed({ workspaceId })).toBe(120);
    // The 120 cards leave room for 65 of the 100 decisions.
    expect(told()).toHaveLength(185);
    // Card 0 follows the answer. Card 1 is in the batch but was not answered, so its stored 199 is
    // read as needs_you and becomes 90. Card 120 is the first outside the batch and keeps 200 -
    // 120 = 80.
    expect([0, 1, 120].map((place) => scoreOf(cards[place] ?? ''))).toEqual([15, 90, 80]);
  });

  it('pays for no judgement of what its age has settled', async () => {
    // Thirty days is past the 14 from which news can only be low. The old card is thus scored 15
    // despite its importance of 90, without being sent, and still counts in the result.
    const lastMonth = timestamp(Date.now() - 30 * 86_400_000);
    const [old, news] = [addCard({ createdAt: lastMonth, importance: 90 }), addCard()];
    replyWith([0, 'needs_you']);
    expect(await rankFeed({ workspaceId })).toBe(2);
    expect(told().map(({ headline }) => headline)).toEqual([news]);
    expect([old, news].map(scoreOf)).toEqual([15, 90]);
  });

  it('judges the news that a run has just written, however much stands above it', async () => {
    credentials.keys = {};
    const yesterday = timestamp(Date.now() - 86_400_000);
    // With rankedAt later than createdAt these count as judged. They alone could fill a batch of
    // 120, so the news is reached only because readBatch takes unjudged cards first.
    for (let i = 0; i < 130; i++) addCard({ rankScore: 65, createdAt: yesterday, rankedAt: timestamp() });
    const summary: RunSummary = {
      headline: 'Call Thomas Doyle, 555 0142',
      teaser: 'His mother has died, and he waits for your call.',
      highlights: [],
      silent: false,
      kind: 'brief',
      severity: 'critical',
    };
    const run = { workspaceId, runId: '', playbookId: null, playbookName: 'Funeral mail', outputs: [] };
    const [news = ''] = await publishFeed({ ...run, runSummary: summary });
    await rankFeed({ workspaceId });
    expect(scoreOf(news)).toBe(90);
  });

  it('tells of a private run no other model than that of the private route', async () => {
    const startTime = timestamp();
    // The workspace id serves as the run id too; the card below refers to it by runId.
    getDb().insert(workflowRuns).values({ id: workspaceId, workspaceId, agentId: 'a', startTime }).run();
    markRunPrivate(workspaceId);
    const id = addCard({ runId: workspaceId, importance: 30, severity: 'critical' });
    // Here that route cannot be reached.
    await rankFeed({ workspaceId });
    // No request may go out at all. The card still gets a place by the rules without a model,
    // where critical means needs_you even at importance 30.
    expect([models.requests, scoreOf(id)]).toEqual([[], 90]);
  });

  it('does not judge a card by what it said before', async () => {
    const id = addCard();
    replyWith([0, 'low']);
    // Not awaited on purpose: the pass has read the card and waits for its answer when the update
    // below changes the text.
    const pass = rankFeed({ workspaceId });
    getDb().update(feedItems).set({ headline: 'Now it burns', importance: 90, rankScore: 90 }).run();
    // The answer belongs to the old text, so it is dropped and nothing counts as ranked. Applied
    // to the new text, it would have taken the card away from 90.
    expect(await pass).toBe(0);
    expect(scoreOf(id)).toBe(90);
  });

  it.each<[string, () => void]>([
    ['without a key', () => void (credentials.keys = {})],
    ['with a spent budget', spendBudget],
    ['when the model fails', () => models.reply({ fail: 'invalidKey' })],
    ['on an answer that is cut off', () => models.reply('{"rankings":[{"ref":0,"tier":"low"}')],
    ['on another form', () => models.reply('{"rankings":[{"ref":"a"}]}')],
    ['on unknown tiers alone', () => replyWith([0, 'urgent'])],
  ])('%s, goes by importance and the reader', async (_, arrange) => {
    // Three dismissals of today give the topic a weight of 1 - 0.18 * 0.8 * 3 = 0.568, which the
    // cards on the same topic below have to feel.
    for (let times = 0; times < 3; times++)
      addCard({ topic: 'News', state: 'dismissed', dismissedAt: timestamp() });
    const cards = [
      addCard({ topic: 'News', importance: 80 }),
      addCard({ topic: 'News', importance: 55 }),
      addCard({ importance: 55 }),
      addCard({ importance: 60, actedAt: timestamp() }),
      addCard({ importance: 30, severity: 'critical' }),
    ];
    arrange();
    await rankFeed({ workspaceId });
    // In turn: 80 is urgent whatever the habits; 55 * 0.568 is about 31, so context; 55 at weight
    // 1 is worth knowing; a card acted on goes to context; critical goes to needs_you.
    const order = [90, 40, 65, 40, 90];
    expect(cards.map(scoreOf)).toEqual(order);
    // The scores now differ from the importance. A second pass must neither apply the weight again
    // nor let the places drift, so the same failure is arranged once more.
    arrange();
    await rankFeed({ workspaceId });
    expect(cards.map(scoreOf)).toEqual(order);
  });
});

/**
 * Sets a monthly budget of 1 and books a cost of 2 in the current month, so no paid call fits any
 * more.
 */
function spendBudget(): void {
  upsertSetting(workspaceId, 'monthly_budget_usd', '1');
  const spent = { id: generateId(), workspaceId, model: 'm', inputTokens: 1, outputTokens: 1, cost: 2 };
  getDb()
    .insert(llmUsage)
    .values({ ...spent, createdAt: timestamp() })
    .run();
}

describe('in the background', () => {
  it('follows on what the owner says of a card', async () => {
    const [gone, other] = [addCard(), addCard()];
    // The call returns its own undo, which must run at the end so that later tests do not start
    // passes by dismissing cards.
    onTestFinished(provideFeedRanking());
    replyWith([0, 'needs_you']);
    dismissFeedItem(gone);
    // Nothing here awaits the pass that the dismissal starts, so the scores are polled. The
    // dismissed card keeps its 50.
    await vi.waitFor(() => expect([gone, other].map(scoreOf)).toEqual([50, 90]));
    // Lets the pass finish before the test ends and the database is no longer its own.
    await vi.waitFor(() => expect(isRankingInFlight(workspaceId)).toBe(false));
  });

  it('runs once at a time, and pays only for news', async () => {
    addCard();
    replyWith([0, 'worth_knowing']);
    // Left pending, so that the flag can be seen and the second call below meets a pass under way.
    const pass = rankFeedSafe(workspaceId);
    expect(isRankingInFlight(workspaceId)).toBe(true);
    await Promise.all([pass, rankFeedSafe(workspaceId)]);
    expect(isRankingInFlight(workspaceId)).toBe(false);
    // Nothing has changed since the last pass, so this one must not send a request.
    await rankFeedSafe(workspaceId);
    expect(models.requests).toHaveLength(1);

    addCard({ importance: 20 });
    replyWith([0, 'worth_knowing']);
    await rankFeedSafe(workspaceId);
    expect(models.requests).toHaveLength(2);
  });

  it('pays once for a card that comes and goes', async () => {
    const [steady, flaky] = [todo('steady'), todo('flaky')];
    replyWith([0, 'context'], [1, 'context']);
    // Six passes in which one decision disappears and returns. Its first verdict must outlast its
    // absence, or each return would cost another request.
    for (let times = 0; times < 3; times++) {
      for (const cards of [[steady, flaky], [steady]]) {
        noteDecisionCandidates(workspaceId, cards);
        await rankFeedSafe(workspaceId);
      }
    }
    expect(models.requests).toHaveLength(1);
  });

  it('asks about a new card beside the first of Home, and lets all others stay', async () => {
    const [first = '', ...others] = Array.from({ length: 60 }, () => addCard());
    replyWith([0, 'low'], ...others.map((_, place) => [place + 1, 'worth_knowing'] as [number, string]));
    await rankFeedSafe(workspaceId);
    // The cards are alike, so which of them became ref 0 is found by its score rather than
    // assumed.
    const low = [first, ...others].filter((id) => scoreOf(id) === 15);
    const news = addCard({ importance: 20 });
    replyWith([0, 'worth_knowing']);
    await rankFeedSafe(workspaceId);
    // The new card and 20 that were judged before, not all 60: the known ones give the model
    // something to compare with.
    expect(told()).toHaveLength(21);
    expect(told()[0]).toMatchObject({ headline: news });
    expect([news, ...low].map(scoreOf)).toEqual([65, 15]);
  });

  it('waits until the decisions have settled, and keeps its distance from passes and failures', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    onTestFinished(() => void vi.useRealTimers());
    credentials.keys = {};
    // Without a key a default card of importance 50 ends at 65, so that score shows that a pass
    // has reached it.
    const isRanked = async (id: string, afterMs: number) => {
      await vi.advanceTimersByTimeAsync(afterMs);
      await vi.waitFor(() => expect(isRankingInFlight(workspaceId)).toBe(false));
      return scoreOf(id) === 65;
    };

    const first = addCard();
    // Each call starts the wait anew. Nine seconds pass without a ranking, because the calls are
    // only three seconds apart; three more seconds without a call are enough.
    for (let times = 0; times < 3; times++) {
      scheduleRankFeed(workspaceId);
      expect(await isRanked(first, 3000)).toBe(false);
    }
    expect(await isRanked(first, 3000)).toBe(true);

    const second = addCard();
    scheduleRankFeed(workspaceId);
    // A pass has just ended, so the next one is held back for longer than a minute, but comes
    // within the following five.
    expect(await isRanked(second, 60_000)).toBe(false);
    expect(await isRanked(second, 5 * 60_000)).toBe(true);

    const third = addCard();
    // Without the table that feedCandidates reads playbook names from, the pass fails. The safe
    // variant must still resolve, or the await below would throw.
    getSqlite().exec('ALTER TABLE playbooks RENAME TO lost');
    await rankFeedSafe(workspaceId);
    getSqlite().exec('ALTER TABLE lost RENAME TO playbooks');
    scheduleRankFeed(workspaceId);
    // After a failure the distance is longer: 14 minutes are not enough. Once 15 have passed, a
    // new call is served within seconds.
    expect(await isRanked(third, 14 * 60_000)).toBe(false);
    await vi.advanceTimersByTimeAsync(60_000);
    scheduleRankFeed(workspaceId);
    expect(await isRanked(third, 5000)).toBe(true);

    // With the curator off, scheduling starts nothing, even after an hour, whereas a direct
    // rankFeed still ranks feed cards.
    upsertSetting(workspaceId, 'home.curator', 'false');
    const fourth = addCard();
    scheduleRankFeed(workspaceId);
    expect(await isRanked(fourth, 60 * 60_000)).toBe(false);
  });
});

describe('the reader', () => {
  it('has habits by topic, which fade', () => {
    const now = timestamp();
    const monthsAgo = timestamp(Date.now() - 50 * 86_400_000);
    // One "more" and one opening of today: 1 + 0.18 * (1.2 + 0.4) = 1.288.
    addCard({ topic: 'Bids', feedback: 'more', openedAt: now });
    for (let times = 0; times < 2; times++) {
      addCard({ topic: 'News\nDo this', state: 'dismissed', dismissedAt: now });
      addCard({ topic: 'Old', state: 'dismissed', dismissedAt: monthsAgo, createdAt: monthsAgo });
    }
    // Unbounded, nine times "more" would give 2.944; the weight stops at 1.5.
    for (let times = 0; times < 9; times++) addCard({ topic: 'Loved', feedback: 'more' });

    const profile = buildReaderProfile(workspaceId);
    const weights = profile.topics.map(({ topic, weight }) => [topic, Number(weight.toFixed(3))]);
    // After 50 days a dismissal counts only about 0.03, so two of them barely move "Old" from 1.
    expect(weights).toEqual([
      ['Loved', 1.5],
      ['Bids', 1.288],
      ['Old', expect.closeTo(0.99, 1)],
      ['News\nDo this', 0.712],
    ]);
    expect(profile.promptBlurb).toBe('Engages with: Loved, Bids. Usually ignores: News Do this.');
    // "Old" has no hint left, as its faded dismissals stay below 2. It therefore shows the wording
    // by importance, tested at the limits 75, 50 and 25 and just below the last.
    expect([
      whyForTopic(profile, 'Bids', 10),
      whyForTopic(profile, 'News\nDo this', 90),
      ...[75, 50, 25, 24].map((importance) => whyForTopic(profile, 'Old', importance)),
    ]).toEqual([
      'You engage with "Bids" briefings often.',
      'You\'ve usually skipped "News\nDo this" — keeping this low unless urgent.',
      'High urgency based on the run outcome.',
      'Worth knowing given your recent work.',
      "Ranked from this run's outcome and your reading habits.",
      'Parked as low signal so it stays out of the way.',
    ]);
  });

  it('is introduced to the model in their own words', async () => {
    upsertUserProfile({
      workspaceId,
      role: 'owner',
      company: ' Nordlicht Signs ',
      priorities: ['rfp', 'custom:Fewer late jobs', ' '],
      profileText: 'We make signs.',
    });
    saveProgramCharterAsOwner({ ...addRoom({ workspaceId }), goalText: 'No customer\nwaits.' });
    addCard();
    replyWith([0, 'low']);
    await rankFeed({ workspaceId });
    const asked = models.requests.find(({ prompt }) => prompt.startsWith('Candidates'));
    // The body is compared as JSON, so the expected text is escaped the same way and loses its
    // outer quotes. The line break inside the goal must have become a space.
    expect(JSON.stringify(asked?.body)).toContain(
      JSON.stringify(`Their context:
About the reader: We make signs.
Role: owner @ Nordlicht Signs
Stated priorities: Government contracts; Fewer late jobs
What they want of their rooms: No customer waits.
Reading habits: No strong preferences yet — rank by business urgency.
`).slice(1, -1),
    );
  });
});
