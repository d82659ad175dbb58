import { vi } from 'vitest';
import { getRoomRecord } from '#main/rooms/cards/index.ts';
import { openCardRun } from '#main/rooms/requests/index.ts';
import type { RoomResult } from '#shared/rooms/index.ts';

/** What the model answers for a receipt that the stand-in's books would take. */
export const reading = (more: object = {}) =>
  JSON.stringify({
    vendor: "O'Brien Paper",
    vendorId: '7',
    amount: 42.1,
    currency: 'USD',
    date: '2026-03-02',
    paymentAccountId: '41',
    categoryAccountId: '15',
    ...more,
  });

/** The card, once no run is open on it and it is as expected. */
export const cardAtRest = (programId: string, id: string, isReached: (card: RoomResult) => unknown) =>
  vi.waitFor(() => {
    const { result: card } = getRoomRecord('default', programId, id);
    if (openCardRun('default', id) || !isReached(card)) throw new Error(`Not yet: ${JSON.stringify(card)}`);
    return card;
  }, 10_000);

export const importIs = (state: string) => (card: RoomResult) =>
  card.expenseCandidate?.action?.state === state;
