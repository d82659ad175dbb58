/*
 * Checks how the owner's words about senders and topics turn into ranks. The first two tables feed
 * made-up facts straight to `resolveInboxRanking` and need no stored rows. The last two tests
 * write through the functions of `ownerRules.ts` and read back through the cached preferences and
 * the topic vocabulary. They rely on the test database set up below.
 */
import { expect, it } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addLine, theMailbox, WORKSPACE } from '../ledger/ledger.fixture.ts';
import {
  inboxOwnerRank,
  inboxPreferences,
  inboxTopicVocabulary,
  resolveInboxRanking,
  type FeedbackFact,
} from './ownerRanking.ts';
import {
  noteInboxRules,
  rankInboxSender,
  rankInboxTopic,
  recordInboxUnsubscribe,
  undoInboxRank,
} from './ownerRules.ts';

useTestDatabase();

const ANA = 'ana@mill.example';
/**
 * A topic makes it a fact about that topic. Otherwise it is about Ana, and an unsubscribe gets the
 * scope of a single message. `minute` fills one digit of the time, so it must be from 0 to 9.
 */
const fact = (kind: FeedbackFact['kind'], minute: number, topic: string | null = null): FeedbackFact => ({
  scope: topic ? 'topic' : kind === 'unsubscribed' ? 'message' : 'sender',
  senderKey: topic ? null : ANA,
  senderName: null,
  topic,
  kind,
  origin: 'work',
  note: null,
  createdAt: `2026-03-02T09:0${minute}:00.000Z`,
});

// A raise outlasts a later unsubscribe, because what the owner said outright goes first. A clear
// cancels the unsubscribes before it, but not one that follows.
it.each<[FeedbackFact['kind'][], string | undefined]>([
  [['raise', 'lower'], 'lower you'],
  [['raise', 'unsubscribed'], 'raise you'],
  [['unsubscribed', 'clear'], undefined],
  [['unsubscribed', 'clear', 'unsubscribed'], 'lower unsubscribed'],
])('after %j a sender is %s', (kinds, expected) => {
  // The facts go in newest first, so the result must come from their times and not from their
  // order.
  const rule = resolveInboxRanking(kinds.map((kind, minute) => fact(kind, minute)).toReversed()).senders.get(
    ANA,
  );
  expect(rule && `${rule.rank} ${rule.source}`).toBe(expected);
});

// In the second case the note to self skips the sender's lower rank, and "quote" has to find the
// rule for "quotes". In the fourth, two topics disagree and cancel out. The last shows that a
// suspicious mail can still be lowered.
it.each([
  [{ senderKey: ANA, topics: ['quotes'] }, 'lower'],
  [{ senderKey: ANA, topics: ['quote'], noteToSelf: true }, 'raise'],
  [{ senderKey: ANA, claimed: true }, null],
  [{ topics: ['quotes', 'offers'] }, null],
  [{ topics: ['quotes'], suspicious: true }, null],
  [{ topics: ['quotes'], category: 'promotional' }, null],
  [{ topics: ['offers'], suspicious: true }, 'lower'],
])('ranks %j: %s', (mail, rank) => {
  const ranking = resolveInboxRanking([
    fact('lower', 0),
    fact('raise', 0, 'quotes'),
    fact('lower', 0, 'offers'),
  ]);
  expect(inboxOwnerRank({ senderKey: null, ...mail }, ranking).rank).toBe(rank);
});

it('follows each word of the owner’s at once, in their own workspace and account only', () => {
  // Read anew at each check. A stale cached ranking would fail the checks that follow a write.
  const rule = () => inboxPreferences(WORKSPACE).senders.get(ANA);
  const row = addLine();
  expect(rule()).toBeUndefined();
  recordInboxUnsubscribe(WORKSPACE, row);
  // The two keys are spellings of one address, and the note below is expected to reach one rule.
  const { ids } = rankInboxSender(WORKSPACE, { keys: [ANA, 'Ana@mill.example '], rank: 'raise' });
  expect(rule()).toMatchObject({ rank: 'raise', name: 'Ana Ruiz' });
  expect(noteInboxRules(WORKSPACE, ids, ' Best customer ')).toBe(1);
  expect(rule()?.note).toBe('Best customer');
  // The length is refused even though there are no rules to note.
  expect(() => noteInboxRules(WORKSPACE, [], 'x'.repeat(301))).toThrow('under 300');
  expect(() => rankInboxSender(WORKSPACE, { keys: [theMailbox().account], rank: 'lower' })).toThrow(
    'can’t be ranked',
  );
  // The order matters: the two calls that must change nothing run before the one that takes the
  // raise back.
  expect([undoInboxRank('other', ids), undoInboxRank(WORKSPACE, []), undoInboxRank(WORKSPACE, ids)]).toEqual([
    0, 0, 1,
  ]);
  // With the raise undone, the earlier unsubscribe takes effect again.
  expect(rule()?.source).toBe('unsubscribed');
  theMailbox('other@example.com');
  expect(rule()).toBeUndefined();
});

it('knows the ranked topics first, then those in most use', () => {
  // "quotes" is used three times, "bills" and "permit" once each. The ranked "permits" comes first
  // though it is used less, and "permit" is not listed beside it.
  for (const topics of [['bills', 'quotes'], ['quotes', 'permit'], ['quotes']]) addLine({}, { topics });
  rankInboxTopic(WORKSPACE, { topic: 'My Permits', rank: 'raise' });
  expect(inboxTopicVocabulary(WORKSPACE)).toEqual(['permits', 'quotes', 'bills']);
});
