import { expect, onTestFinished, test, vi } from 'vitest';
import { feedRanking, rfpRecords } from '#main/contracts/feed.ts';
import { provide } from '#main/contracts/service.ts';
import { feedItems, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import {
  archiveStaleFeedItems,
  dismissFeedItem,
  feedbackFeedItem,
  markFeedItemActed,
  markFeedItemOpened,
} from './feedStore.ts';
import { upsertRecordFeedItem, type RecordCardInput } from './recordCards.ts';

useTestDatabase();

const cards = () => getDb().select().from(feedItems).all();
/**
 * The exclamation mark only satisfies the type checker; for an unregistered record type the result
 * is still undefined.
 */
const emit = (changes: Partial<RecordCardInput> = {}) =>
  upsertRecordFeedItem({
    workspaceId: 'w',
    recordType: 'rfp_opportunity',
    title: 'Signs',
    payload: { score: 70 },
    runId: 'r1',
    ...changes,
  })!;

test('a record seen again refreshes its card and leaves what the owner did with it', () => {
  const rankFeedSafe = vi.fn(async () => {});
  onTestFinished(provide(feedRanking, { rankFeedSafe }));
  const { id } = emit({ dedupKey: 'k' });
  // Only a call that changes something returns true: the second opening and the unknown id both
  // give false.
  expect([markFeedItemOpened(id), markFeedItemOpened(id), dismissFeedItem('none')]).toEqual([
    true,
    false,
    false,
  ]);
  expect([feedbackFeedItem(id, 'less'), dismissFeedItem(id)]).toEqual([true, true]);
  expect(rankFeedSafe.mock.calls).toEqual([['w'], ['w']]);

  // The key is trimmed before the lookup, so ' k ' finds the card stored under 'k' and updates it.
  const again = emit({ dedupKey: ' k ', title: 'More signs', payload: { score: 90 }, runId: 'r2' });
  expect(again).toEqual({ id, isNew: false });
  expect(cards()).toMatchObject([
    {
      headline: 'More signs',
      rankScore: 90,
      runId: 'r2',
      category: 'opportunities',
      state: 'dismissed',
      feedback: 'less',
    },
  ]);
  // Each of these misses the existing card: another workspace, another record type, a key that is
  // blank once trimmed, and no key at all. The last two are stored without a key and so can never
  // match.
  const others = [
    { dedupKey: 'k', workspaceId: 'x' },
    { dedupKey: 'k', recordType: 'email_triage' },
    { dedupKey: ' ' },
    {},
  ];
  expect(others.map((other) => emit(other).isNew)).toEqual([true, true, true, true]);
  expect(emit({ recordType: 'unknown' })).toBeUndefined();
});

test('no card stands without its bid, and none is written under a lost lease', () => {
  const promoteRfpFeedItem = vi.fn();
  const assertCurrentRfpReductionLease = () => {
    throw new Error('fenced');
  };
  onTestFinished(
    provide(rfpRecords, {
      promoteRfpFeedItem,
      assertCurrentRfpReductionLease,
      // Returning undefined admits the record as offered, since spreading undefined adds no
      // fields.
      admitRfpCard: () => undefined,
    }),
  );
  const { id } = emit({ dedupKey: ' k ' });
  expect(promoteRfpFeedItem.mock.calls).toMatchObject([[{ feedItemId: id, dedupKey: 'k' }]]);
  const before = cards();

  // The lease is checked first in the transaction, before any card is touched.
  expect(() => emit({ rfpReductionLease: { reductionId: 'x', owner: 'o', generation: 1 } })).toThrow(
    'fenced',
  );
  promoteRfpFeedItem.mockImplementation(() => {
    throw new Error('no bid');
  });
  // 'k' takes the update path and 'new' the insert path. Both write the card before the promotion
  // throws, so equal rows afterwards show that the transaction rolled back.
  for (const dedupKey of ['k', 'new']) expect(() => emit({ dedupKey, title: 'Changed' })).toThrow('no bid');
  expect(cards()).toEqual(before);
});

test('only old cards that the owner has dealt with are archived', async () => {
  emit();
  dismissFeedItem(emit().id);
  markFeedItemActed(emit().id);
  dismissFeedItem(emit({ workspaceId: 'x' }).id);
  // Without a where clause this ages the four cards that exist so far; the fifth, dismissed below,
  // stays recent. In workspace w that leaves one dismissed and one acted card to archive, hence 2.
  getDb().update(feedItems).set({ createdAt: '2020-01-01T00:00:00.000Z' }).run();
  dismissFeedItem(emit().id);
  expect(await archiveStaleFeedItems('w')).toBe(2);
  expect(cards().map(({ state }) => state)).toEqual([
    'active',
    'archived',
    'archived',
    'dismissed',
    'dismissed',
  ]);
});
