import type { CardQuestion } from './cardParts.ts';
import type { RoomResult } from './roomResult.ts';

const OPEN: ReadonlySet<RoomResult['status']> = new Set(['needs_input', 'needs_review', 'ready']);

/** Without letter case and punctuation. Numbers stay: "Invoice 41" is no copy of "Invoice 42". */
export const plainCardTitle = (title: string): string =>
  (title.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).join(' ');

export const questionKeys = (questions: readonly CardQuestion[]): string =>
  questions
    .map(({ key }) => key)
    .toSorted()
    .join(',');

/** Open cards with the same key are copies of one problem; null for a card that has no copies. */
export function cardTwinKey(
  card: Pick<RoomResult, 'programId' | 'status' | 'source' | 'workType' | 'missing' | 'title'>,
): string | null {
  const { programId, workType, missing } = card;
  if (!OPEN.has(card.status) || card.source.kind !== 'provided' || missing.length === 0) return null;
  if (workType === 'expense_candidate' || workType === 'draft') return null;
  return [programId, workType, questionKeys(missing), plainCardTitle(card.title)].join('|');
}
