/*
 * Checks three things about Home's cards: how long a card stays away once the owner sends it off,
 * which cards a review puts there, and how the ranking's verdicts reach the cards that wait. The
 * calls run against the test database, mostly in one workspace, with the clock passed in or faked
 * where time matters. In the ranking tests the order of calls counts: noting the stack leaves a
 * snapshot, marking its signature completes a pass, and written verdicts show only when they are
 * applied to cards again.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { sessionOf } from '#main/rooms/reviews/review.fixture.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import {
  programWorkDeliverableSchema,
  type ProgramWorkDeliverable,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  applyDecisionVerdicts,
  markDecisionPassCompleted,
  noteDecisionCandidates,
  pendingDecisionSnapshot,
  writeDecisionVerdicts,
} from './curator.ts';
import {
  getHomeDismissedCards,
  getHomeHiddenCards,
  getHomeSnoozedCards,
  nextMorning,
  setHomeCardDismissed,
  setHomeCardSnoozed,
} from './hiddenCards.ts';
import { projectProgramWorkHomeCards } from './programWork.ts';

useTestDatabase();

const W = 'default';
/**
 * Months count from 0, so 2 is March. The times are in the computer's own zone, as in
 * `nextMorning`, so the cases hold wherever the tests run. A day past the end rolls over:
 * `local(32, 7)` is 1 April at 07:00.
 */
const local = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute).getTime();

describe('cards that the owner sends away', () => {
  it.each([
    ['in the evening', local(10, 21), local(11, 7)],
    ['just after midnight', local(11, 0, 30), local(11, 7)],
    ['early in the morning', local(11, 6, 50), local(12, 7)],
    ['on the last day of the month', local(31, 12), local(32, 7)],
  ])('come back the next morning: %s', (_, now, morning) => {
    // The date moves on only from 04:00. At 00:30 on the 11th it is still the night before, so the
    // card returns at 07:00 that same day; at 06:50 the day has begun, and it returns on the 12th.
    expect(nextMorning(now)).toBe(morning);
  });

  it('are hidden until then, or until the owner takes it back', () => {
    const now = local(10, 12);
    const { until } = setHomeCardSnoozed(W, 'feed:a', true, now);
    setHomeCardSnoozed(W, 'feed:b', true, now);
    // Taking one card back must leave the other in the stored setting, since each call rewrites
    // the whole record.
    expect(setHomeCardSnoozed(W, 'feed:b', false, now)).toEqual({ key: 'feed:b', until: null });
    expect(getHomeSnoozedCards(W, now)).toEqual([{ key: 'feed:a', until }]);
    expect(getHomeHiddenCards(W, local(11, 6))).toEqual(new Set(['feed:a']));
    // The entry is still stored at 08:00, but reading drops what ended at 07:00. The next write of
    // a snooze leaves it out of the setting too.
    expect(getHomeHiddenCards(W, local(11, 8))).toEqual(new Set());
  });

  it('are gone for good when removed, but for Undo and a damaged setting', () => {
    setHomeCardDismissed(W, 'feed:a', true);
    // A second removal doesn't list the key twice: it is filtered out before it is appended.
    expect(setHomeCardDismissed(W, 'feed:a', true)).toEqual(['feed:a']);
    expect(getHomeHiddenCards(W)).toEqual(new Set(['feed:a']));
    expect(getHomeHiddenCards('other')).toEqual(new Set());
    expect(setHomeCardDismissed(W, 'feed:a', false)).toEqual([]);
    // Text that is cut off makes `JSON.parse` throw. The read then falls back to an empty list, so
    // Home shows too much rather than failing.
    upsertSetting(W, 'home.dismissedCards', '{"broken');
    expect(getHomeDismissedCards(W)).toEqual([]);
  });
});

/**
 * An open action unless `more` says otherwise. It goes through the real schema, so a fixture that
 * no longer fits the shape fails here and not in a projection.
 */
const deliverable = (id: string, more: Partial<ProgramWorkDeliverable> = {}): ProgramWorkDeliverable =>
  programWorkDeliverableSchema.parse({
    id,
    kind: 'action',
    status: 'active',
    revision: 2,
    title: id,
    summary: `About ${id}`,
    memberSourceItemIds: ['m'],
    updatedAt: '',
    ...more,
  });
/**
 * Only `band` and `score` weigh in `homeScore`; the rest is there to complete the shape.
 */
const ranked = (band: 'urgent' | 'request', score: number) => ({
  priority: {
    policyVersion: 1 as const,
    band,
    score,
    explanationKeys: [],
    stableTieBreakKey: '',
    provisional: false,
  },
});

describe("a program's review on Home", () => {
  it('shows the open actions in their order, then one briefing', () => {
    const session = sessionOf({
      programId: 'my shop',
      senderSummaries: [
        { senderKey: 'a', sender: 'Ana Ruiz <ana@mill.example>', summary: 'Asks for flour.' },
      ],
      deliverables: [
        deliverable('plain', { actionWorkItemId: 'card 1' }),
        deliverable('first', { kind: 'briefing' }),
        deliverable('second', { kind: 'briefing' }),
        deliverable('done', { status: 'completed' }),
        deliverable('pressing', ranked('urgent', 600)),
        deliverable('highest', ranked('urgent', 9000)),
      ],
    });
    const cards = projectProgramWorkHomeCards('s1', session);
    // Without a priority, 'plain' gets 76. 'pressing' gets 100 + floor(600 / 250) = 102, and
    // 'highest' would get 36 on top but is held to 4, so 104. The rank follows the session's order
    // and not the score, 'done' is left out, and of two briefings only the first is shown, after
    // the actions.
    expect(
      cards.map(({ canonicalCardId, sourceRank, homeScore, critical }) => [
        canonicalCardId,
        sourceRank,
        homeScore,
        critical,
      ]),
    ).toEqual([
      ['plain', 0, 76, false],
      ['pressing', 1, 102, true],
      ['highest', 2, 104, true],
      ['first', 3, 65, false],
    ]);
    // The path and the query escape a space differently: `encodeURIComponent` gives `%20`,
    // `URLSearchParams` gives `+`.
    expect(cards[0]).toMatchObject({
      resultId: 'card 1',
      actionLabel: 'Open action',
      href: '/programs/my%20shop?workSession=s1&deliverable=plain&result=card+1',
    });
    // With sender cards the actions drop out, so the briefing moves up to rank 0 and its summary
    // names the senders without their addresses.
    expect(projectProgramWorkHomeCards('s1', session, { senderCards: true })).toMatchObject([
      { canonicalCardId: 'first', sourceRank: 0, summary: '0 emails reviewed: Ana Ruiz' },
    ]);
  });

  // An empty list expects no card at all. A review whose deliverables are all completed gives
  // none, while one that has no deliverables yet stands there as a single card under its session's
  // id.
  it.each<[string, Partial<ProgramWorkSession>, object[]]>([
    ['quiet', { homeVisibility: 'quiet' }, []],
    ['all done', { deliverables: [deliverable('a', { status: 'completed' })] }, []],
    [
      'under way',
      { status: 'processing' },
      [{ kind: 'review', actionLabel: 'View progress', homeScore: 70 }],
    ],
    [
      'stopped',
      { status: 'interrupted' },
      [{ canonicalCardId: 's1', actionLabel: 'Open Work', homeScore: 90 }],
    ],
  ])('without anything open: %s', (_, fields, cards) => {
    expect(projectProgramWorkHomeCards('s1', sessionOf(fields))).toMatchObject(cards);
  });
});

describe('how the ranking judges what waits', () => {
  // By default a card that the ranking may judge. Its age of 7,300,000 ms is a little over two
  // hours and is rounded to 2 for a candidate.
  const card = (id: string, more: Partial<DecisionCard> = {}) =>
    ({
      id,
      kind: 'todo',
      title: id,
      statusChip: null,
      meta: 'Call',
      what: null,
      rank: 3000,
      ageMs: 7_300_000,
      ...more,
    }) as DecisionCard;

  it('asks for a pass only when the cards have changed since the last one', () => {
    vi.useFakeTimers();
    // Registered before the first expectation, so that real timers come back even when one fails.
    onTestFinished(() => void vi.useRealTimers());
    const passesAfter = (...cards: DecisionCard[]) => {
      // Timers left by the previous call are cleared first, so the count tells only whether this
      // set of cards asked for a pass.
      vi.clearAllTimers();
      noteDecisionCandidates(W, cards);
      return vi.getTimerCount();
    };
    expect(passesAfter(card('a'), card('b'))).toBe(1);
    markDecisionPassCompleted(W, pendingDecisionSnapshot(W)?.signature ?? '');
    // The keys are sorted before they are joined, so the same cards in another order make the same
    // signature.
    expect(passesAfter(card('b'), card('a'))).toBe(0);
    expect(passesAfter(card('a'), card('b'), card('c'))).toBe(1);

    const sender = (what: string) => card('priya', { kind: 'mail_sender', what });
    passesAfter(sender('An enquiry'));
    markDecisionPassCompleted(W, pendingDecisionSnapshot(W)?.signature ?? '');
    expect(passesAfter(sender('An enquiry'))).toBe(0);
    // A sender's signature includes the detail, so new text from the same person counts as a
    // change. For other kinds the key alone decides.
    expect(passesAfter(sender('A plaque fell down · An enquiry'))).toBe(1);
    // An empty stack never asks for a pass, though its signature differs from the last one judged.
    // The snapshot is still replaced, so no old candidates linger.
    expect(passesAfter()).toBe(0);
    expect(pendingDecisionSnapshot(W)?.candidates).toEqual([]);
  });

  it.each([
    ['known, and nothing has happened since', 'decision:priya', undefined, 'worth_knowing'],
    ['known, and judged since', 'decision:priya', '2026-03-02T08:00:00.000Z', 'worth_knowing'],
    ['known, and in need of help', 'decision:priya', '2026-03-02T10:00:00.000Z', 'needs_you'],
    ['unknown, and loud', 'decision:other', '2026-03-02T10:00:00.000Z', undefined],
  ])('before the next pass, a sender who is %s', (_, judged, urgentSince, tier) => {
    // The verdict dates from 09:00. News at 08:00 was there before it and changes nothing; news at
    // 10:00 lifts the card to 'needs_you' at once. Without a verdict of her own, even an urgent
    // sender stays unmarked.
    writeDecisionVerdicts(W, new Map([[judged, 'worth_knowing']]), '2026-03-02T09:00:00.000Z');
    const sender = card('priya', { kind: 'mail_sender', urgentSince });
    expect(applyDecisionVerdicts(W, [sender])[0]?.curatorTier).toBe(tier);
  });

  it('keeps a verdict for the card, but never on what presses or stands still', () => {
    const cards = [
      card('a'),
      card('due', { rank: 1000 }),
      card('gate', { kind: 'approval', rank: 2300 }),
      card('new'),
    ];
    writeDecisionVerdicts(W, new Map([['decision:a', 'needs_you']]));
    // The second write replaces the first for 'a', and 'low' is stored as 'context'. Verdicts for
    // 'due' and 'gate' are stored as well, yet applying them skips both cards, because neither may
    // be ranked.
    writeDecisionVerdicts(W, new Map(cards.slice(0, 3).map(({ id }) => [`decision:${id}`, 'low'])));
    const judged = applyDecisionVerdicts(W, cards);
    expect(judged.map(({ curatorTier }) => curatorTier)).toEqual([
      'context',
      undefined,
      undefined,
      undefined,
    ]);
    expect(applyDecisionVerdicts('other', cards)).toEqual(cards);

    noteDecisionCandidates(W, judged);
    // The match covers the whole list, so 'due' and 'gate' must be missing from it. Cards that
    // already carry a verdict are still offered for the next pass.
    expect(pendingDecisionSnapshot(W)?.candidates).toMatchObject([
      { key: 'decision:a', detail: 'Call', ageHours: 2, programId: null },
      { key: 'decision:new' },
    ]);
  });
});
