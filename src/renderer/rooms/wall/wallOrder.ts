import { foldTwinCards } from '#renderer/cards/room/cardLists.ts';
import { cardIsClosed, type ListedCard } from '#shared/rooms/index.ts';

export const isRecordResolved = ({ record }: ListedCard): boolean => cardIsClosed(record.status);

/** Open cards first; then as the latest review ranked them, the important ones, the newest. Twins are folded. */
export function wallCards(results: readonly ListedCard[], reviewOrder: readonly string[]) {
  const places = new Map(reviewOrder.map((id, place) => [id, place]));
  const byRank = (rank: (card: ListedCard) => number | boolean, a: ListedCard, b: ListedCard) =>
    Number(rank(a)) - Number(rank(b));
  const sorted = results.toSorted(
    (a, b) =>
      byRank(isRecordResolved, a, b) ||
      byRank(({ id }) => places.get(id) ?? reviewOrder.length, a, b) ||
      byRank(({ record }) => record.priority !== 'high', a, b) ||
      Number(a.at < b.at) - Number(a.at > b.at),
  );
  return foldTwinCards(sorted, ({ record }) => record);
}

/** The open card after this one, round to the first; never the card itself. */
export function nextPendingCard(cards: readonly ListedCard[], selectedId: string): ListedCard | undefined {
  const open = cards.filter((card) => !isRecordResolved(card));
  const next = open[open.findIndex(({ id }) => id === selectedId) + 1] ?? open[0];
  return next?.id === selectedId ? undefined : next;
}
