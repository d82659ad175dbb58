/** The one note of the Work list, and where it stands. */
import type { SenderCard, SenderLine } from '#shared/rooms/index.ts';
import type { InboxFailure, RankClick } from '../useInboxLineActions.tsx';
import type { OrderedWork, WorkSection } from '../work/workOrder.ts';
import type { RankPhase } from './InboxNotes.tsx';

/**
 * Holds positions by key and index, not by card object, so a note can keep its spot after the list
 * was fetched again and its card moved or left.
 */
export interface NotePlace {
  cardKey: string | null;
  /** Without one it stands above the list. */
  section: WorkSection | null;
  /** Of the card, among those of its section. */
  index: number;
  /**
   * Set when the note belongs to one line of the card; null for a note on the whole card.
   */
  rowId: string | null;
}

/**
 * The place for a note that belongs to no card. placeOf also spreads it when no card matches,
 * keeping only the row id.
 */
export const CHIPS_PLACE: NotePlace = { cardKey: null, section: null, index: 0, rowId: null };

export type NoteContent =
  | { kind: 'rank'; click: RankClick; ids: string[] | null; phase: RankPhase; error: string | null }
  | { kind: 'sent'; text: string; programId: string; cardId: string }
  | { kind: 'step'; text: string }
  | { kind: 'room_link'; programId: string; name: string; line: SenderLine }
  | { kind: 'finish'; rowIds: string[]; undone: boolean; error: string | null }
  | { kind: 'failed'; failure: InboxFailure };

/** `id` tells a note from the next, which starts without what was typed into this one. */
export type WorkNote = NoteContent & { id: string; place: NotePlace };

/**
 * The first card that matches owns the note. With no owner the note falls back to the place above
 * the list, but still carries its row id.
 */
function placeOf(match: (card: SenderCard) => boolean, rowId: string | null, list: OrderedWork): NotePlace {
  const owner = list.cards.find(match);
  if (!owner) return { ...CHIPS_PLACE, rowId };
  const section = list.sectionOf(owner);
  // Counts only cards of the same section: in the order needs, later, needs, the third card gets
  // index 1, not 2.
  const index = list.cards.filter((card) => list.sectionOf(card) === section).indexOf(owner);
  return { cardKey: owner.senderKey, section, index, rowId };
}

export const placeOfRow = (rowId: string | null | undefined, list: OrderedWork): NotePlace =>
  rowId ? placeOf(({ lines }) => lines.some((line) => line.rowId === rowId), rowId, list) : CHIPS_PLACE;

/**
 * Passes no row id, so the note goes to the card as a whole and not to one line.
 */
export const placeOfSender = (key: string | null, list: OrderedWork): NotePlace =>
  placeOf(({ senderKey }) => senderKey === key, null, list);

/**
 * Searches the lines of all given cards and returns the row of the first one with this card id.
 * Undefined means that no line carries the card, which InboxWorkPanel takes as the card being off
 * Work.
 */
export const rowOfCard = (
  cardId: string | null | undefined,
  cards: readonly SenderCard[],
): string | undefined =>
  cardId ? cards.flatMap(({ lines }) => lines).find((line) => line.cardId === cardId)?.rowId : undefined;

/**
 * The most direct key wins: the sender, then the row, then the row found through the card. A
 * failure with none of them, such as one from undoSender, ends at CHIPS_PLACE.
 */
export const placeOfFailure = ({ senderKey, rowId, cardId }: InboxFailure, list: OrderedWork): NotePlace =>
  senderKey ? placeOfSender(senderKey, list) : placeOfRow(rowId ?? rowOfCard(cardId, list.cards), list);
