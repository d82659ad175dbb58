/*
 * Builds a room with two open cards and more than two pages of closed ones, then walks the
 * listings from newest to oldest. Every card must turn up exactly once, and the last steps cover a
 * card closed just now and a card of another room.
 */
import { expect, it, vi } from 'vitest';
import { CLOSED_CARDS_PAGE } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { addCard } from '../store/cards.fixture.ts';
import { deferRoomRecord } from './cardOperations.ts';
import { listCards, listOlderRoomResults, listRoomResults } from './listRoomResults.ts';

useTestDatabase();

it('lists what is open, the newest closed cards and those just closed, and the others by page', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { workspaceId, programId } = addRoom();
  const add = (status?: 'completed' | 'deferred') => {
    // Pages go on among cards of the same moment.
    if (status !== 'deferred') vi.setSystemTime(Date.now() + 1000);
    return addCard(workspaceId, programId, status && { status });
  };
  const open = [add(), add()];
  // Every third card is deferred and leaves the clock alone, so card 3 shares its moment with card
  // 2.
  const closed = Array.from({ length: 2 * CLOSED_CARDS_PAGE + 5 }, (_, n) =>
    add(n % 3 ? 'completed' : 'deferred'),
  );
  vi.useRealTimers();
  const first = listRoomResults(workspaceId, programId);
  const ids = (cards: readonly { id: string }[]) => cards.map(({ id }) => id);
  expect(first).toHaveLength(open.length + CLOSED_CARDS_PAGE);
  expect(ids(first)).toEqual(expect.arrayContaining(open));

  const seen = new Set(ids(first));
  let page = first.filter(({ id }) => !open.includes(id));
  while (page.length > 0) {
    // The cursor is the oldest card of the page, with the id deciding between equal times.
    const [last] = page.toSorted((a, b) => a.at.localeCompare(b.at) || a.id.localeCompare(b.id));
    page = listOlderRoomResults(workspaceId, programId, { id: last!.id, at: last!.at });
    for (const { id } of page) expect(seen.has(id)).toBe(false);
    for (const { id } of page) seen.add(id);
  }
  expect(seen.size).toBe(open.length + closed.length);

  // This card is older than all the closed ones, so only its recent closing keeps it listed.
  deferRoomRecord(workspaceId, programId, open[0]!, 1);
  expect(ids(listRoomResults(workspaceId, programId))).toContain(open[0]);
  const elsewhere = addCard(workspaceId, addRoom({ programId: 'bills' }).programId);
  expect(ids(listCards(workspaceId, programId, [closed[0]!, elsewhere]))).toEqual([closed[0]]);
});
