import { cardIsClosed, cardTwinKey, type RoomResult } from '#shared/rooms/index.ts';

/** Copies of one problem stand behind the first of them. */
export function foldTwinCards<Item>(
  items: readonly Item[],
  cardOf: (item: Item) => RoomResult | undefined,
): { item: Item; copies: Item[] }[] {
  const byKey = new Map<string, Item[]>();
  return items.flatMap((item) => {
    const card = cardOf(item);
    const key = card && cardTwinKey(card);
    const earlier = key ? byKey.get(key) : undefined;
    if (earlier) {
      earlier.push(item);
      return [];
    }
    const copies: Item[] = [];
    if (key) byKey.set(key, copies);
    return [{ item, copies }];
  });
}

interface WorkHandoffInput {
  deepLinked: boolean;
  latest: { id: string; session: { status: string } } | undefined;
  /** The review that has been handed off already. */
  opened: string | undefined;
  selectFirst?: boolean;
  results: readonly { kind: string; id: string; record?: Pick<RoomResult, 'status'> }[];
}

/** Once for each finished review, the room turns to the first card that it left open. */
export function workHandoffAfterReview({
  deepLinked,
  latest,
  opened,
  selectFirst = true,
  results,
}: WorkHandoffInput): { openedSessionId: string; activeId: string | null } | undefined {
  if (deepLinked || !latest || latest.session.status === 'processing' || opened === latest.id)
    return undefined;
  const first = selectFirst && results.find(({ record }) => record && !cardIsClosed(record.status));
  return { openedSessionId: latest.id, activeId: first ? `${first.kind}:${first.id}` : null };
}
