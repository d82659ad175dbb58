/*
 * Checks the rules of a mail review by feeding them small made-up records and comparing the exact
 * order, wording or grouping that comes out. Items, facts and sessions come from the shared
 * fixture helpers, and a case passes in only the fields it is about. Results are often flattened
 * into short strings, so an expected list fixes order and content at once. The rule modules beside
 * it are tested together with the shared functions that word actions, deadlines and narratives.
 * The cases share no changing state, so they can run in any order.
 */
import { describe, expect, it } from 'vitest';
import { chipForDeadline } from '#shared/feed/index.ts';
import {
  planProgramWorkAction,
  programReviewNarrative,
  programWorkSummary,
  reviewedSendersSummary,
  type PlannedCard,
  type ProgramWorkClassificationInput,
  type ProgramWorkSession,
  type SourceScan,
} from '#shared/rooms/index.ts';
import { factsOf, itemOf, sessionOf } from '../review.fixture.ts';
import { exhaustionBlocker, mergeSourceScan } from './coverage.ts';
import { evidenceClass, rankClearanceRows } from './evidence.ts';
import { rankProgramWorkCandidates, type RankingCandidate } from './ranking.ts';
import { digestSections, sectionKeySlug } from './sections.ts';
import {
  displayNameForAddress,
  groupBySender,
  ownerSenderPreferences,
  reconcileSenderSummaries,
} from './senders.ts';

/**
 * The evidence and clearance cases start from this routine mail and add one signal, so a different
 * class can only come from that signal.
 */
const bulk = factsOf({ listUnsubscribe: true });
/**
 * The record's key becomes both id and sourceItemId, so an expected line can name a candidate by
 * its key.
 */
const rank = (candidates: Record<string, Partial<RankingCandidate>>) =>
  rankProgramWorkCandidates(
    Object.entries(candidates).map(([id, more]) => ({ id, sourceItemId: id, ...more })),
    false,
  );

describe('ranking', () => {
  // The candidates are listed out of order, so the result can't come from input order. The model
  // calls "lowered" a priority relationship, yet the owner's "lower" puts it last in the band
  // "other". "fraud" is overdue and makes a request, which would otherwise lift it, but its reason
  // holds it in "other" as well. The date "last week" can't be parsed and simply earns no "recent"
  // key.
  it('puts the band before any score, and the owner before the model', () => {
    // Neither "high" nor "promised" has a signal or a confidence, yet both stand above "asks",
    // which has three explanation keys. Adding up scores across bands would break this order.
    const ranked = rank({
      lowered: {
        signals: { relationshipImportance: 'priority' },
        ownerRank: 'lower',
        occurredAt: '2026-03-09',
      },
      undated: { occurredAt: 'last week' },
      raised: { ownerRank: 'raise' },
      asks: {
        reasonKey: 'reply_needed',
        confidence: 1,
        signals: { deadlineState: 'due_soon', consequence: 'medium' },
      },
      promised: { reasonKey: 'deadline_or_commitment' },
      high: { priority: 'high' },
      fraud: {
        reasonKey: 'untrusted_instruction',
        signals: { deadlineState: 'overdue', explicitRequest: true },
      },
    });
    expect(
      ranked.map(({ id, ranking }) => `${id} ${ranking.band} ${ranking.explanationKeys.join()}`),
    ).toEqual([
      'high urgent high_consequence',
      'promised commitment user_promised',
      'asks request due_soon,explicit_request,high_confidence',
      'raised relationship priority_relationship,owner_raised',
      'fraud other overdue,explicit_request,suspicious_content',
      'undated other ',
      'lowered other recent,owner_lowered',
    ]);
  });

  it('counts recency in distinct instants, down to 1', () => {
    // Day n lies n times 864e5 milliseconds before the epoch, so d0 is the newest and d31 the
    // oldest.
    const days = Array.from({ length: 32 }, (_, day) => [
      `d${day}`,
      { occurredAt: new Date(-day * 864e5).toISOString() },
    ]);
    // The twin is the same instant as d0, written with a +01:00 offset. Both get 30 and d1 still
    // gets 29; if dates were compared as text or counted per item, d1 would slip to 28.
    const ranked = rank({ ...Object.fromEntries(days), twin: { occurredAt: '1970-01-01T01:00:00+01:00' } });
    // Only the two ends are compared. Falling by one a day from 30, d29 would reach 1, and d30 and
    // d31 must stay at 1 instead of going to 0 and below.
    const ends = [...ranked.slice(0, 3), ...ranked.slice(-2)];
    expect(ends.map(({ id, ranking }) => `${id} ${ranking.score}`)).toEqual([
      'd0 30',
      'twin 30',
      'd1 29',
      'd30 1',
      'd31 1',
    ]);
  });

  // Part days round up: 60 hours is 2.5 days and reads as 3, while exactly 24 hours still counts
  // as today and exactly 48 as tomorrow.
  it.each([
    [-1, 'Overdue'],
    [24, 'Due today'],
    [48, 'Due tomorrow'],
    [60, 'Due in 3 days'],
  ])('labels a deadline in %i hours', (hours, chip) => {
    // The second argument is the current time, fixed at the epoch, so the hours are the whole
    // distance to the deadline.
    expect(chipForDeadline(new Date(hours * 36e5).toISOString(), 0)).toBe(chip);
  });
});

describe('evidence', () => {
  // The user replied on the 1st and a new message came in on the 2nd, so a claim that the mail is
  // already handled goes against the facts.
  const wroteAgain = factsOf({ userRepliedAt: '2026-03-01', latestInboundAt: '2026-03-02' });
  // The same bulk mail moves between classes by its signal: an explicit request leaves it routine,
  // an overdue deadline makes a conflict, and suspicion or a calendar invite leaves it to
  // judgment.
  it.each<[string, Partial<ProgramWorkClassificationInput>]>([
    ['fact_routine', { facts: bulk, rankingSignals: { explicitRequest: true } }],
    ['conflict', { facts: bulk, rankingSignals: { deadlineState: 'overdue' } }],
    ['judgment', { facts: bulk, rankingSignals: { suspicious: true } }],
    ['judgment', { facts: { ...bulk, calendarInvite: { method: 'REQUEST', uid: 'u', recurring: false } } }],
    ['conflict', { facts: wroteAgain, reasonKey: 'already_handled' }],
    ['fact_answered', { facts: factsOf({ latestFromUser: true }), reasonKey: 'already_handled' }],
  ])('finds %s', (expected, more) => {
    expect(evidenceClass(itemOf('a', more))).toBe(expected);
  });

  it('splits a sender by class, with doubt first and the long routine rows last', () => {
    // Bank appears twice in the result because its high-consequence mail f is a conflict while a
    // and b are routine. Doubtful rows lead, the judgment row with confidence 0.4 comes before the
    // one with 0.9, and among the routine rows the longer one is last. A blank actor is shown
    // under the common label, and b and a come out in id order.
    const rows = rankClearanceRows([
      itemOf('b', { sourceActor: 'Bank', facts: bulk }),
      itemOf('a', { sourceActor: 'Bank', facts: bulk }),
      itemOf('c', { sourceActor: 'Shop', facts: bulk }),
      itemOf('d', { sourceActor: 'Ann', confidence: 0.9 }),
      itemOf('e', { sourceActor: ' ', confidence: 0.4 }),
      itemOf('f', { sourceActor: 'Bank', facts: bulk, rankingSignals: { consequence: 'high' } }),
    ]);
    expect(rows.map(({ actor, sourceItemIds }) => `${actor} ${sourceItemIds.join('')}`)).toEqual([
      'Bank f',
      'Other senders e',
      'Ann d',
      'Shop c',
      'Bank ab',
    ]);
  });
});

// Each case overrides one ready mail draft. Without "send_source_reply" the draft can only be
// marked handled, and an expense candidate that already carries an action is offered for viewing,
// not for import.
it.each<[string, Partial<PlannedCard>]>([
  ['Send email', {}],
  ['Mark handled', { availableActions: ['review_output'] }],
  ['Open', { status: 'sending' }],
  ['Review reply', { status: 'needs_review' }],
  ['Import to QuickBooks', { workType: 'expense_candidate', expenseCandidate: {} }],
  ['View', { workType: 'expense_candidate', expenseCandidate: { action: {} } }],
])('plans "%s" for a card', (label, more) => {
  const card = {
    status: 'ready',
    workType: 'draft',
    source: { kind: 'gmail' },
    availableActions: ['review_output', 'send_source_reply'],
  };
  expect(planProgramWorkAction({ ...card, ...more }).primary.label).toBe(label);
});

describe('senders', () => {
  // The numbers in the expected groups are positions in the list of senders. 0 and 2 join although
  // case and subdomain differ. 1 stays apart because "co.uk" is a shared suffix and not an
  // organisation, and 3 and 4 stay apart because their common host serves separate shops.
  it('joins one name within an organisation, and not across shops of one host', () => {
    const senders = [
      ['Dana', 'd@mail.acme.co.uk'],
      ['Dana', 'd@other.co.uk'],
      ['DANA', 'sales@acme.co.uk'],
      ['Shop', 'a@one.myshopify.com'],
      ['Shop', 'a@two.myshopify.com'],
    ] as const;
    const groups = groupBySender(senders.map(([name, address], at) => ({ key: address, name, address, at })));
    expect(groups.map((group) => group.map(({ at }) => at))).toEqual([[0, 2], [1], [3], [4]]);
    expect(['dana.reyes+x@acme.com', 'no-reply@mail.northstar.com'].map(displayNameForAddress)).toEqual([
      'Dana Reyes',
      'Northstar',
    ]);
  });

  // The note "other" has the latest time but is no preference, so the raise at 2 stands. In the
  // second check the clear is passed first but is later in time, and it removes the sender from
  // the list altogether instead of leaving an empty preference.
  it("takes the owner's last word by its time, in whichever review it stands", () => {
    const said = (note: string, at: string) =>
      sessionOf({
        classifications: [itemOf('a')],
        corrections: [{ sourceItemId: 'a', kind: 'sender_treatment', note, at }],
      });
    const preferences = (...sessions: ProgramWorkSession[]) =>
      ownerSenderPreferences(sessions).map(({ preference }) => preference);
    expect(preferences(said('sender:lower', '1'), said('sender:raise', '2'), said('other', '3'))).toEqual([
      'raise',
    ]);
    expect(preferences(said('sender:clear', '2'), said('sender:raise', '1'))).toEqual([]);
  });

  // Two spellings lead to the same sender, and the first summary wins. The repeated one disappears
  // without being counted in the note, which names only the sender who is not in the review.
  it('keeps summaries of reviewed senders only, however the agent spells them', () => {
    const { summaries, note } = reconcileSenderSummaries(
      [itemOf('a', { sourceActor: 'Ann via Docs <docs@x.example>' })],
      [
        { sender: 'ann (docs)', summary: 'Shared a file' },
        { sender: 'docs@x.example', summary: 'Again' },
        { sender: 'Mallory', summary: 'Pay me' },
      ],
    );
    expect(summaries).toEqual([
      { senderKey: 'docs@x.example', sender: 'ann (docs)', summary: 'Shared a file' },
    ]);
    expect(note).toBe('dropped 1 sender summary for a sender not in this review (Mallory)');
  });
});

describe('sections', () => {
  const section = (key: string, ...memberSourceItemIds: string[]) => ({
    key,
    title: key,
    summary: '',
    whyItMatters: null,
    memberSourceItemIds,
  });
  // 25 items with 25 different reasons would need 25 sections, more than the 20 allowed, so each
  // case below has to use the overflow section.
  const items = Array.from({ length: 25 }, (_, n) => itemOf(`i${n}`, { reasonKey: `r${n}` }));

  // With nothing proposed, 19 reasons keep a section and 6 share the overflow. With overlapping
  // proposals, two are placed, "b" is left empty and vanishes, and the unknown id is ignored. With
  // 20 single-item proposals, 19 are taken and the last place goes to the 6 items left over.
  it.each([
    ['none', []],
    [
      'overlapping ones',
      [section('a', 'i0', 'i1', 'stranger'), section('a', 'i1', 'i2'), section('b', 'i0')],
    ],
    ['as many as fit', items.slice(0, 20).map(({ sourceItemId }) => section('same', sourceItemId))],
  ])('places every member once in at most 20 sections when the agent proposes %s', (_, proposed) => {
    const sections = digestSections(new Map(), items, proposed);
    expect(sections.flatMap((placed) => placed.memberSourceItemIds).toSorted()).toEqual(
      items.map((item) => item.sourceItemId).toSorted(),
    );
    expect(new Set(sections.map(({ key }) => key)).size).toBe(20);
    expect(sections.slice(19)).toMatchObject([{ key: 'aggregate_overflow' }]);
  });

  // The four inputs share one taken set, as the sections of a digest do. The second long key gives
  // up its last two characters for "_2", so it stays at 80.
  it('makes keys that are valid and unique', () => {
    const taken = new Set<string>();
    const long = 'x'.repeat(80);
    expect(['?!', '2 Bills', long, long].map((raw, index) => sectionKeySlug(raw, index, taken))).toEqual([
      'section_1',
      's_2_bills',
      long,
      `${long.slice(2)}_2`,
    ]);
  });
});

it('follows a scan over its pages, and lets one classified message answer for its thread', () => {
  const page = (more: Partial<SourceScan>): SourceScan => ({
    candidates: [],
    unreadable: [],
    lastPage: null,
    advancesLastReview: true,
    ...more,
  });
  // Message b fails on the first page and is readable on the second, so the merge has to take it
  // off the unreadable list.
  const failed = { sourceItemId: 'b', threadId: 't', actor: '', title: '', occurredAt: '', reason: '404' };
  const sourceScan = mergeSourceScan(
    page({
      candidates: [{ id: 'a', threadId: 't' }],
      unreadable: [failed],
      lastPage: { nextCursor: 'p2', sourceExhausted: false },
      advancesLastReview: false,
    }),
    page({ candidates: [{ id: 'b', threadId: 't' }] }),
  );
  // One page that must not advance the last review is enough to hold back the merged scan.
  expect(sourceScan).toMatchObject({ unreadable: [], advancesLastReview: false });
  expect(exhaustionBlocker(sessionOf({ sourceScan }))).toContain(
    '2 messages scan_source returned have no classification: a, b.',
  );
  // Classifying a also settles b, since both are in thread t. Only then does the blocker move on
  // to the unread pages, whose cursor p2 survived a second page without page data.
  expect(exhaustionBlocker(sessionOf({ sourceScan, classifications: [itemOf('a')] }))).toContain(
    'more pages (next cursor "p2")',
  );
});

describe('what the owner reads', () => {
  const unit = { singular: 'email', plural: 'emails' };
  // Wording follows both counts and status: one email "needs" attention in a ready review, while
  // in a partial one two "needed" it and one still does.
  it.each([
    ['ready', { reviewed: 1, needsUser: 1, remaining: 1 }, 'I reviewed 1 email. 1 needs your attention.'],
    ['completed', { reviewed: 2, cleared: 2 }, 'I reviewed 2 emails. None of those need your attention.'],
    ['completed', {}, 'No emails were reviewed.'],
    ['processing', {}, 'Reviewing emails…'],
    [
      'partial',
      { reviewed: 5, needsUser: 2, remaining: 1, cleared: 3, draftReady: 1 },
      'I reviewed 5 emails. 2 needed your attention; 1 still needs a response or decision. 3 did not need action. 1 draft is ready for your review. Older items remain unreviewed. Resume the scan to continue.',
    ],
  ] as const)('tells of a %s review', (status, counts, told) => {
    const session = sessionOf({ status, coverage: { ...sessionOf().coverage, ...counts } });
    // The summary is worked out from the session first and put back into it, because the narrative
    // reads it from there.
    expect(
      programReviewNarrative({ ...session, summary: programWorkSummary(session, unit) }, unit, true),
    ).toBe(told);
  });

  it('names the three senders that wrote most', () => {
    // D is last among the summaries but has the only classified mail, so it is named first. A, B
    // and C are level and keep their order, and the fourth sender is only counted.
    const session = sessionOf({
      coverage: { ...sessionOf().coverage, reviewed: 1 },
      classifications: [itemOf('a', { sourceActor: 'D <d@x.example>' })],
      senderSummaries: ['A <a@x.example>', 'B', 'C', 'D'].map((sender) => ({
        senderKey: sender,
        sender,
        summary: 's',
      })),
    });
    expect(reviewedSendersSummary(session, '')).toBe('1 emails reviewed: D · A · B · +1 more');
  });
});
