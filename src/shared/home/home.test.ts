/*
 * Checks Home in three stages: the selection over bare string candidates, the score of a decision
 * card, and the surface that joins decisions with feed items. Small builders supply neutral
 * defaults, so that a test names just the fields its outcome depends on. The expected orders rest
 * on literal scores and ranks; a change to the anchors, the rank ranges or the number of places
 * can therefore break tests in more than one block.
 */
import { describe, expect, it } from 'vitest';
import { rankFor, type DecisionCard } from '../feed/index.ts';
import {
  composeHomeSurface,
  decisionCardHomeScore,
  decisionHomeScore,
  expandProgramWorkItems,
  homeFeedCandidate,
  selectHomeSurfaceCandidates,
  type HomeCandidate,
  type HomeFeedItem,
  type HomeProgram,
  type ProgramWorkProjection,
} from './index.ts';

/**
 * By default a candidate is a group of its own, so that the limit for one room doesn't touch it
 * unless a test passes a shared `groupKey`.
 */
const candidate = (id: string, more: Partial<HomeCandidate<string>> = {}): HomeCandidate<string> => ({
  id,
  value: id,
  groupKey: `item:${id}`,
  groupLabel: null,
  groupHref: null,
  kind: 'other',
  score: 50,
  critical: false,
  ...more,
});
const inRoom = { groupKey: 'program:orders', groupLabel: 'Orders', groupHref: '/programs/orders' };
/**
 * The first letter of an id tells critical (`c`) from ordinary (`o`), which the test of their
 * order reads back. Ids repeat between two calls.
 */
const many = (count: number, more: (place: number) => Partial<HomeCandidate<string>> = () => ({})) =>
  Array.from({ length: count }, (_, place) =>
    candidate(`${more(place).critical ? 'c' : 'o'}${place}`, more(place)),
  );
const idsOf = ({ selected }: { selected: { id: string }[] }) => selected.map(({ id }) => id);

describe('what Home selects', () => {
  it('gives a room three places and counts what it left out', () => {
    const { selected, overflow } = selectHomeSurfaceCandidates(many(10, () => inRoom));
    expect(selected).toHaveLength(3);
    expect(overflow).toEqual([{ ...inRoom, count: 7 }]);
  });

  // The critical ones score 1 against 50 and still lead, and they use up none of the seven
  // ordinary places: 12 + 7 are shown, and one of the eight others is left out.
  it('shows everything critical first, and seven others', () => {
    const all = [...many(8), ...many(12, () => ({ critical: true, score: 1 }))];
    expect(
      idsOf(selectHomeSurfaceCandidates(all))
        .map((id) => id[0])
        .join(''),
    ).toBe('ccccccccccccooooooo');
    // With seven of seven ordinary places already taken, none remains, but all twelve critical
    // ones still come through.
    const full = { ordinaryTotal: 7, ordinaryPerGroup: 3, ordinaryAlreadySelected: 7 };
    expect(idsOf(selectHomeSurfaceCandidates(all, full))).toHaveLength(12);
  });

  // By score alone, three with 99 and four with 50 would fill the seven places. The flag secures a
  // place but not a higher position here: with 40 the waiting one stands last.
  it('keeps a place for an agent that waits, whatever scores higher', () => {
    const waiting = candidate('waiting', { placedFirst: true, score: 40 });
    const all = [...many(3, () => ({ score: 99 })), waiting, ...many(9, (n) => ({ groupKey: `${n}` }))];
    expect(idsOf(selectHomeSurfaceCandidates(all))).toHaveLength(7);
    expect(idsOf(selectHomeSurfaceCandidates(all)).at(-1)).toBe('waiting');
  });

  // A clearance stays hidden even when it is critical. Two of the three cards are left out, yet
  // the overflow counts one.
  it('shows one briefing of a room and no clearance', () => {
    const selection = selectHomeSurfaceCandidates([
      candidate('older', { ...inRoom, kind: 'briefing', occurredAt: '2026-03-01T08:00:00Z' }),
      candidate('newer', { ...inRoom, kind: 'briefing', occurredAt: '2026-03-01T09:00:00Z' }),
      candidate('cleared', { ...inRoom, kind: 'clearance', critical: true }),
    ]);
    expect(idsOf(selection)).toEqual(['newer']);
    expect(selection.overflow).toEqual([{ ...inRoom, count: 1 }]);
  });

  // A time that can't be parsed counts as none, so that card falls to the comparison of keys. `a`
  // comes last because its key `z` outweighs its id. The reversed input proves that the order
  // doesn't lean on a stable sort.
  it('orders by score, then time, then key, whatever came first', () => {
    const all = [
      candidate('b'),
      candidate('a', { stableOrderKey: 'z' }),
      candidate('unreadable time', { stableOrderKey: 'c', occurredAt: 'soon' }),
      candidate('new', { occurredAt: '2026-03-02T00:00:00Z' }),
      candidate('high', { score: 51 }),
    ];
    const order = ['high', 'new', 'b', 'unreadable time', 'a'];
    expect(idsOf(selectHomeSurfaceCandidates(all))).toEqual(order);
    expect(idsOf(selectHomeSurfaceCandidates(all.toReversed()))).toEqual(order);
  });
});

/**
 * A fixed moment, handed to `rankFor`, keeps deadlines and ranks the same on whatever day the
 * tests run.
 */
const NOW = Date.parse('2026-03-01T08:00:00Z');
const DAY = 86_400_000;
const dueIn = (days: number) => new Date(NOW + days * DAY).toISOString();

// The list runs from the most to the least pressing. A task without a deadline stays below
// blocking work even after 300 days.
describe('the score of what waits', () => {
  it('follows how much it presses', () => {
    const pressing = [
      { deadline: dueIn(-1), priority: 'high' },
      { deadline: dueIn(-1), priority: 'low' },
      { deadline: dueIn(1), priority: 'high' },
      { deadline: dueIn(2), priority: 'low' },
      { blocking: true, priority: 'high' },
      { blocking: true, priority: 'low' },
      { priority: 'high', ageMs: 300 * DAY },
      { priority: 'low' },
    ] as const;
    const scores = pressing.map((card) => decisionHomeScore(rankFor({ ageMs: 0, ...card }, NOW)));
    expect(scores).toEqual(scores.toSorted((one, other) => other - one));
    // The comparison with the sorted list would let ties pass; this one rules them out.
    expect(new Set(scores).size).toBe(scores.length);
    // The top is reached at rank -200 or below: 97 for overdue plus the full nudge of 3.
    expect(Math.max(...scores)).toBeLessThanOrEqual(100);
  });

  // The bounds leave room for the nudge within a range. Rank 3000 adds 3 * (1 - 3200 / 5200),
  // about 1.15, so a task judged low gets 41.15 and an unjudged sender 65 - 3 + 1.15 = 63.15. The
  // order of the checks matters too: a scan result ignores its rank, an overdue card ignores its
  // tier (about 99.9), and doubt overrides a tier of `needs_you`.
  it.each([
    ['a result nobody judged', { kind: 'scan_result', rank: 0 }, 65, 65],
    ['a result judged low', { kind: 'scan_result', rank: 0, curatorTier: 'low' }, 40, 40],
    ['a task judged urgent', { kind: 'todo', rank: 3000, curatorTier: 'needs_you' }, 90, 94],
    ['a task judged low', { kind: 'todo', rank: 3000, curatorTier: 'low' }, 40, 44],
    [
      'a sender who waits, judged low',
      { kind: 'mail_sender', rank: 3000, curatorTier: 'low', roomNeedsYou: true },
      65,
      69,
    ],
    [
      'a sender of whom nobody knows yet whether he cheats, below customers',
      { kind: 'mail_sender', rank: 3000 },
      61,
      64.9,
    ],
    [
      'a sender who may cheat, whatever was thought of him before',
      { kind: 'mail_sender', rank: 3000, curatorTier: 'needs_you', roomNeedsYou: true, isDoubtful: true },
      40,
      44,
    ],
    ['an overdue task judged low', { kind: 'todo', rank: 0, curatorTier: 'low' }, 95, 100],
  ] as const)('%s', (_, card, least, most) => {
    const score = decisionCardHomeScore(card);
    expect(score).toBeGreaterThanOrEqual(least);
    expect(score).toBeLessThanOrEqual(most);
  });
});

/**
 * The cast hides that many required fields are absent, `createdAt` among them; code under test
 * reads them as undefined.
 */
const item = (id: string, more: Partial<HomeFeedItem> = {}) =>
  ({
    id,
    playbookId: null,
    recordType: null,
    dedupKey: null,
    severity: null,
    effectiveScore: 50,
    ...more,
  }) as HomeFeedItem;
/**
 * Rank 3000 is in the normal range, and this kind holds no work up: the default card is neither
 * critical nor placed first, and scores about 71.15.
 */
const decision = (id: string, more: Partial<DecisionCard> = {}) =>
  ({ id, kind: 'rfp_deadline', rank: 3000, ...more }) as DecisionCard;
const programs: HomeProgram[] = [
  { id: 'bids', name: 'Bids', route: '/programs/bids', contributingPackIds: ['sled-rfp'] },
];
const projection = (id: string, more: Partial<ProgramWorkProjection> = {}) =>
  ({
    workSessionId: 's',
    programId: 'mail',
    canonicalCardId: id,
    kind: 'action',
    sourceRank: 0,
    homeScore: 88,
    title: id,
    sourceLabel: 'Gmail',
    critical: false,
    ...more,
  }) as ProgramWorkProjection;

describe('one surface of decisions and feed', () => {
  // The two are matched because `subjectKey` equals the record's type and `dedupKey` joined by a
  // colon. Rank 500 is overdue, hence critical, with about 99.6 against 98; rank 3000 gives 71.15
  // and loses.
  it('shows one card about a thing: the critical one, else the higher', () => {
    const record = item('record', { recordType: 'rfp_opportunity', dedupKey: 'bridge', effectiveScore: 98 });
    const bid = (rank: number) => decision('bid', { rank, subjectKey: 'rfp_opportunity:bridge' });
    const shown = (rank: number) =>
      idsOf(composeHomeSurface([bid(rank)], [record], { programs, budgeted: true }));
    expect(shown(500)).toEqual(['bid']);
    expect(shown(3000)).toEqual(['record']);
  });

  // Rank and score are equal and the order key is empty, so only the order of arrival is left.
  // Sorting by id would give a, m, z.
  it('leaves agents that wait equally long in the order in which they came, whatever their ids are', () => {
    const waiting = ['m', 'z', 'a'].map((id) => decision(id));
    expect(idsOf(composeHomeSurface(waiting, [], { programs }))).toEqual(['m', 'z', 'a']);
  });

  // An empty list of parts removes the review, while an absent one means it couldn't be read, and
  // the card stays as it is.
  it('puts the parts of a review in its place', () => {
    const review = item('s', {
      recordType: 'program_work_session',
      programWork: [projection('a'), projection('b', { sourceRank: 1 })],
    });
    const quiet = item('quiet', { recordType: 'program_work_session', programWork: [] });
    const unreadable = item('odd', { recordType: 'program_work_session' });
    const expanded = expandProgramWorkItems([unreadable, review, quiet]);
    expect(expanded).toMatchObject([
      { id: 'odd' },
      { id: 's::a', headline: 'a', effectiveScore: 88, band: 'needs_you', runSiblingCount: 2 },
      { id: 's::b' },
    ]);
    // Expanding twice must change nothing, since parts may pass through here again.
    expect(expandProgramWorkItems(expanded)).toEqual(expanded);
    expect(idsOf(composeHomeSurface([], expanded.toReversed(), { programs }))).toEqual([
      's::a',
      's::b',
      'odd',
    ]);
  });

  // The cases show which source wins: an opportunity goes to its program despite a playbook, and a
  // blank `programId` falls back to the playbook. The key keeps the raw id, while the link has it
  // encoded. A projection's program needn't be among the known ones.
  it.each([
    [item('x', { recordType: 'knowledge_gap' }), 'workspace:knowledge', null],
    [item('x', { recordType: 'rfp_opportunity', playbookId: 'p' }), 'program:bids', '/programs/bids'],
    [
      item('x', { recordType: 'room_result', payload: { programId: 'my shop' } }),
      'program:my shop',
      '/programs/my%20shop',
    ],
    [
      item('x', { recordType: 'room_result', payload: { programId: ' ' }, playbookId: 'p' }),
      'playbook:p',
      null,
    ],
    [item('x', { programWorkProjection: projection('a') }), 'program:mail', '/programs/mail'],
    [item('x'), 'item:x', null],
  ])('groups cards by where they come from: %#', (card, groupKey, groupHref) => {
    expect(homeFeedCandidate(card, programs)).toMatchObject({ groupKey, groupHref });
  });

  // Nine news items with 92 would crowd out the alarm with 90 if being critical didn't secure its
  // place. Without a `createdAt` it isn't taken as fresh, and so comes last.
  it('always shows what its writer calls critical, and once it is a day old after an approval that work waits for', () => {
    const news = Array.from({ length: 9 }, (_, place) => item(`news ${place}`, { effectiveScore: 92 }));
    const alarm = item('alarm', { severity: 'critical', effectiveScore: 90 });
    const approval = decision('approval', { kind: 'approval', rank: 2000 });
    const shown = idsOf(composeHomeSurface([approval], [...news, alarm], { programs, budgeted: true }));
    expect(shown[0]).toBe('approval');
    expect(shown.at(-1)).toBe('alarm');

    // The real clock is needed here, as `composeHomeSurface` is given no time. Freshness lifts the
    // alarm above the approval's 92.7, but not the equally fresh one that scores only 65.
    const accident = { ...alarm, createdAt: new Date().toISOString() };
    const doubtful = { ...accident, id: 'doubtful', effectiveScore: 65 };
    const today = idsOf(composeHomeSurface([approval], [accident, doubtful], { programs, budgeted: true }));
    expect(today).toEqual(['alarm', 'approval', 'doubtful']);
  });

  // All ten hold work up and each is its own group, so they compete for seven places. The sign-in
  // is passed last and is the youngest, so neither arrival nor age puts it first.
  it('tells what holds work up, however many rooms have cards that wait', () => {
    const pressing = { blocking: true, ageMs: 9 * DAY };
    const rooms = Array.from({ length: 9 }, (_, place) =>
      decision(`room ${place}`, { kind: 'question', rank: rankFor({ ...pressing, priority: 'low' }, NOW) }),
    );
    const signIn = decision('sign-in', { kind: 'work_held', rank: rankFor({ ...pressing, ageMs: 0 }, NOW) });
    const shown = idsOf(composeHomeSurface([...rooms, signIn], [], { programs, budgeted: true }));
    expect(shown).toHaveLength(7);
    expect(shown[0]).toBe('sign-in');
  });

  // `list 3` was given 60 yet stands above `list 1` with 85. Without a schedule the scores stand:
  // `orders 1` with 70 precedes the newer `orders 2` with 50. `list 2` ends last despite its 65,
  // so this isn't plain score order.
  it('puts the newest report of a schedule first, whatever the older ones were given', () => {
    const weekly = { playbookId: 'list', isScheduled: true };
    const report = (day: number, effectiveScore: number, more = weekly) =>
      item(`${more.playbookId} ${day}`, {
        ...more,
        runId: `${day}`,
        effectiveScore,
        createdAt: `2026-03-0${day}`,
      });
    const reports = [report(1, 85), report(2, 65), report(3, 60)];
    const byEvent = { playbookId: 'orders', isScheduled: false };
    const news = item('news', { effectiveScore: 55 });
    const shown = composeHomeSurface([], [...reports, news, report(1, 70, byEvent), report(2, 50, byEvent)], {
      programs,
    });
    expect(idsOf(shown)).toEqual(['list 3', 'list 1', 'orders 1', 'news', 'orders 2', 'list 2']);
  });

  // A feed item with 98 reaches the scores of overdue decisions, which are critical by their rank;
  // for news the number alone must not do that.
  it('lets a score order cards, and only a severity make one critical', () => {
    expect(homeFeedCandidate(item('x', { effectiveScore: 98 }), programs).critical).toBe(false);
    expect(homeFeedCandidate(item('x', { severity: 'critical' }), programs).critical).toBe(true);
  });
});
