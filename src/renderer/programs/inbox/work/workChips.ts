/** The chips above the list: what they count, what they let through, and which of them fit. */
import type { OwnerRank, SenderCard, SenderCardView, SenderLine } from '#shared/rooms/index.ts';
import { keptCard, workSectionOf, type OrderedWork } from './workOrder.ts';

export interface WorkFilter {
  group: 'all' | 'category' | 'topic';
  key: string;
}

export interface WorkChip extends WorkFilter {
  label: string;
  count: number;
  rank?: OwnerRank | null;
}

export function workChips({ cards }: Pick<SenderCardView, 'cards'>) {
  const categories = new Map<string, { key: string; label: string; order: number; count: number }>();
  const topics = new Map<string, { key: string; label: string; rank: OwnerRank | null; count: number }>();
  const lines = cards.flatMap((card) => card.lines);
  for (const { facets } of lines) {
    if (!facets) continue;
    const category = categories.get(facets.category.key) ?? { ...facets.category, count: 0 };
    category.count++;
    categories.set(category.key, category);
    for (const { word, rank } of facets.topics) {
      const topic = topics.get(word) ?? { key: word, label: word, rank, count: 0 };
      topic.count++;
      topics.set(word, topic);
    }
  }
  // A topic that is called like a kind of mail would stand there twice.
  const kinds = new Set([...categories.values()].map(({ label }) => label.toLowerCase()));
  const { compare } = new Intl.Collator();
  return {
    total: lines.length,
    categories: [...categories.values()].toSorted((a, b) => a.order - b.order || compare(a.label, b.label)),
    topics: [...topics.values()]
      .filter(({ label }) => !kinds.has(label.toLowerCase()))
      .toSorted((a, b) => b.count - a.count || compare(a.label, b.label)),
  };
}

export function filterWork(list: OrderedWork, filter: WorkFilter | null): OrderedWork {
  if (!filter || filter.group === 'all') return list;
  const matches = ({ facets }: SenderLine) =>
    filter.group === 'category'
      ? facets?.category.key === filter.key
      : facets?.topics.some(({ word }) => word === filter.key);
  const cards = list.cards.flatMap((card) => {
    const lines = card.lines.filter(matches);
    return lines.length > 0 ? keptCard(card, lines) : [];
  });
  const needsYou = ({ lines }: SenderCard) => lines.some((line) => line.needsYou);
  // Of whoever needs the owner for another mail, this one is as it is.
  const needOtherwise = new Set(list.cards.filter(needsYou).map(({ senderKey }) => senderKey));
  return {
    ...list,
    cards,
    sectionOf: (card) =>
      needOtherwise.has(card.senderKey) && !needsYou(card) ? workSectionOf(card) : list.sectionOf(card),
  };
}

/** By index. The first chip and the chosen one always show; `more` is the width of the control for the rest. */
export function fitChips(
  widths: readonly number[],
  available: number,
  more: number,
  gap: number,
  active: number,
) {
  const all = widths.map((_, at) => at);
  const span = (chips: readonly number[]) => chips.reduce((sum, at) => sum + (widths[at] ?? 0) + gap, -gap);
  if (available <= 0 || span(all) <= available) return { shown: all, hidden: [] };
  const room = available - gap - more;
  const shown = [0];
  while (shown.length < all.length && span([...shown, shown.length]) <= room) shown.push(shown.length);
  if (active >= shown.length) {
    while (shown.length > 1 && span([...shown, active]) > room) shown.pop();
    shown.push(active);
  }
  return { shown, hidden: all.filter((at) => !shown.includes(at)) };
}
